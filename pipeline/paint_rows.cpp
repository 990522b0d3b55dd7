// Scaling, tinting and widening of paint, eight channels at a time.
#include "pipeline/paint_rows.h"

#include <array>
#include <cstring>
#include <type_traits>

#include "pipeline/blend/integer/arithmetic.h"
#include "platform/channel.h"
#include "platform/color_conversion.h"
#include "platform/lanes.h"

namespace {

// p·q + r·s in 32 bits, saturated.
integer_blend::Products16 wide_sum(U16x8 p, U16x8 q, U16x8 r, U16x8 s) {
  return integer_blend::times(p, q) + integer_blend::times(r, s);
}

// Sixteen channels: four RGB pixels.
using Quad = std::array<U16x8, 2>;

// The three kinds of channel: how they get into lanes and back, and how they multiply.
struct Bytes {
  using Channel = uint8_t;

  static U16x8 load_lanes(const uint8_t* from) {
    // Exactly eight bytes are read, the low half of a register, so each byte gets a 16-bit lane
    // with room for a product: 255·255 = 65025 still fits.
    return widen_low(U8x16(_mm_cvtsi64_si128(load<int64_t>(from))));
  }
  static void store_lanes(uint8_t* to, U16x8 v) {
    store(to, _mm_cvtsi128_si64(bits(narrow(v, v))));
  }
  static Quad load_quad(const uint8_t* from) {
    const U8x16 v = load<U8x16>(from);
    return {widen_low(v), widen_high(v)};
  }
  static void store_quad(uint8_t* to, Quad quad) { store(to, narrow(quad[0], quad[1])); }

  // Of four coverage bytes, in the first four lanes.
  static U16x8 factors(const uint8_t* coverage) {
    return widen_low(U8x16(_mm_cvtsi32_si128(load<int32_t>(coverage))));
  }
  static U16x8 times(U16x8 x, U16x8 y) { return mul8(x, y); }
  static U16x8 sum_of_products(U16x8 p, U16x8 q, U16x8 r, U16x8 s) {
    // Both products fit in 16 bits, but their sum may reach 130050, so it's held at 65535 instead
    // of wrapping round to a dark value.
    return div255(add_saturated(p * q, r * s));
  }
};

struct Words {
  using Channel = uint16_t;

  static U16x8 load_lanes(const uint8_t* from) { return load<U16x8>(from); }
  static void store_lanes(uint8_t* to, U16x8 v) { store(to, v); }
  static Quad load_quad(const uint8_t* from) { return {load_lanes(from), load_lanes(from + 16)}; }
  static void store_quad(uint8_t* to, Quad quad) {
    store(to, quad[0]);
    store(to + 16, quad[1]);
  }

  // 257 takes a byte to the full 16-bit range: 255·257 = 65535, so full coverage is a factor of
  // exactly 1.
  static U16x8 factors(const uint8_t* coverage) { return Bytes::factors(coverage) * 257; }
  static U16x8 times(U16x8 x, U16x8 y) { return mul16(x, y); }
  static U16x8 sum_of_products(U16x8 p, U16x8 q, U16x8 r, U16x8 s) {
    return rounded(wide_sum(p, q, r, s));
  }
};

// Values from 0 to 8192 have the same bits signed or unsigned, so loading and storing are
// inherited from Words. Only the factors and products differ, because 1 is 8192 here and not all
// ones.
struct Linear : Words {
  using Channel = int16_t;

  static U16x8 factors(const uint8_t* coverage) {
    const int16_t* table = g_ConvertColorValue.alpha_to_linear;
    return U16x8(
        I16x8{table[coverage[0]], table[coverage[1]], table[coverage[2]], table[coverage[3]]});
  }
  // (x·y + 4096) >> 13
  static U16x8 times(U16x8 x, U16x8 y) {
    // The 32-bit product is shifted in two halves. The high half counts 65536 / 8192 = 8 times.
    // The low half is rounded after a shift by 12, since adding 4096 to it first could overflow
    // the lane. For 8192·8192 the high half is 1024 and the low one 0, which gives 8192.
    return (multiply_high(x, y) << 3) + ((((x * y) >> 12) + 1) >> 1);
  }
  // (p·q + r·s + 8192) >> 13, which may overshoot: the blend saturates.
  static U16x8 sum_of_products(U16x8 p, U16x8 q, U16x8 r, U16x8 s) {
    const auto [high, low] = wide_sum(p, q, r, s);
    // Adding 8192 before a shift by 13 is the same as adding 1 after it. The low half supplies the
    // three bits that the high one's shift leaves empty. With p = q = 8192 and r = 0 the result is
    // 8193.
    return (high << 3 | low >> 13) + 1;
  }
};

template <class Kind>
constexpr int channel_bytes = sizeof(typename Kind::Channel);
template <class Kind>
constexpr uint16_t full = channel_max<typename Kind::Channel>;

constexpr U16x8 rgb_alpha_lanes = {0, 0, 0, 0xFFFF, 0, 0, 0, 0xFFFF};

// Among the eight channels of a DeviceN pixel from `first` on.
U16x8 device_n_alpha_lanes(int first, int colorants) {
  // The alpha follows the colorants, so its channel number is `colorants`. With 10 of them, the
  // group from 0 has no alpha lane, and in the group from 8 it is lane 2.
  return U16x8(I16x8{0, 1, 2, 3, 4, 5, 6, 7} == int16_t(colorants - first));
}

U16x8 rising_lanes(Fade fade, U16x8 alpha_lanes) {
  return fade == Fade::AllUp ? ~U16x8{} : fade == Fade::AlphaUp ? alpha_lanes : U16x8{};
}

// v·m, but in the rising lanes full − (full − v)·m.
template <class Kind>
U16x8 scale_lanes(U16x8 v, U16x8 m, U16x8 rising) {
  // Gives full − x in the rising lanes and x in the others. For bytes and words full is all ones,
  // so flipping the bits subtracts. 8192 isn't, so there the negation is written out: ~x + 8193 =
  // 8192 − x, which turns 2048 into 6144.
  const auto mirror = [&](U16x8 x) {
    if constexpr (std::is_same_v<Kind, Linear>) return (x ^ rising) + (rising & (full<Kind> + 1));
    return x ^ (rising & full<Kind>);
  };
  return mirror(Kind::times(mirror(v), m));
}

// Stores step(paint, i) for the RGB pixels i to i + 3.
template <class Kind, class Step>
void for_each_quad(uint8_t* out, PaintInput paint, int count, Step step) {
  // Whole quads are written even when count is no multiple of 4: 5 pixels store 8, and the row's
  // slack takes the rest. Each quad is read in full before it is stored, which lets RGB results
  // replace an argument.
  constexpr size_t size = 4 * channel_bytes<Kind>;
  if (paint.solid) {
    const __m128i first = bits(Kind::load_lanes(paint.pixels));
    // The load reads two pixels' worth, but only the low four lanes are the colour. They are
    // doubled to fill the register.
    const U16x8 twice = U16x8(_mm_unpacklo_epi64(first, first));
    for (int i = 0; i < count; i += 4) Kind::store_quad(out + i * size, step({twice, twice}, i));
  } else {
    for (int i = 0; i < count; i += 4) {
      Kind::store_quad(out + i * size, step(Kind::load_quad(paint.pixels + i * size), i));
    }
  }
}

// Stores step(paint, i, first) for the channels first to first + 7 of DeviceN pixel i. What spills
// into the next pixel is put right in that one's turn.
template <class Kind, class Step>
void for_each_group(int colorants, uint8_t* out, PaintInput paint, int count, Step step) {
  const int size = (colorants + 1) * channel_bytes<Kind>;
  // Pixels must go in ascending order, so that each overwrites what the one before spilled. The
  // spill also destroys the next pixel's input if `out` is the paint, so DeviceN rows can't be
  // done in place.
  for (int i = 0; i < count; ++i, out += size, paint.pixels += paint.solid ? 0 : size) {
    // `<=` because the alpha is one more channel: with 8 colorants, a second group is needed for
    // it alone.
    for (int first = 0; first <= colorants; first += 8) {
      const int at = first * channel_bytes<Kind>;
      Kind::store_lanes(out + at, step(Kind::load_lanes(paint.pixels + at), i, first));
    }
  }
}

// Channel number `index` of a row, in all lanes.
template <class Kind>
U16x8 spread_channel(const uint8_t* row, size_t index) {
  return U16x8{} + uint16_t(load<typename Kind::Channel>(row + index * channel_bytes<Kind>));
}

// This and AlphaFactors give the factors of four RGB pixels, or of one DeviceN pixel.
template <class Kind>
struct CoverageFactors {
  Quad quad(int i) const {
    // Each factor is doubled twice, to cover its pixel's four channels: from c0 c1 c2 c3 come c0
    // c0 c1 c1 and so on, then four of c0 and four of c1 in the first register.
    const __m128i four = bits(Kind::factors(coverage + i)), pairs = _mm_unpacklo_epi16(four, four);
    return {U16x8(_mm_unpacklo_epi32(pairs, pairs)), U16x8(_mm_unpackhi_epi32(pairs, pairs))};
  }
  // DeviceN comes only as Bytes or Words, where the division is exact: 1 or 257.
  U16x8 one(int i) const { return U16x8{} + uint16_t(coverage[i] * (full<Kind> / 255)); }

  const uint8_t* coverage;
};

template <class Kind>
struct AlphaFactors {
  Quad quad(size_t i) const {
    const Quad four = Kind::load_quad(samples + i * 4 * channel_bytes<Kind>);
    return {spread_alpha(four[0]), spread_alpha(four[1])};
  }
  // A DeviceN sample has five channels whatever the number of colorants, and the alpha is the
  // fifth.
  U16x8 one(size_t i) const { return spread_channel<Kind>(samples, 5 * i + 4); }

  const uint8_t* samples;
};

// Calls rgb(Kind) or device_n(Kind).
template <class Rgb, class DeviceN>
void for_kind(PixelKind kind, Rgb rgb, DeviceN device_n) {
  switch (kind) {
    case PixelKind::RGB8: return rgb(Bytes{});
    case PixelKind::RGB8g: return rgb(Linear{});
    case PixelKind::RGB16: return rgb(Words{});
    case PixelKind::DeviceN8: return device_n(Bytes{});
    case PixelKind::DeviceN16: return device_n(Words{});
  }
}

template <template <class> class Factors>
void scale(PixelLayout layout, uint8_t* out, PaintInput paint, const uint8_t* factor_row, Fade fade,
           int count) {
  const auto rgb = [=](auto kind) {
    using Kind = decltype(kind);
    const U16x8 rising = rising_lanes(fade, rgb_alpha_lanes);
    // AlphaDown is used for RGB8 alone. There full is 255, so or-ing it into a colour lane's
    // factor makes that 255 whatever the coverage, and the colour stays.
    const U16x8 kept = fade == Fade::AlphaDown ? ~rgb_alpha_lanes & full<Kind> : U16x8{};
    for_each_quad<Kind>(out, paint, count, [=](Quad v, int i) {
      const Quad m = Factors<Kind>{factor_row}.quad(i);
      return Quad{scale_lanes<Kind>(v[0], m[0] | kept, rising),
                  scale_lanes<Kind>(v[1], m[1] | kept, rising)};
    });
  };
  const auto device_n = [=](auto kind) {
    using Kind = decltype(kind);
    for_each_group<Kind>(layout.colorants, out, paint, count, [=](U16x8 v, int i, int first) {
      const U16x8 rising = rising_lanes(fade, device_n_alpha_lanes(first, layout.colorants));
      return scale_lanes<Kind>(v, Factors<Kind>{factor_row}.one(i), rising);
    });
  };
  for_kind(layout.kind, rgb, device_n);
}

template <class Channel>
void widen(int colorants, Channel* out, const Channel* sample, uint8_t selector, bool straight,
           int count) {
  constexpr int lanes = sizeof(U16x8) / sizeof(Channel);
  // A byte has to fill both halves of a 16-bit lane: 128·257 is 0x8080. For 16-bit channels this
  // is 1.
  constexpr int fill_lane = 65535 / channel_max<Channel>;
  for (int i = 0; i < count; ++i, sample += 5, out += colorants + 1) {
    // Bare paper is full in every colorant, and premultiplied paint has that times alpha, which is
    // the alpha itself.
    const Channel alpha = sample[4], bare_paper = straight ? channel_max<Channel> : alpha;
    const U16x8 bare = U16x8{} + uint16_t(bare_paper * fill_lane);
    // The fill comes first, since it runs over the alpha's place and into the next pixel. The inks
    // and the alpha then go on top. `out` must not overlap the samples, or the fill would destroy
    // those still to be read.
    for (int first = 0; first < colorants; first += lanes) store(out + first, bare);
    if (selector >= process_selector) std::memcpy(out, sample, 4 * sizeof(Channel));
    // A single ink's amount is in the sample's fourth channel. A selector that matches neither
    // condition leaves bare paper.
    if (selector < colorants) out[selector] = sample[3];
    out[colorants] = alpha;
  }
}

}  // namespace

void scale_by_coverage(PixelLayout layout, uint8_t* out, PaintInput paint, const uint8_t* coverage,
                       Fade fade, int count) {
  scale<CoverageFactors>(layout, out, paint, coverage, fade, count);
}

void scale_by_alpha(PixelLayout layout, uint8_t* out, PaintInput paint, const uint8_t* samples,
                    Fade fade, int count) {
  scale<AlphaFactors>(layout, out, paint, samples, fade, count);
}

void add_tint(PixelLayout layout, uint8_t* out, PaintInput paint, const uint8_t* tint, int count) {
  const auto rgb = [=](auto kind) {
    using Kind = decltype(kind);
    const auto tinted = [](U16x8 p, U16x8 t) {
      // In bytes, paint 100 with alpha 255 and tint 50 with alpha 128 give (100·128 + 50·255) /
      // 255, about 100.
      const U16x8 sum = Kind::sum_of_products(p, spread_alpha(t), t, spread_alpha(p));
      return (p & rgb_alpha_lanes) | (sum & ~rgb_alpha_lanes);
    };
    for_each_quad<Kind>(out, paint, count, [=](Quad p, size_t i) {
      const Quad t = Kind::load_quad(tint + i * 4 * channel_bytes<Kind>);
      return Quad{tinted(p[0], t[0]), tinted(p[1], t[1])};
    });
  };
  // Here each product is rounded by itself.
  const auto device_n = [=](auto kind) {
    using Kind = decltype(kind);
    const int colorants = layout.colorants;
    for_each_group<Kind>(colorants, out, paint, count, [=](U16x8 p, size_t i, int first) {
      const size_t pixel = i * (colorants + 1);
      const U16x8 t = Kind::load_lanes(tint + (pixel + first) * channel_bytes<Kind>);
      const U16x8 t_alpha = spread_channel<Kind>(tint, pixel + colorants);
      // The alpha is fetched from the row because it may lie in another group than `p`. `paint`
      // here is this lambda's own copy, still at the row's start, while for_each_group advances
      // another.
      const U16x8 p_alpha =
          spread_channel<Kind>(paint.pixels, (paint.solid ? 0 : pixel) + colorants);
      const U16x8 sum = add_saturated(Kind::times(p, t_alpha), Kind::times(t, p_alpha));
      const U16x8 alpha_lanes = device_n_alpha_lanes(first, colorants);
      return (p & alpha_lanes) | (sum & ~alpha_lanes);
    });
  };
  for_kind(layout.kind, rgb, device_n);
}

void widen_samples(PixelLayout layout, uint8_t* out, const uint8_t* samples, uint8_t selector,
                   bool straight, int count) {
  if (layout.channel_size() == 1) {
    widen(layout.colorants, out, samples, selector, straight, count);
  } else {
    widen(layout.colorants, reinterpret_cast<uint16_t*>(out),
          reinterpret_cast<const uint16_t*>(samples), selector, straight, count);
  }
}

void unpremultiply_paint(uint8_t* paint, int count) {
  for (int i = 0; i < count; ++i, paint += sizeof(Pixel_ARGB8)) {
    const uint8_t alpha = paint[3];
    // Alpha 0 has nothing to divide by, and at 255 both forms are equal.
    if (alpha == 0 || alpha == 255) continue;
    // For example, 40 at alpha 120 becomes 40·255 / 120 = 85. The alpha byte stays, for the
    // scaling by coverage that follows.
    for (int c = 0; c < 3; ++c) paint[c] = unpremultiplied(paint[c], alpha);
  }
}
