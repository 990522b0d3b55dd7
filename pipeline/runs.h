// Runs: the stretches of a row's columns that meet some condition.
#pragma once

#include <algorithm>

#include "pipeline/records.h"

struct SpanRange {
  const Span *first, *last;

  const Span* begin() const { return first; }
  const Span* end() const { return last; }
  bool empty() const { return first == last; }
};

// Conditions are evaluated for this many columns at a time.
constexpr int block_columns = 16;

constexpr int max_runs(int columns) { return columns / 2 + 1; }

// Appends the runs of a span and returns their end. `block_bits(x, count)` is asked from left to
// right for one bit for each of count <= 16 columns from x on, the first one lowest and the rest 0.
template <class BlockBits>
Span* find_runs(Span span, Span* runs, BlockBits block_bits) {
  unsigned inside = 0;
  for (int x = span.x0; x < span.x1; x += block_columns) {
    const unsigned set = block_bits(x, std::min(span.x1 - x, block_columns));
    for (unsigned edges = (set ^ (set << 1 | inside)) & 0xFFFF; edges; edges &= edges - 1) {
      const int column = x + __builtin_ctz(edges);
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
