// All that a texture's fetch functions read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "include/rasterizer_types/geometry.h"
#include "texture/axis.h"
#include "texture/gradient.h"
#include "texture/kept_taps.h"

namespace sampling {

// A texture's own texels, a caller's, or a caller's palette indices.
enum class TexelForm : uint8_t { Stored, Direct, Index1, Index8, Index16 };

struct TexelRows {
  TexelForm form = TexelForm::Stored;
  const uint8_t* pixels = nullptr;
  ptrdiff_t stride = 0;
  const void* palette = nullptr;
  unsigned palette_count = 0;
  int first_bit = 0;

  const uint8_t* row(ptrdiff_t y) const { return pixels + y * stride; }
};

// How a pixel finds its colour.
enum class Lookup : uint8_t { Transparent, Offset, Mapped, Gradient };

struct Sampler {
  TexelRows texels;

  PointI image_origin;  // Offset

  Axis u, v;                         // Mapped
  std::optional<int> column_offset;  // u.texel_offset()
  bool steps = false;                // Its axes can be stepped along a span.
  KeptTaps* kept_taps = nullptr;

  Gradient gradient;
};

}  // namespace sampling
