// How a pipeline sees a texture, a gradient or interpolated vertex colours.
#pragma once

#include <optional>

#include "include/rasterizer_types/pixel_format.h"

// Columns [x, x + count) of pixel row y.
struct SampleRun {
  int x, y, count;
  // For a source that `steps`: it finds its place in this column, at or left of x, and goes on from
  // there in equal steps. Otherwise a sample depends on its own position alone.
  std::optional<int> stepped_from{};
};

// Writes the run's samples, packed, and nothing beyond them. A source of one colorant need write
// only the fourth value and the alpha of each.
using SpanFetchFn = void (*)(const void* source, void* samples, const SampleRun& run);

struct SourceUnit {
  const void* source = nullptr;  // Null: none is bound.
  SpanFetchFn fetch_span = nullptr;
  PixelFormat format;
  bool straight = false;  // The samples are not premultiplied: vertex colours for `tint`.
  bool steps = false;
};
