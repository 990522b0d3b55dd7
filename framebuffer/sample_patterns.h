// How many samples a pixel has at each anti-aliasing level, and where they lie. No other code lists
// the counts.
#pragma once

#include <cstdint>

// A pixel is cut into n rows and n columns, and each row samples the middle of another column.
struct SamplePattern {
  int n;
  uint8_t columns[10];  // Counted from the right.

  // The largest 32-bit fraction below the sample's distance from the pixel's right edge.
  uint32_t offset(int row) const {
    return uint32_t(((uint64_t(2 * columns[row] + 1) << 32) - 1) / (2 * n));
  }
};

constexpr SamplePattern sample_patterns[] = {
    {1, {0}},
    {2, {0, 1}},
    {4, {1, 3, 0, 2}},
    {6, {3, 1, 5, 2, 4, 0}},
    {10, {5, 8, 1, 4, 9, 6, 3, 0, 7, 2}},
};
