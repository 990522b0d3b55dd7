// The colour source of a triangle with a colour at each vertex.
#pragma once

#include "include/rasterizer_types/geometry.h"
#include "pipeline/color_record.h"
#include "pipeline/source_unit.h"

class ColorInterpolator {
 public:
  ColorInterpolator() = default;
  ColorInterpolator(PixelLayout layout, bool process_colors);

  // Of one vertex colour: Pixel_ARGB8, Color_sRGBA8, Pixel_ARGB16 or a DeviceNColor, all straight.
  int record_size() const { return color_record_size(layout_); }

  // Points are in columns and pixel rows. Refuses, changing nothing, DeviceN colours whose
  // selectors differ or name inks that the framebuffer doesn't have.
  bool SetupVertexColors(const PointD points[3], const void* const colors[3], bool premultiply);

  bool draws_opaque() const { return !may_have_transparency_; }

  // Its format can change with every set-up.
  SourceUnit GetFetchFunctions() const;

 private:
  template <class Type>
  static void FetchInterpolatedColor(const void* source, void* samples, const SampleRun& run);

  template <class Type>
  void SolveColorPlanes(const PointD points[3], const void* const colors[3], bool premultiply);

  bool take_selector(const void* const colors[3]);

  PixelLayout layout_;
  bool process_colors_ = false;
  uint8_t selector_ = 0;
  bool straight_ = false;
  bool may_have_transparency_ = false;

  // Channel k is dx[k]·x + dy[k]·y + origin[k], truncated. Room for five, taken in pairs.
  double dx_[6]{}, dy_[6]{}, origin_[6]{};
};
