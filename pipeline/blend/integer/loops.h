// The two loops that carry an operation along a run: one with several small pixels in a register,
// one with a register over the colorants of a large pixel.
#pragma once

#include <algorithm>
#include <type_traits>

#include "pipeline/blend/blend.h"
#include "pipeline/blend/integer/operations.h"

namespace integer_blend {

// Here V is the plain register, U8x16 or U16x8.
template <class V>
using Operand = std::conditional_t<std::is_same_v<V, U8x16>, Bytes, U16x8>;

template <class V, class X = Operand<V>>
using Operation = X (*)(X s, X d, X a, X b, Roles<X> roles);

template <class V>
using ChannelOf = std::conditional_t<std::is_same_v<V, U8x16>, uint8_t, uint16_t>;

// Of a pixel, in bytes.
template <class V>
constexpr size_t size_of(int colorants) {
  return (colorants + 1) * sizeof(ChannelOf<V>);
}

inline U16x8 in_all_lanes(uint16_t value) { return U16x8{} + value; }
inline Bytes in_all_lanes(uint8_t value) { return interleaved(U16x8{} + value, U16x8{} + value); }

// Lane i is set where bit i is.
template <class V>
V lanes_of(uint32_t set) {
  if constexpr (std::is_same_v<V, U8x16>) {
    const uint32_t low = (set & 255) * 0x01010101, high = (set >> 8 & 255) * 0x01010101;
    const V bit = {1, 2, 4, 8, 16, 32, 64, 128, 1, 2, 4, 8, 16, 32, 64, 128};
    return V((V(U32x4{low, low, high, high}) & bit) == bit);
  } else {
    const V bit = {1, 2, 4, 8, 16, 32, 64, 128};
    return V((uint16_t(set) & bit) == bit);
  }
}

// `in_lanes` turns a set of channels, one bit for each, into the mask of the lanes that hold them.
template <class V, class InLanes>
Roles<Operand<V>> roles_of(int colorants, uint32_t channel_mask, InLanes in_lanes) {
  const uint32_t alpha = 1u << colorants;
  const auto mask = [&](uint32_t set) { return Operand<V>{in_lanes(set)}; };
  return {mask(alpha), mask(alpha | ~0u << min_colorants), mask(channel_mask)};
}

// As many whole pixels as fit in a register: RGB, or with four colorants CMYK.
template <class V, int colorants>
struct Packed {
  static constexpr int channels = colorants + 1;
  static constexpr int pixel_size = size_of<V>(colorants);
  static constexpr int pixels = register_size / pixel_size;
  static constexpr int size = pixels * pixel_size;

  static V in_lanes(uint32_t set) {
    constexpr uint32_t one_pixel = (1 << channels) - 1, all = (1 << pixels * channels) - 1;
    return lanes_of<V>((set & one_pixel) * (all / one_pixel));
  }

  // Stored to working form, and back.
  static V flipped(V v) { return colorants == 3 ? v : v ^ in_lanes((1 << colorants) - 1); }

  static V repeated(const uint8_t* pixel) {
    V v = load_bytes<V>(pixel, pixel_size);
    if constexpr (pixel_size == 4) return V(_mm_shuffle_epi32(bits(v), 0));
    if constexpr (pixels > 1) v |= V(_mm_slli_si128(bits(v), pixel_size));
    if constexpr (pixels > 2) v |= V(_mm_slli_si128(bits(v), pixel_size));
    return v;
  }

  // Each pixel's alpha in all of its lanes.
  static Operand<V> alphas(V v) {
    if constexpr (pixel_size == 4) {
      const U16x8 alpha = spread_odd(U16x8(v) >> 8);
      return interleaved(alpha, alpha);
    } else if constexpr (pixel_size == 8) {
      return spread_alpha(v);
    } else if constexpr (pixel_size == 10) {
      return V{} + v[colorants];
    } else {
      const V alpha = v & in_lanes(1 << colorants);
      const V two = alpha | V(_mm_srli_si128(bits(alpha), 1));
      return {two | V(_mm_srli_si128(bits(two), 2)) | V(_mm_srli_si128(bits(alpha), 4))};
    }
  }

  // A byte for each pixel, from the low lanes into all of the pixel's.
  static Bytes each_pixel(U8x16 bytes) {
    if constexpr (pixel_size == 4) {
      const U16x8 twice = interleave_low(widen_low(bytes), widen_low(bytes));
      const U8x16 pairs = interleave_low(bytes, bytes);
      return {U8x16(interleave_low(U16x8(pairs), U16x8(pairs))), twice, twice};
    } else {
      const uint64_t word = U64x2(bytes)[0], a = word & 255, b = word >> 8 & 255,
                     c = word >> 16 & 255;
      constexpr uint64_t five = 0x0101010101;
      return {U8x16(U64x2{a * five | b * five << 40, b * five >> 24 | c * five << 16})};
    }
  }

  // Replaces each group of a run with changed(group, its offset, the bytes that may be read there).
  template <class Changed>
  static void update(void* run, int count, Changed changed) {
    const auto bytes = static_cast<uint8_t*>(run);
    const auto changed_at = [&](size_t at, int readable) {
      return changed(load_bytes<V>(bytes + at, readable), at, readable);
    };
    if (__builtin_constant_p(count) && count % pixels == 0) {  // A known length: unrolled whole.
#pragma GCC unroll 4
      for (int at = 0; at < count * pixel_size; at += size)
        store_bytes(bytes + at, size, changed_at(at, size));
      return;
    }
    if (count < pixels) {
      return store_bytes(bytes, count * pixel_size, changed_at(0, count * pixel_size));
    }
    // The last group may overlap the one before it, so it is made first and stored last.
    const size_t last_at = size_t(count - pixels) * pixel_size;
    const V last = changed_at(last_at, size);
#pragma GCC unroll 2  // The shortest loops are otherwise at the mercy of their address.
    for (size_t at = 0; at < last_at; at += size) {
      store_bytes(bytes + at, size, changed_at(at, register_size));
    }
    store_bytes(bytes + last_at, size, last);
  }
};

// What a loop's paint is: the first three forms of a Blend.
enum class Paint { Solid, Row, Stored };

template <class V, Operation<V> operation, int colorants, Paint form>
[[gnu::flatten]] void blend_packed(BlendContext& context, void* dst, const void* paint, int count) {
  using Group = Packed<V, colorants>;
  constexpr bool solid = form == Paint::Solid;
  const auto from = static_cast<const uint8_t*>(paint);
  const auto roles = roles_of<V>(colorants, context.channel_mask, Group::in_lanes);
  const V color = solid ? Group::repeated(from) : V{};
  Group::update(dst, count, [&](V stored, size_t at, int readable) {
    const V given = solid ? color : load_bytes<V>(from + at, readable);
    const Operand<V> s{form == Paint::Stored ? Group::flipped(given) : given},
        d{Group::flipped(stored)};
    return Group::flipped(V(operation(s, d, Group::alphas(given), Group::alphas(stored), roles)));
  });
}

// One pass along the run for each register's worth of a pixel. The alphas change in the last.
template <class V, Operation<V> operation, Paint form>
[[gnu::flatten]] void blend_sliced(BlendContext& context, void* dst, const void* paint, int count) {
  using Channel = ChannelOf<V>;
  constexpr bool solid = form == Paint::Solid;
  const int colorants = context.colorants;
  const int alpha_at = colorants * sizeof(Channel), pixel_size = size_of<V>(colorants);
  for (int at = 0, size; at < pixel_size; at += size) {
    const int rest = pixel_size - at;
    size = rest <= register_size ? rest : std::min(register_size, rest - 8);
    const auto in_lanes = [&](uint32_t set) { return lanes_of<V>(set >> at / sizeof(Channel)); };
    const auto roles = roles_of<V>(colorants, context.channel_mask, in_lanes);
    const V flip = in_lanes((1u << colorants) - 1);
    auto to = static_cast<uint8_t*>(dst);
    auto from = static_cast<const uint8_t*>(paint);
    Operand<V> s{}, a{};
    const auto fetch = [&] {
      s = Operand<V>{load_bytes<V>(from + at, size)};
      a = in_all_lanes(load<Channel>(from + alpha_at));
    };
    if (solid) fetch();
    for (int i = 0; i < count; ++i, to += pixel_size, from += solid ? 0 : pixel_size) {
      if (!solid) fetch();
      const Operand<V> d{load_bytes<V>(to + at, size) ^ flip};
      const Operand<V> b = in_all_lanes(load<Channel>(to + alpha_at));
      store_bytes(to + at, size, V(operation(s, d, a, b, roles)) ^ flip);
    }
  }
}

}  // namespace integer_blend
