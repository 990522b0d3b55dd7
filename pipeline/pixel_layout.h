// The five kinds of pixel, and the three forms that a colour takes on its way into one:
//
//              sample (from a source)   paint (into the blend)    stored
//   RGB8       Pixel_ARGB8              the same                  the same
//   RGB16      Pixel_ARGB16             the same                  the same
//   RGB8g      Color_scRGBA16           the same                  Color_sRGBA8
//   DeviceN    four paper values, A     N paper values, A         N complements of them, A
//
// A paper value is what an ink leaves of white paper, premultiplied like any colour.
#pragma once

#include <cstdint>

#include "include/rasterizer_types/pixel_format.h"

enum class PixelKind : uint8_t { RGB8, RGB8g, RGB16, DeviceN8, DeviceN16 };

constexpr int max_pixel_size = (max_colorants + 1) * sizeof(uint16_t);

struct PixelLayout {
  PixelKind kind = PixelKind::RGB8;
  int colorants = 3;

  constexpr bool device_n() const {
    return kind == PixelKind::DeviceN8 || kind == PixelKind::DeviceN16;
  }
  constexpr int channels() const { return colorants + 1; }

  // In bytes.
  constexpr int channel_size() const {
    return kind == PixelKind::RGB16 || kind == PixelKind::DeviceN16 ? 2 : 1;
  }
  constexpr int pixel_size() const { return channels() * channel_size(); }
  constexpr int paint_size() const { return kind == PixelKind::RGB8g ? 8 : pixel_size(); }
  constexpr int sample_size() const { return device_n() ? 5 * channel_size() : paint_size(); }

  friend constexpr bool operator==(PixelLayout a, PixelLayout b) {
    return a.kind == b.kind && a.colorants == b.colorants;
  }
  friend constexpr bool operator!=(PixelLayout a, PixelLayout b) { return !(a == b); }
};

// One pixel of any kind, as paint or as stored.
struct alignas(16) AnyPixel {
  uint8_t bytes[max_pixel_size];
};
