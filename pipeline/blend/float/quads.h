// Four pixels at a time, from memory into one register for each channel, and back.
#pragma once

#include <array>
#include <cstddef>

#include "platform/lanes.h"

namespace float_blend {

// Four neighbours in a run. At its end the last pixel stands in for those that are missing: it is
// then blended and stored several times over, to the same effect.
struct Quad {
  ptrdiff_t first;    // In channels from the start of the run.
  ptrdiff_t step[4];  // From there to each pixel.
  bool contiguous;    // Four pixels of four channels.

  ptrdiff_t offset(int i) const { return first + step[i]; }
};

using FourChannels = std::array<I32x4, 4>;

// Makes two channels 16 bits wide, in a form that a signed minimum compares rightly.
template <class Channel>
I16x8 pack(I32x4 x, I32x4 y) {
  constexpr int bias = sizeof(Channel) == 1 ? 0 : 32768;
  return I16x8(_mm_packs_epi32(bits(x - bias), bits(y - bias)));
}

// The first four channels, packed: 0 with 2, and 1 with 3.
struct PackedChannels {
  I16x8 even, odd;
};

// Stores keep within the channel's range. With `complement`, memory holds the maximum less a value.
template <class Channel, bool complement>
struct QuadAccess {
  static constexpr bool bytes = sizeof(Channel) == 1;
  static constexpr Channel flip = complement ? Channel(~0) : 0;

  // A single channel goes through an ordinary register: those units have time to spare.
  static I32x4 load_one(const Channel* row, const Quad& quad) {
    uint64_t values = 0;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) values |= uint64_t{row[quad.offset(i)]} << 16 * i;
    return widen_low(U16x8(U64x2{values ^ flip * 0x0001000100010001u}));
  }

  static void store_one(Channel* row, const Quad& quad, I16x8 packed) {
    const uint64_t values = U64x2(as_stored(packed))[0];
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) row[quad.offset(i)] = Channel(values >> 8 * sizeof(Channel) * i);
  }

  static FourChannels load_four(const Channel* row, const Quad& quad) {
    if constexpr (bytes) {
      const U32x4 pixels = load_pixels<U32x4>(row, quad, 0) ^ (flip * 0x01010101u);
      return {I32x4(pixels & 255), I32x4(pixels >> 8 & 255), I32x4(pixels >> 16 & 255),
              I32x4(pixels >> 24)};
    } else {
      const U32x4 left = U32x4(U16x8(load_pixels<U64x2>(row, quad, 0)) ^ flip);
      const U32x4 right = U32x4(U16x8(load_pixels<U64x2>(row, quad, 2)) ^ flip);
      const U32x4 low = U32x4(_mm_shuffle_ps(F32x4(left), F32x4(right), 0x88));
      const U32x4 high = U32x4(_mm_shuffle_ps(F32x4(left), F32x4(right), 0xDD));
      return {I32x4(low & 65535), I32x4(low >> 16), I32x4(high & 65535), I32x4(high >> 16)};
    }
  }

  static void store_four(Channel* row, const Quad& quad, PackedChannels packed) {
    if constexpr (bytes) {
      const __m128i planes = bits(narrow(U16x8(packed.even), U16x8(packed.odd)) ^ flip);
      const __m128i pairs = _mm_unpacklo_epi8(planes, _mm_srli_si128(planes, 8));
      store_pixels(row, quad, 0, U32x4(_mm_unpacklo_epi16(pairs, _mm_srli_si128(pairs, 8))));
    } else {
      const __m128i even = bits(as_stored(packed.even)), odd = bits(as_stored(packed.odd));
      const __m128i low = _mm_unpacklo_epi16(even, odd), high = _mm_unpackhi_epi16(even, odd);
      store_pixels(row, quad, 0, U64x2(_mm_unpacklo_epi32(low, high)));
      store_pixels(row, quad, 2, U64x2(_mm_unpackhi_epi32(low, high)));
    }
  }

 private:
  static auto as_stored(I16x8 packed) {
    if constexpr (bytes) {
      return narrow(U16x8(packed), U16x8(packed)) ^ flip;
    } else {
      return U16x8(packed) ^ Channel(0x8000 ^ flip);
    }
  }

  // A lane holds four channels of one pixel.
  template <class Lanes>
  static Lanes load_pixels(const Channel* row, const Quad& quad, int first) {
    if (__builtin_expect(quad.contiguous, true)) return load<Lanes>(row + quad.first + 4 * first);
    return gather<Lanes>([&](int i) { return row + quad.offset(first + i); });
  }

  template <class Lanes>
  static void store_pixels(Channel* row, const Quad& quad, int first, Lanes lanes) {
    if (__builtin_expect(quad.contiguous, true)) return store(row + quad.first + 4 * first, lanes);
    scatter([&](int i) { return row + quad.offset(first + i); }, lanes);
  }
};

}  // namespace float_blend
