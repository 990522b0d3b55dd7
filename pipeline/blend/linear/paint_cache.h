// What a constant paint makes of each byte of a gamma-encoded pixel, kept from span to span.
#pragma once

#include <cstdint>

#include "include/rasterizer_types/modes.h"
#include "include/rasterizer_types/pixel_format.h"

struct LinearPaintCache {
  BlendOp op = BlendOp::none;
  Color_scRGBA16 paint = {};
  int pixels_until_filled = 0;  // The tables hold nothing before this has run down to 0.
  uint8_t b[256], g[256], r[256], a[256];
};
