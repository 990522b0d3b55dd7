// source_over in linear light for 8-bit RGB, whose pixels are premultiplied after their encoding:
// coverage masks then keep their weight on dark and on light ground.
#include "pipeline/blend/linear/blends.h"
#include "platform/channel.h"
#include "platform/color_conversion.h"

namespace {

constexpr int one = channel_max<int16_t>;

// d + (s − d)·a
int mixed(int s, int d, int a) { return d + (((s - d) * a + one / 2) >> 13); }

Pixel_ARGB8 over_opaque(const Pixel_ARGB8& s, const Pixel_ARGB8& d) {
  const auto& tables = g_ConvertColorValue;
  const int a = tables.alpha_to_linear[s.a];
  const auto color = [&](uint8_t from, uint8_t to) {
    return tables
        .linear_to_encoded[mixed(tables.encoded_to_linear[from], tables.encoded_to_linear[to], a)];
  };
  return {color(s.b, d.b), color(s.g, d.g), color(s.r, d.r), 255};
}

// Only straight colours can be decoded and encoded, so alpha is divided out before either.
Pixel_ARGB8 over_translucent(Pixel_ARGB8 s, Pixel_ARGB8 d) {
  const auto& tables = g_ConvertColorValue;
  const int a = tables.alpha_to_linear[s.a], b = tables.alpha_to_linear[d.a];
  const int united = a + b - product<int16_t>(a, b);
  const uint8_t alpha = tables.linear_to_alpha[united];
  const float per_new_alpha = float(one) / float(united);
  const auto color = [&](uint8_t from, uint8_t to) {
    const int straight = tables.encoded_to_linear[unpremultiplied(to, d.a)];
    const int result = mixed(tables.encoded_to_linear[from], product<int16_t>(straight, b), a);
    return mul8(tables.linear_to_encoded[int(float(result) * per_new_alpha + 0.5f)], alpha);
  };
  return {color(s.b, d.b), color(s.g, d.g), color(s.r, d.r), alpha};
}

}  // namespace

void rgb8_blend_source_over_linear(BlendContext&, void* dst, const void* paint, int count) {
  for (int i = 0; i < count; ++i) {
    const Pixel_ARGB8& s = static_cast<const Pixel_ARGB8*>(paint)[i];
    Pixel_ARGB8& d = static_cast<Pixel_ARGB8*>(dst)[i];
    if (s.a == 0) continue;
    if (s.a == 255)
      d = s;
    else if (d.a == 255)
      d = over_opaque(s, d);
    else if (d.a == 0)
      d = {mul8(s.b, s.a), mul8(s.g, s.a), mul8(s.r, s.a), s.a};
    else
      d = over_translucent(s, d);
  }
}
