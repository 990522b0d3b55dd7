// Where scan conversion draws. It works in device space: x counts pixels and y sample rows. Row r
// is sampled at y = r + 0.5, and its column c at x = c + 1 − (sample_offsets[r] + 1) / 2³².
//
// A sample on a left or upper side belongs to the shape, one on a right or lower side doesn't, so
// shapes that share a side neither overlap nor leave a gap. Coordinates may have any size; a shape
// with one that is not a number isn't drawn.
#pragma once

#include <cstdint>

#include "include/rasterizer_types/geometry.h"
#include "pipeline/records.h"

// Gets a shape's spans from the top row down and from left to right, those of one pixel row in one
// call, and all records before the drawing function returns.
struct RecordSink {
  virtual void DrawSpans(const Span* spans, int count) = 0;
  virtual void DrawRect(const RectI& pixels) = 0;  // In place of the spans of whole pixels.
  virtual void DrawPoints(const PixelPoint* points, int count) = 0;

 protected:
  ~RecordSink() = default;
};

struct ScanTarget {
  RectI clip;  // In columns and sample rows; may be empty. No record leaves it.
  int sub_scanlines;
  const uint32_t* sample_offsets;  // One for each sample row.
  RecordSink& sink;
};

// The user's transform, and then from pixel rows to sample rows.
constexpr Affine DeviceTransform(const Affine& user, int sub_scanlines) {
  const double n = sub_scanlines;
  return {user.a, user.b, user.c, user.d * n, user.e * n, user.f * n};
}
