// The operations that take colours apart into hue, saturation and luminosity. They work on straight
// colours from 0 to 1, and give the blend function B of all channels at once.
#pragma once

#include <array>

#include "pipeline/blend/float/terms.h"

namespace float_blend {

// B, G, R and one without meaning; or cyan, magenta, yellow and black, which stand for R, G, B and
// a channel that goes with the luminosity.
using Color = std::array<F32x4, 4>;

using Mix = Color (*)(const Color& cs, const Color& cd);

// X, given B.
template <int M>
F32x4 mixed_term(F32x4 mixed, F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return (s * b + d * a) * unit<M> - mixed * unit<M> * (a * b);
}

template <class Use>
class NonSeparable {
 public:
  // Black where transparent. A channel above its alpha is cut before it is scaled: it must equal
  // one that is at the alpha to the last bit, or white would have a hue.
  static Color straight(const Color& c, F32x4 alpha) {
    const auto channel = [&](int i) {
      if (rgb16_layer) return alpha > 0 ? min(c[i], alpha) / alpha : 0;
      return min(c[i], alpha) * reciprocal_or_zero(alpha);
    };
    return {channel(0), channel(1), channel(2), channel(3)};
  }

  static Color color(const Color& cs, const Color& cd) { return with_luminosity(cs, cd); }
  static Color luminosity(const Color& cs, const Color& cd) { return with_luminosity(cd, cs); }
  static Color hue(const Color& cs, const Color& cd) {
    return with_luminosity(with_saturation(cs, cd), cd);
  }
  static Color saturation(const Color& cs, const Color& cd) {
    return with_luminosity(with_saturation(cd, cs), cd);
  }

 private:
  // When 16-bit paint is drawn, each channel adds up in an order of its own.
  static constexpr bool own_sums = Use::max == 65535 && !Use::layer;
  // These divide by the alpha itself, not by way of its reciprocal, and leave alone what fits.
  static constexpr bool rgb16_layer = Use::max == 65535 && Use::layer && !Use::device_n;

  static F32x4 lowest(const Color& c) { return min(min(c[0], c[1]), c[2]); }
  static F32x4 highest(const Color& c) { return max(max(c[0], c[1]), c[2]); }

  static Color sums(F32x4 x, F32x4 y, F32x4 z) {
    if (own_sums) return {z + x + y, x + y + z, y + z + x};
    return {x + y + z, x + y + z, x + y + z};
  }

  // 0.3·R + 0.59·G + 0.11·B
  static Color luminosities(const Color& c) {
    constexpr float first = Use::device_n ? 0.3f : 0.11f, third = Use::device_n ? 0.11f : 0.3f;
    return sums(c[0] * first, c[1] * 0.59f, c[2] * third);
  }

  // Shifts c to the donor's luminosity, then draws it towards that grey until it fits 0 to 1.
  static Color with_luminosity(const Color& c, const Color& donor) {
    const Color from = luminosities(c), to = luminosities(donor);
    const auto shift = [&](int i) { return c[i] - from[i] + to[i]; };
    const Color shifted = {shift(0), shift(1), shift(2)};

    // At an end that it doesn't pass, the quotient is 1 or 0/0, and min ignores both.
    const F32x4 grey = to[0], one = splat(1);
    const F32x4 fits_below = grey / (grey - min(lowest(shifted), F32x4{}));
    const F32x4 fits_above = (1 - grey) / (max(highest(shifted), one) - grey);
    const F32x4 factor = min(fits_below, min(fits_above, one));
    const I32x4 fits = (lowest(shifted) >= 0) & (highest(shifted) <= 1);
    const auto fit = [&](int i) {
      const F32x4 drawn_in = (shifted[i] - to[i]) * factor + to[i];
      return rgb16_layer ? (fits ? shifted[i] : drawn_in) : drawn_in;
    };
    return {fit(0), fit(1), fit(2), donor[3]};
  }

  // The channel between the lowest and the highest.
  static Color middles(const Color& c) {
    if (Use::layer && !Use::device_n) {
      const F32x4 median = max(min(c[0], c[1]), min(max(c[0], c[1]), c[2]));
      return {median, median, median};
    }
    const Color all = sums(c[0], c[1], c[2]);
    const F32x4 ends = highest(c) + lowest(c);
    return {all[0] - ends, all[1] - ends, all[2] - ends};
  }

  // Stretches c to run from 0 to the donor's highest less its lowest. Grey becomes black.
  static Color with_saturation(const Color& c, const Color& donor) {
    const F32x4 low = lowest(c), high = highest(c), wanted = highest(donor) - lowest(donor);
    if (Use::max == 255) {  // Eight bits can't show the difference to the steps below.
      const F32x4 gain = high != low ? wanted / (high - low) : 0;
      return {(c[0] - low) * gain, (c[1] - low) * gain, (c[2] - low) * gain};
    }
    const Color middle = middles(c);
    const auto stretch = [&](int i) {
      const F32x4 between = own_sums ? (middle[i] - low) * (wanted / (high - low))
                                     : (middle[i] - low) * wanted / (high - low);
      return c[i] != low ? (c[i] == high ? wanted : between) : 0;
    };
    return {stretch(0), stretch(1), stretch(2)};
  }
};

}  // namespace float_blend
