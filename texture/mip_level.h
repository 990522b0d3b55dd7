// A texture's own texels at one size.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rasterizer_types/geometry.h"

namespace sampling {

// A texture's levels are followed by a guard column and a guard row of the border colour, so that
// the border is read like any texel.
struct MipLevel {
  uint8_t* texels = nullptr;
  ptrdiff_t stride = 0;
  PointI size;

  template <class Texel = uint8_t>
  Texel* row(int y) const {
    return reinterpret_cast<Texel*>(texels + y * stride);
  }
};

}  // namespace sampling
