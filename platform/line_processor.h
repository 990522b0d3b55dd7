// The host library's line geometry, in pixels. Nothing sets a width, so lines are one pixel wide.
#pragma once

#include "include/rasterizer_types/geometry.h"

class LineProcessor {
 public:
  // May move the ends of a thin segment; false if it isn't to be drawn.
  bool AdjustCaps(PointD segment[2], bool cap_start, bool cap_end) const;

  // The corners of a wide segment, in order around it; false if it has none. A cap makes it half a
  // pixel longer.
  bool MakeRect(PointD corners[4], const PointD& p0, bool cap0, const PointD& p1, bool cap1) const;
};
