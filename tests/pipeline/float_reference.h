// The single-precision blends one pixel at a time, each written out in its own order of steps.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/channel.h"
#include "tests/pipeline/blend_harness.h"

namespace float_reference {

using blend_harness::Pixel;
using std::max;
using std::min;

// In the default rounding mode ties go to the even neighbour: 2.5 gives 2 and 3.5 gives 4.
// Rounding halves away from zero would differ in the last bit.
inline int rnd(float v) { return int(std::lrint(v)); }

inline bool non_separable(BlendOp op) { return op >= BlendOp::color && op <= BlendOp::saturation; }

// Operations in which colorants from the fifth on take source_over.
inline bool process_only(BlendOp op) {
  return op == BlendOp::exclusion || op == BlendOp::difference || non_separable(op);
}

// Lists the operations whose colours are limited to the resulting alpha rather than to the
// maximum. With linear_dodge, two colours of 100 under alphas of 128 add up to 200, but the 8-bit
// alpha is 192, so 192 is stored. linear_burn has this limit in RGB alone.
inline bool cut_at_alpha(BlendOp op, PixelLayout layout) {
  if (op == BlendOp::linear_burn) return !layout.device_n();
  return op == BlendOp::soft_light || op == BlendOp::linear_dodge || op == BlendOp::linear_light ||
         op == BlendOp::pin_light;
}

// One channel: s and a of the source, already scaled by the opacity; d and b of the destination.
struct Channel {
  float s, d, a, b, M;
  // Must follow M, from which it is initialised. Multiplying by this rounded reciprocal can differ
  // in the last bit from dividing by M, so the two aren't interchangeable below.
  float k = 1 / M;

  float burn() const {
    // A destination at or above its alpha is tested first and stays light even under a zero
    // source. Example in 8 bits: s = 200, a = 255, d = 32, b = 128 gives q = 96 * 255 / 200 =
    // 122.4. About 126.8 is then taken from the sum 232, which leaves 105.
    const float q = d >= b ? 0 : s == 0 ? b : min((b - d) * a / s, b);
    return (a * d + b * s - (b - (a == 0 ? 0 : q)) * a) * k;
  }

  float dodge() const {
    // s >= a catches the zero divisor as well as colours above their alpha. Example: s = 100, a =
    // 255, d = 64, b = 128 gives q = 105.3; about 8.9 is taken from 164, which leaves 155.
    const float q = d == 0 ? 0 : s >= a ? b : min(a * d / (a - s), b);
    return (b * s + a * d - q * a) * k;
  }

  float vivid() const {
    // The limit keeps the gain finite, so that a zero divisor times a zero destination gives 0 and
    // not NaN.
    const auto gain = [&](float divisor) { return divisor <= 0 ? M : min(a * 0.5f / divisor, M); };
    const float e =
        s + s <= a ? b - min(gain(s) * (b - min(d, b)), b) : min(gain(a - s) * min(d, b), b);
    return (d * a + b * s - e * a) * k;
  }

  // Returns the increment on d, not an amount to take from s + d. With s = a = 255, d = 16 and b =
  // 80, m is 0.2, the middle branch gives e = 19.84, and the increment of 194.84 leads to 211.
  float soft() const {
    const float d1 = min(d, b), m = b == 0 ? 0 : d1 * (1 / b);
    const float e = s + s <= a    ? (1 - m) * d1
                    : 4 * d1 <= b ? ((m * 16 - 12) * m + 4) * d1 - d1
                                  : std::sqrt(b * d1) - d1;
    return (e * (s + s - a) - (b * s + (d - d1) * a)) * k + s;
  }

  // Also an increment on d. At the midpoint both sides are equal in exact arithmetic, but their
  // rounding can differ, so callers must keep the strict comparison. With s = 200, a = 255, d = 32
  // and b = 128 the screen side gives 154.2, hence 186.
  float hard(bool screen_side) const {
    const float w = (d * s + d * s) - (a * d + b * s);
    return (screen_side ? -w - b * a : w) * k + s;
  }

  float pin() const {
    const bool upper = s + s > a;
    // The amount taken away is the smaller one in the upper half and the larger one in the lower.
    // On an opaque 100 in 8 bits, s = 200 takes min(200, 155) and leaves 145; s = 30 takes max(30,
    // 70) and leaves 60.
    const float p = s * (b * k), q = a * k * d - (upper ? s - a : s) * (b * k);
    return upper ? min(p, q) : max(p, q);
  }

  // What is taken from s + d, where drawing and layers agree on that.
  float term(BlendOp op) const {
    switch (op) {
      case BlendOp::multiply: return ((b - d) * s + a * d) * k;
      case BlendOp::darken: return max(b * s, a * d) * k;
      case BlendOp::lighten: return min(b * s, a * d) * k;
      case BlendOp::difference: return min(b * s, a * d) * (2 / M);
      case BlendOp::color_burn: return burn();
      case BlendOp::color_dodge: return dodge();
      case BlendOp::pin_light: return pin();
      case BlendOp::vivid_light: return vivid();
      default: ADD_FAILURE() << "no term"; return 0;
    }
  }

  // mixed is a straight value from 0 to 1. With mixed = 0.508, s = a = 128, d = 0 and b = 255, the
  // sum is 65.08 - 128 + 128, which rounds to 65.
  int composite(float mixed) const {
    return rnd(mixed * k * (b * a) - (a * d + b * s) * k + (d + s));
  }

  // Needs whole alphas. The layer functions, where opacity makes a fractional, don't reach it.
  int exact_product() const { return M == 255 ? product<uint8_t>(a, b) : product<uint16_t>(a, b); }

  int drawn(BlendOp op, bool device_n) const {
    // Exact for drawing, where s and d are whole. layered hands on to this function just the
    // operations that don't use the sum, since a fractional s would be cut off here.
    const int sum = int(s + d);
    switch (op) {
      case BlendOp::source_over: return int(s) + rnd(d * k * (M - a));
      case BlendOp::screen: return int(d) + rnd(s * (M - d) * k);
      case BlendOp::exclusion: return sum - rnd(d * s * (2 / M));
      case BlendOp::overlay: return int(d) + rnd(hard(2 * d > b));
      case BlendOp::hard_light: return int(d) + rnd(hard(2 * s > a));
      case BlendOp::soft_light: return int(d) + rnd(soft());
      case BlendOp::linear_burn: return sum - (device_n ? exact_product() : rnd(a * k * b));
      case BlendOp::linear_dodge: return sum;
      case BlendOp::linear_light: return sum - rnd((a - s) * (b * k));
      default: return sum - rnd(term(op));
    }
  }

  // The alpha channel has s == a and d == b, so colour formulas can serve for it. In 16 bits the
  // grouping shows: for 47811 on 46746 the exact result is 60453.498, yet overlay gives 60454 and
  // color_burn 60453.
  int drawn_alpha(BlendOp op, bool device_n) const {
    const int sum = int(a + b);
    if (device_n || M == 255) return sum - exact_product();
    if (non_separable(op)) return rnd((b + a) - a * b * k);
    switch (op) {
      case BlendOp::source_over:
      case BlendOp::screen:
      case BlendOp::pin_light: return drawn(op, false);
      case BlendOp::overlay:
      case BlendOp::hard_light:
      case BlendOp::soft_light: return int(b) + rnd(-(b * a) * k + a);
      case BlendOp::linear_burn:
      case BlendOp::linear_dodge: return sum - rnd(a * k * b);
      case BlendOp::linear_light: return sum - rnd(a * (b * k));
      default: return sum - rnd(a * b * k);
    }
  }

  // Here s and a carry a fraction from the opacity, so s has to stay inside the rounding; just d
  // may be split off as a whole number.
  int layered(BlendOp op, bool device_n) const {
    switch (op) {
      case BlendOp::source_over:
        return device_n ? rnd(s + d * (1 - a * k)) : int(d) + rnd(s - d * k * a);
      case BlendOp::exclusion: return rnd((s + d) - s * d * (2 / M));
      case BlendOp::screen:
      case BlendOp::overlay:
      case BlendOp::hard_light:
      case BlendOp::soft_light: return drawn(op, device_n);
      case BlendOp::linear_burn:
        return device_n ? int(d) + rnd(s - b * a * k) : rnd(s + d - a * b * k);
      case BlendOp::linear_dodge: return device_n ? int(d) + rnd(s) : rnd(s + d);
      case BlendOp::linear_light:
        return device_n ? int(d) + rnd(s - (a - s) * (b * k)) : rnd(s + d - (a - s) * b * k);
      default: return int(d) + rnd(s - term(op));
    }
  }

  int layered_alpha(BlendOp op, bool device_n) const {
    if (device_n) return rnd(b * (1 - a * k) + a);
    if (op == BlendOp::source_over || op == BlendOp::screen) return layered(op, false);
    // Tells whether b is rounded along with the rest. With b = 1 and an increment of 0.5, rounding
    // at once gives 2, while rounding the increment alone gives 1 + 0.
    const bool at_once =
        op == BlendOp::exclusion || (op >= BlendOp::color && op <= BlendOp::linear_light);
    return at_once ? rnd(a + b - a * b * k) : int(b) + rnd(a - a * b * k);
  }
};

using Triple = std::array<float, 3>;

inline float low(Triple c) { return min({c[0], c[1], c[2]}); }
inline float high(Triple c) { return max({c[0], c[1], c[2]}); }

// A model of one blend that the harness calls with a source and a destination pixel. It stands for
// drawing by default; a layer needs both the flag and the opacity.
struct Blender {
  PixelLayout layout;
  BlendOp op;
  bool layer = false;
  float opacity = 1;

  bool wide() const { return layout.channel_size() == 2; }
  bool rgb16_layer() const { return layer && layout.kind == PixelKind::RGB16; }

  // As channel i forms it.
  float sum(Triple c, int i) const {
    // Float addition isn't associative, so in 16-bit drawing each channel adds the same three
    // terms from another starting point and may get a slightly different luminosity.
    return wide() && !layer ? c[(i + 2) % 3] + c[i] + c[(i + 1) % 3] : c[0] + c[1] + c[2];
  }

  float lum(Triple c, int i) const {
    return layout.device_n() ? sum({0.3f * c[0], 0.59f * c[1], 0.11f * c[2]}, i)
                             : sum({0.11f * c[0], 0.59f * c[1], 0.3f * c[2]}, i);
  }

  // {0, 1, 0} set to the luminosity 0.3 in 8-bit RGB shifts to {-0.29, 0.71, -0.29}; f = 0.3 /
  // 0.59 then pulls it to about {0, 0.508, 0}.
  Triple set_lum(Triple c, Triple donor) const {
    Triple r;
    for (int i = 0; i < 3; ++i) r[i] = c[i] - lum(c, i) + lum(donor, i);
    const float l = lum(donor, 0), n = low(r), x = high(r);
    // The last step subtracts and adds the luminosity even when f is 1, which can change the last
    // bit. RGB16 layers skip it when nothing is out of range.
    if (rgb16_layer() && n >= 0 && x <= 1) return r;
    const float f = n < 0 ? l / (l - n) : x > 1 ? min((1 - l) / (x - l), 1.0f) : 1;
    for (int i = 0; i < 3; ++i) r[i] = (r[i] - lum(donor, i)) * f + lum(donor, i);
    return r;
  }

  Triple set_sat(Triple c, Triple donor) const {
    const float sat = high(donor) - low(donor), n = low(c), x = high(c);
    const auto channel = [&](int i) {
      // Comes first because it also covers a grey, where x - n would be a zero divisor below.
      if (c[i] == n) return 0.0f;
      if (!wide()) return (c[i] - n) * (sat / (x - n));
      if (c[i] == x) return sat;
      // The middle channel is what remains of the sum without the extremes, which can round
      // differently from the channel itself; RGB layers use the channel directly.
      const float mid = layer && !layout.device_n() ? c[i] : sum(c, i) - (x + n);
      return layer ? (mid - n) * sat / (x - n) : (mid - n) * (sat / (x - n));
    };
    return {channel(0), channel(1), channel(2)};
  }

  // B of channel i, from 0 to 3.
  float mixed(const Pixel& source, const Pixel& destination, int i) const {
    // The outer min is needed because v times a rounded reciprocal can exceed 1 even for v == a.
    const auto straight = [&](float v, float a) {
      if (rgb16_layer()) return a == 0 ? 0 : min(v / a, 1.0f);
      return a < 1e-9 ? 0 : min(min(v, a) * (1 / a), 1.0f);
    };
    const auto s = [&](int j) { return straight(source[j] * opacity, source.back() * opacity); };
    const auto d = [&](int j) { return straight(destination[j], destination.back()); };
    if (i == 3) return op == BlendOp::luminosity ? s(3) : d(3);
    const Triple cs = {s(0), s(1), s(2)}, cd = {d(0), d(1), d(2)};
    switch (op) {
      case BlendOp::color: return set_lum(cs, cd)[i];
      case BlendOp::hue: return set_lum(set_sat(cs, cd), cd)[i];
      case BlendOp::luminosity: return set_lum(cd, cs)[i];
      default: return set_lum(set_sat(cd, cs), cd)[i];
    }
  }

  Pixel operator()(const Pixel& source, const Pixel& destination) const {
    const int M = blend_harness::maximum(layout);
    const bool device_n = layout.device_n();
    const auto channel = [&](int i) {
      return Channel{source[i] * opacity, float(destination[i]), source.back() * opacity,
                     float(destination.back()), float(M)};
    };
    const auto color = [&](int i) {
      const Channel c = channel(i);
      if (i >= 4 && process_only(op)) {
        return layer ? c.layered(BlendOp::source_over, true) : rnd(c.d * c.k * (c.M - c.a) + c.s);
      }
      if (non_separable(op)) return c.composite(mixed(source, destination, i));
      return layer ? c.layered(op, device_n) : c.drawn(op, device_n);
    };

    // At the index after the colorants the source and destination values are the alphas
    // themselves, so s == a and d == b.
    const Channel alphas = channel(layout.colorants);
    const int alpha = layer ? alphas.layered_alpha(op, device_n) : alphas.drawn_alpha(op, device_n);
    // Fills the whole pixel with the alpha, which stays in the last place as the colours are
    // overwritten. It has to be known before the colours, because it may be their upper limit.
    Pixel result(layout.channels(), std::clamp(alpha, 0, M));
    const int most = cut_at_alpha(op, layout) ? result.back() : M;
    for (int i = 0; i < layout.colorants; ++i) result[i] = std::clamp(color(i), 0, most);
    return result;
  }
};

}  // namespace float_reference
