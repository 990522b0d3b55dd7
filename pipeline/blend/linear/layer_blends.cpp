// The layer forms of the gamma-encoded format, in single precision on linear values.
//
// The lanes are the channels of one pixel and hold whole numbers from 0 to 8192: s and d the
// layer's and the destination's, a and b their alphas. Where each product is rounded decides the
// last unit. The encoding tables saturate what leaves the range.
#include <cstring>

#include "pipeline/blend/linear/blends.h"
#include "pipeline/blend/short_cuts.h"
#include "platform/channel.h"
#include "platform/color_conversion.h"
#include "platform/enum_range.h"
#include "platform/lanes.h"

namespace {

constexpr float one = channel_max<int16_t>;

F32x4 times(F32x4 x, F32x4 y) { return x * y * (1 / one); }
I32x4 to_int(F32x4 v) { return __builtin_convertvector(v, I32x4); }
F32x4 truncated(F32x4 v) { return to_float(to_int(v)); }
F32x4 rounded(F32x4 v) { return truncated(v + 0.5f); }

// The sum itself loses nothing.
F32x4 rounded_sum(F32x4 x, F32x4 y) {
  using F64x4 = double __attribute__((vector_size(32)));
  const F64x4 sum = __builtin_convertvector(x, F64x4) + 0.5 + __builtin_convertvector(y, F64x4);
  return to_float(__builtin_convertvector(sum, I32x4));
}

// For quotients that aren't used where the divisor is 0.
F32x4 nonzero(F32x4 divisor) { return max(divisor, splat(1)); }

// s(1 − b) + d(1 − a): what each leaves uncovered of the other
F32x4 outside(F32x4 s, F32x4 d, F32x4 a, F32x4 b) { return times(s, one - b) + times(d, one - a); }

using Form = F32x4(F32x4 s, F32x4 d, F32x4 a, F32x4 b);

// s + d(1 − a)
F32x4 source_over(F32x4 s, F32x4 d, F32x4 a, F32x4) { return s + rounded(times(d, one - a)); }

// s + d(1 − s)
F32x4 screen(F32x4 s, F32x4 d, F32x4, F32x4) { return s + rounded(times(d, one - s)); }

// s + d − 2·s·d
F32x4 exclusion(F32x4 s, F32x4 d, F32x4, F32x4) { return s + d - rounded(2 * times(s, d)); }

// s + s(d − b) + d(1 − a)
F32x4 multiply(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return s + rounded_sum(times(s, d - b), times(d, one - a));
}

// s + d − max(s·b, d·a)
F32x4 darken(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return s + d - rounded(max(times(s, b), times(d, a)));
}

// s + d − min(s·b, d·a)
F32x4 lighten(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return s + d - rounded(min(times(s, b), times(d, a)));
}

// s + d − 2·min(s·b, d·a)
F32x4 difference(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return s + d - rounded(2 * min(times(s, b), times(d, a)));
}

// outside + 2·s·d where 2d ≤ b, else outside + a·b − 2(b − d)(a − s)
F32x4 overlay(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const F32x4 light = times(a, b) - 2 * times(b - d, a - s);
  return rounded_sum(outside(s, d, a, b), 2 * d <= b ? 2 * times(s, d) : light);
}

// overlay with the two exchanged
F32x4 hard_light(F32x4 s, F32x4 d, F32x4 a, F32x4 b) { return overlay(d, s, b, a); }

// The next three divide. In their terms a destination's colour above its alpha counts as that
// alpha, and in color_dodge the layer's too.

// outside + max(0, a·b − (b − d)a²/s); outside alone where s is 0
F32x4 color_burn(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const F32x4 burnt = times(a, b) - (b - min(d, b)) * times(a, a) / nonzero(s);
  return rounded(outside(s, d, a, b) + (s > 0 ? max(burnt, F32x4{}) : 0));
}

// outside + min(a·b, a²d/(a − s)); outside + a·b where s is a
F32x4 color_dodge(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const F32x4 dodged = min(times(a, b), times(a, a) * d / nonzero(a - s));
  return rounded_sum(outside(s, d, a, b), s < a ? dodged : times(a, b));
}

// s + d − s·b + (2s − a)·f. With m = d/b, f is (1 − m)d where 2s ≤ a, else √(b·d) − d where
// 4d > b, else ((16m − 12)m + 4)d − d
F32x4 soft_light(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const F32x4 push = 2 * s - a, base = min(d, b), m = base / nonzero(b);
  const F32x4 lifted = 4 * base > b ? square_root(b * base) : ((16 * m - 12) * m + 4) * base;
  const F32x4 f = push <= 0 ? (1 - m) * base : lifted - base;
  return s + d + truncated(times(push, f) + 0.5f - times(s, b));
}

// Into the low four lanes.
inline U16x8 decoded(const Color_sRGBA8& pixel) {
  const Color_scRGBA16 c = g_ConvertColorValue.decode(pixel);
  I16x8 lanes = I16x8(I32x4{uint16_t(c.b)});
  lanes[1] = c.g, lanes[2] = c.r, lanes[3] = c.a;
  return U16x8(lanes);
}

inline Color_sRGBA8 encoded(I32x4 values) {
  const auto halves = I16x8(values);
  return g_ConvertColorValue.encode({halves[0], halves[2], halves[4], halves[6]});
}

// values·opacity, rounded to nearest
inline I32x4 faded(U16x8 values, int opacity) {
  if (opacity == full_opacity) return widen_low(values);
  const U16x8 factor = U16x8{} + uint16_t(opacity);
  return widen_low(multiply_high(values, factor) + (values * factor >> 15));
}

void copy_layer(BlendContext& context, void* dst, const void* src, int count) {
  const int factor = fixed_opacity(context.opacity);
  if (factor == full_opacity) {
    std::memmove(dst, src, count * sizeof(Color_sRGBA8));
    return;
  }
  for (int i = 0; i < count; ++i) {
    const U16x8 s = decoded(static_cast<const Color_sRGBA8*>(src)[i]);
    static_cast<Color_sRGBA8*>(dst)[i] = encoded(faded(s, factor));
  }
}

// The new alpha is a + b − a·b in every form, rounded as source_over or as darken rounds it.
// An encoded byte may well exceed the alpha byte (white at alpha 128 is 188), and isn't cut there.
template <Form color, Form alpha>
void blend_layer(BlendContext& context, void* dst, const void* src, int count) {
  const int factor = fixed_opacity(context.opacity);
  for (int i = 0; i < count; ++i) {
    const Color_sRGBA8& from = static_cast<const Color_sRGBA8*>(src)[i];
    Color_sRGBA8& to = static_cast<Color_sRGBA8*>(dst)[i];
    if (from.a == 0) continue;
    if (color == source_over && from.a == 255 && factor == full_opacity) {
      to = from;
      continue;
    }
    const F32x4 s = to_float(faded(decoded(from), factor)), a = splat(s[3]);
    const F32x4 d = to_float(widen_low(decoded(to))), b = splat(d[3]);
    F32x4 result = color(s, d, a, b);
    if (alpha != color) result[3] = alpha(s, d, a, b)[3];
    to = encoded(to_int(result));
  }
}

}  // namespace

BlendFn linear_layer_blend_for(BlendOp form) {
  if (!is_up_to(form, BlendOp::vivid_light)) return nullptr;
  switch (form) {
    case BlendOp::copy: return copy_layer;
    case BlendOp::screen: return blend_layer<screen, screen>;
    case BlendOp::exclusion: return blend_layer<exclusion, darken>;
    case BlendOp::multiply: return blend_layer<multiply, source_over>;
    case BlendOp::darken: return blend_layer<darken, darken>;
    case BlendOp::lighten: return blend_layer<lighten, darken>;
    case BlendOp::difference: return blend_layer<difference, darken>;
    case BlendOp::overlay: return blend_layer<overlay, source_over>;
    case BlendOp::hard_light: return blend_layer<hard_light, source_over>;
    case BlendOp::color_burn: return blend_layer<color_burn, darken>;
    case BlendOp::color_dodge: return blend_layer<color_dodge, darken>;
    case BlendOp::soft_light: return blend_layer<soft_light, darken>;
    default:  // Also for the forms that the format lacks.
      return with_short_cuts<PixelKind::RGB8g, blend_layer<source_over, source_over>>;
  }
}
