// What a pipeline is asked to draw. Records arrive clipped: nothing below this point checks bounds.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rasterizer_types/geometry.h"

// Columns [x0, x1) of sample row y; never empty.
struct Span {
  int x0, x1, y;
};

// Made only without anti-aliasing, where a sample row is a pixel row.
struct PixelPoint {
  int x, y;
};

// The masks lie on pixels and cover all their sample rows.
struct BitMaskBlock {
  RectI area;
  const uint8_t* bits;
  int first_bit;  // Of the first column, counted from the highest bit.
  ptrdiff_t stride;
};

struct CoverageBlock {
  RectI area;
  const uint8_t* coverage;
  ptrdiff_t stride;
};

// 4096 times the depth, over columns and sample rows.
struct DepthSlope {
  float dz_dx, dz_dy, z0;
  int32_t step;  // dz_dx, rounded.
};
