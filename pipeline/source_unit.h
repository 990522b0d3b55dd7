// How a pipeline sees a texture, a gradient or interpolated vertex colours.
#pragma once

#include "include/rasterizer_types/pixel_format.h"

// Writes the samples of columns [x, x + count) of pixel row y, packed, and nothing beyond them.
// A source of one colorant need write only the fourth value and the alpha of each.
using SpanFetchFn = void (*)(const void* source, void* samples, int x, int y, int count);

struct SourceUnit {
  const void* source = nullptr;  // Null: none is bound.
  SpanFetchFn fetch_span = nullptr;
  PixelFormat format;
  bool straight = false;  // The samples are not premultiplied: vertex colours for `tint`.
};
