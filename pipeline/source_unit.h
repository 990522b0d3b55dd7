// How a pipeline sees a texture, a gradient or interpolated vertex colours.
#pragma once

#include <climits>
#include <cstddef>
#include <tuple>

#include "include/rasterizer_types/geometry.h"
#include "include/rasterizer_types/pixel_format.h"

// Columns [x, x + count) of pixel row y.
struct SampleRun {
  static constexpr int unstepped = INT_MIN;

  int x, y, count;
  // For a source that `steps`: it finds its place in this column, at or left of x, and goes on from
  // there in equal steps. Otherwise a sample depends on its own position alone.
  int stepped_from = unstepped;

  bool stepped() const { return stepped_from != unstepped; }
  SampleRun part(int skipped, int length) const { return {x + skipped, y, length, stepped_from}; }
};

// Writes the run's samples, packed, and nothing beyond them. A source of one colorant need write
// only the fourth value and the alpha of each.
using SpanFetchFn = void (*)(const void* source, void* samples, const SampleRun& run);

// Pixels that a source shows one for one, and that are just what a framebuffer stores whose pixels
// have their size. They can be read where they lie.
struct LentImage {
  const uint8_t* first;  // The one at the area's corner.
  ptrdiff_t stride;
  int pixel_size;
  RectI area;
};

struct SourceUnit {
  const void* source = nullptr;  // Null: none is bound.
  SpanFetchFn fetch_span = nullptr;
  PixelFormat format;
  bool straight = false;  // The samples are not premultiplied: vertex colours for `tint`.
  bool steps = false;
  const LentImage* lent = nullptr;

  bool operator==(const SourceUnit& other) const {
    const auto fields = [](const SourceUnit& u) {
      return std::tuple(u.source, u.format.type, u.fetch_span, u.format.selector, u.straight,
                        u.lent, u.steps);
    };
    return fields(*this) == fields(other);
  }
};
