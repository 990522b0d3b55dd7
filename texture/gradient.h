// From device pixels to positions on a gradient's ramp.
#pragma once

#include "include/rasterizer_types/modes.h"
#include "texture/axis.h"

namespace sampling {

struct Gradient {
  GradientMode mode = GradientMode::None;
  int ramp_size = 0;
  Plane u, v;
  double scale = 1, offset = 0;  // Take the distances from the focus to 1 onto 0 to 1.

  void SetFocus(float focus);

  // Fills `first` and `weights`; the second tap is the next entry, after the last with no weight.
  void Locate(int x, int y, int count, Taps& taps) const;
};

}  // namespace sampling
