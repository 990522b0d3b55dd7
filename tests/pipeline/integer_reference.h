// The integer blends, one channel at a time and as slowly as is clear. The separable operations are
// s + d − term, with the term in single precision: the form that the wider formats use.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "include/rasterizer_types/modes.h"
#include "pipeline/pixel_layout.h"

namespace integer_reference {

// s and d are one channel of paint and destination, a and b their alphas.
struct Channel {
  int s, d, a, b;
};

inline int nearest(float x) { return int(std::lrintf(x)); }

// In 8 bits only, before any limit.
inline int separable_color(BlendOp op, Channel c) {
  constexpr float k = 1.0f / 255, k2 = 2.0f / 255;
  const float s = c.s, d = c.d, a = c.a, b = c.b;
  const auto less = [&](float term) { return c.s + c.d - nearest(term); };
  const auto light_or_dark = [&](bool light) {
    const float q = 2 * d * s - (a * d + b * s);
    return c.d + nearest((light ? -q - a * b : q) * k + s);
  };
  switch (op) {
    case BlendOp::screen: return c.d + nearest(s * (255 - d) * k);
    case BlendOp::exclusion: return less(s * d * k2);
    case BlendOp::multiply: return less(((b - d) * s + a * d) * k);
    case BlendOp::darken: return less(std::max(a * d, b * s) * k);
    case BlendOp::lighten: return less(std::min(a * d, b * s) * k);
    case BlendOp::difference: return less(std::min(a * d, b * s) * k2);
    case BlendOp::overlay: return light_or_dark(2 * d > b);
    case BlendOp::hard_light: return light_or_dark(2 * s > a);
    case BlendOp::linear_burn: return less(a * k * b);
    case BlendOp::linear_dodge: return less(0);
    case BlendOp::linear_light: return less((a - s) * (b * k));
    case BlendOp::pin_light:
      return less(2 * s > a ? std::min(s * (b * k), a * k * d - (s - a) * (b * k))
                            : std::max(s * (b * k), a * k * d - s * (b * k)));
    default: return c.s + nearest(d * k * (255 - a));
  }
}

// Channel `index` of a blended pixel; the last is the alpha.
inline int blended(PixelLayout layout, BlendOp op, uint32_t channel_mask, int index, Channel c) {
  const int64_t top = layout.channel_size() == 1 ? 255 : 65535;
  const int64_t s = c.s, d = c.d, a = c.a, b = c.b;
  const auto round = [&](int64_t x) { return top == 255 ? (x + 127) / 255 : (x + 32767) / 65535; };
  const auto limit = [&](int64_t x) { return int(std::clamp<int64_t>(x, 0, top)); };
  const bool alpha = index == layout.colorants;
  const int new_alpha = int(a + b - round(a * b));
  switch (op) {
    case BlendOp::copy: return c.s;
    case BlendOp::modulate: return limit(round(s * d));
    case BlendOp::add_atop: return alpha || a == 0 ? c.d : limit(d + round(s * b));
    case BlendOp::tint:
      if (alpha) return c.d;
      return limit(layout.device_n() ? round(s * b) + round(d * a) : round(s * b + d * a));
    case BlendOp::destination_in: return b == 0 ? c.d : limit(round(d * a));
    case BlendOp::multiply_atop: {
      if (alpha || a == 0) return c.d;
      if (!layout.device_n()) return limit(round(d * (top - a + s)));
      const int shift = 8 * layout.channel_size();
      const int64_t t = d * (a - s) + (top + 1) / 2;
      return limit(d - ((t + (t >> shift)) >> shift));
    }
    case BlendOp::overprint:
      if (b == 0) return c.s;
      if (alpha) return new_alpha;
      return limit(channel_mask >> index & 1 ? s + round(d * (top - a)) : d + round(s * (top - b)));
    default: break;
  }
  if (alpha) return new_alpha;
  const bool process_only = op == BlendOp::exclusion || op == BlendOp::difference;
  const int color =
      limit(separable_color(process_only && index >= 4 ? BlendOp::source_over : op, c));
  const bool cut = op == BlendOp::linear_burn ? !layout.device_n() : op >= BlendOp::linear_dodge;
  return cut ? std::min(color, new_alpha) : color;
}

}  // namespace integer_reference
