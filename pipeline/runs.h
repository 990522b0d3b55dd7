// Runs: the stretches of a row's columns that meet some condition.
#pragma once

#include <algorithm>
#include <cstdint>

#include "pipeline/records.h"

struct SpanRange {
  const Span *first, *last;

  const Span* begin() const { return first; }
  const Span* end() const { return last; }
  bool empty() const { return first == last; }
};

constexpr int max_runs(int columns) { return columns / 2 + 1; }

// Appends the runs of a span and returns their end. `block_bits(x, count)` is asked from left to
// right for one bit for each of count <= block columns from x on, the first lowest and the rest 0.
template <int block = 16, class BlockBits>
Span* find_runs(Span span, Span* runs, BlockBits block_bits) {
  uint64_t inside = 0;
  for (int x = span.x0; x < span.x1; x += block) {
    const uint64_t set = block_bits(x, std::min(span.x1 - x, block));
    for (uint64_t edges = (set ^ (set << 1 | inside)) & ~0ull >> (64 - block); edges;
         edges &= edges - 1) {
      const int column = x + __builtin_ctzll(edges);
      if (inside) {
        runs++->x1 = column;
      } else {
        *runs = {column, span.x1, span.y};
      }
      inside ^= 1;
    }
  }
  return runs + inside;
}
