// From coordinates to samples: the rows that a side crosses, and the column where it crosses each.
#pragma once

#include <emmintrin.h>

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "include/rasterizer_types/geometry.h"
#include "rasterizer/scan/far_line.h"

// 32.32 fixed point in two's complement. It is unsigned because the step beyond an edge's last row,
// which nobody looks at, may overflow.
using Fixed = uint64_t;

// To nearest, ties to even. What doesn't fit gives a senseless value, but no trap.
inline Fixed ToFixed(double value) { return _mm_cvtsd_si64(_mm_set_sd(value * 0x1p32)); }
inline int WholePart(Fixed value) { return int(value >> 32); }

// SSE2 can only truncate, and the library's functions cost a call. The result must fit.
inline int CeilToInt(double value) { return int(value) + (int(value) < value); }
inline int64_t FloorToInt64(double value) { return int64_t(value) - (int64_t(value) > value); }

inline bool IsNumber(PointD p) { return !std::isunordered(p.x, p.y); }

// The first column whose sample lies at or right of x.
inline int ColumnAt(Fixed x, uint32_t sample_offset) { return WholePart(x + sample_offset); }

// The first row whose samples lie at or below y, kept within `first` to `end`.
inline int RowAt(double y, int first, int end) {
  return CeilToInt(std::min(std::max(y - 0.5, double(first)), double(end)));
}
inline int RowAt(double y, const RectI& clip) { return RowAt(y, clip.y0, clip.y1); }

// A side on its way down the rows.
struct Edge {
  Fixed x, dx;  // In the current row, and from one row to the next.
  int end_row;

  // The column in the current row; then moves on to the next row.
  int Step(uint32_t sample_offset) {
    const int column = ColumnAt(x, sample_offset);
    x += dx;
    return column;
  }
};

Edge SetupFarEdge(PointD upper, PointD lower, int row, int end_row, const RectI& clip);

// The edge of a side that crosses the rows [row, end_row). It may end before the side does, after
// one row at least: the rest is then set up anew from there.
inline Edge SetupEdge(PointD upper, PointD lower, int row, int end_row, const RectI& clip) {
  if (IsFar(upper, lower)) return SetupFarEdge(upper, lower, row, end_row, clip);

  // Stepping from the side's own first row makes its columns independent of the clip rectangle.
  const int first_row = CeilToInt(upper.y - 0.5);
  const double slope = (lower.x - upper.x) / (lower.y - upper.y);
  const Fixed x = ToFixed((first_row - (upper.y - 0.5)) * slope + upper.x);
  const Fixed dx = ToFixed(slope);
  return {x + Fixed(row - first_row) * dx, dx, end_row};
}
