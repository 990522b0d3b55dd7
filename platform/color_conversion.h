// Between gamma-encoded bytes and linear light, and from straight colours to premultiplied ones.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rasterizer_types/pixel_format.h"

class ColorValueEncodingConverter {
 public:
  ColorValueEncodingConverter();

  // The piecewise sRGB curve and a straight line for alpha, with 8192 for 1.0. The way back is
  // indexed by the linear value as an unsigned number and saturates: what overshoots reads as 8192,
  // what is negative as 0.
  int16_t encoded_to_linear[256];
  int16_t alpha_to_linear[256];
  uint8_t linear_to_encoded[65536];
  uint8_t linear_to_alpha[65536];

  Color_scRGBA16 decode(Color_sRGBA8 color) const {
    return {encoded_to_linear[color.b], encoded_to_linear[color.g], encoded_to_linear[color.r],
            alpha_to_linear[color.a]};
  }
  Color_sRGBA8 encode(Color_scRGBA16 color) const {
    return {linear_to_encoded[uint16_t(color.b)], linear_to_encoded[uint16_t(color.g)],
            linear_to_encoded[uint16_t(color.r)], linear_to_alpha[uint16_t(color.a)]};
  }

  // Premultiply a block of straight pixels. Inks go in as amounts and come out as texels hold them.
  using PreMul = void(void* dst, ptrdiff_t dst_stride, const void* src, ptrdiff_t src_stride,
                      int width, int height);
  static PreMul *const PreMul_ARGB8, *const PreMul_ARGB16, *const PreMul_ARGB8g;
  static PreMul *const PreMul_ACMYK8, *const PreMul_ACMYK16, *const PreMul_AT8, *const PreMul_AT16;

  // The one of these that serves a format; null for palette indices and unknown numbers.
  static PreMul* premultiplier(enumPixelFormat type);
};

extern const ColorValueEncodingConverter g_ConvertColorValue;
