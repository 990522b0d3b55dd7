// SSE2 registers as values. The compiler gives them the operators of their lanes (+, *, >>, <, ?:),
// also against a plain number; here is what it doesn't give.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>
#include <type_traits>
#include <utility>

using U8x16 = uint8_t __attribute__((vector_size(16)));
using U16x8 = uint16_t __attribute__((vector_size(16)));
using I16x8 = int16_t __attribute__((vector_size(16)));
using U32x4 = uint32_t __attribute__((vector_size(16)));
using I32x4 = int32_t __attribute__((vector_size(16)));
using U64x2 = uint64_t __attribute__((vector_size(16)));
using F32x4 = float __attribute__((vector_size(16)));

template <class Lanes>
__m128i bits(Lanes lanes) {
  return __m128i(lanes);
}

// At any alignment.
template <class Value>
Value load(const void* from) {
  Value value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <class Value>
void store(void* to, Value value) {
  std::memcpy(to, &value, sizeof value);
}

constexpr int register_size = 16;

// These two touch 1 to 16 bytes and no others, in pieces that may overlap. Further lanes load as 0.
template <class Lanes>
Lanes load_bytes(const uint8_t* from, int size) {
  if (size == register_size) return load<Lanes>(from);
  if (size == 8) return Lanes(_mm_loadu_si64(from));
  if (size > 8) {
    const __m128i last = _mm_srli_epi64(_mm_loadu_si64(from + size - 8), 8 * (16 - size));
    return Lanes(_mm_unpacklo_epi64(_mm_loadu_si64(from), last));
  }
  if (size >= 4) {
    const uint64_t last = load<uint32_t>(from + size - 4);
    return Lanes(_mm_cvtsi64_si128(load<uint32_t>(from) | last << 8 * (size - 4)));
  }
  const auto byte = [&](int i) { return from[i] << 8 * i; };
  return Lanes(_mm_cvtsi32_si128(byte(0) | byte(size / 2) | byte(size - 1)));
}

template <class Lanes>
void store_bytes(uint8_t* to, int size, Lanes lanes) {
  const __m128i v = bits(lanes);
  if (size == register_size) return store(to, lanes);
  if (size >= 8) {
    if (size > 8)
      _mm_storeu_si64(to + size - 8, _mm_slli_epi64(_mm_unpackhi_epi64(v, v), 8 * (16 - size)));
    return _mm_storeu_si64(to, v);  // Second, over the zeros that were shifted in.
  }
  const uint64_t word = _mm_cvtsi128_si64(v);
  if (size >= 4) {
    store(to + size - 4, uint32_t(word >> 8 * (size - 4)));
    return store(to, uint32_t(word));
  }
  const auto byte = [&](int i) { to[i] = uint8_t(word >> 8 * i); };
  byte(0), byte(size / 2), byte(size - 1);
}

// Between lanes of four or eight bytes and places of their own: lane i lies at place(i).
template <class Lanes, class Place>
Lanes gather(Place place) {
  using Lane = std::remove_reference_t<decltype(std::declval<Lanes&>()[0])>;
  const auto lane = [&](int i) { return load<Lane>(place(i)); };
  if constexpr (sizeof(Lane) == 4)
    return Lanes{lane(0), lane(1), lane(2), lane(3)};
  else
    return Lanes{lane(0), lane(1)};
}

template <class Lanes, class Place>
void scatter(Place place, Lanes lanes) {
  constexpr int count = sizeof lanes / sizeof lanes[0];
#pragma GCC unroll 4
  for (int i = 0; i < count; ++i) store(place(i), lanes[i]);
}

// One bit for each byte of a comparison's result, the first byte lowest.
template <class Lanes>
unsigned byte_mask(Lanes condition) {
  return _mm_movemask_epi8(bits(condition));
}

inline U16x8 widen_low(U8x16 v) { return U16x8(_mm_unpacklo_epi8(bits(v), __m128i{})); }
inline U16x8 widen_high(U8x16 v) { return U16x8(_mm_unpackhi_epi8(bits(v), __m128i{})); }
inline I32x4 widen_low(U16x8 v) { return I32x4(_mm_unpacklo_epi16(bits(v), __m128i{})); }
inline I32x4 widen_high(U16x8 v) { return I32x4(_mm_unpackhi_epi16(bits(v), __m128i{})); }

// x[0], y[0], x[1], y[1], ... of the low or the high halves.
inline U8x16 interleave_low(U8x16 x, U8x16 y) { return U8x16(_mm_unpacklo_epi8(bits(x), bits(y))); }
inline U8x16 interleave_high(U8x16 x, U8x16 y) {
  return U8x16(_mm_unpackhi_epi8(bits(x), bits(y)));
}
inline U16x8 interleave_low(U16x8 x, U16x8 y) {
  return U16x8(_mm_unpacklo_epi16(bits(x), bits(y)));
}
inline U16x8 interleave_high(U16x8 x, U16x8 y) {
  return U16x8(_mm_unpackhi_epi16(bits(x), bits(y)));
}

// Takes the lanes as signed and saturates them at 0 and 255.
inline U8x16 narrow(U16x8 low, U16x8 high) {
  return U8x16(_mm_packus_epi16(bits(low), bits(high)));
}

// Saturates at 0 and 65535. SSE2 packs signed only, so the range is moved there and back.
inline U16x8 narrow(I32x4 low, I32x4 high) {
  return U16x8(_mm_packs_epi32(bits(low - 32768), bits(high - 32768))) ^ 0x8000;
}

// Saturates at 0 and 255.
inline U8x16 narrow_to_bytes(I32x4 a, I32x4 b, I32x4 c, I32x4 d) {
  return narrow(U16x8(_mm_packs_epi32(bits(a), bits(b))), U16x8(_mm_packs_epi32(bits(c), bits(d))));
}

// Each odd lane, also in the even one before it.
inline U16x8 spread_odd(U16x8 v) {
  return U16x8(_mm_shufflehi_epi16(_mm_shufflelo_epi16(bits(v), 0xF5), 0xF5));
}

// Each of two four-channel pixels' last channel, in all four of its lanes.
inline U16x8 spread_alpha(U16x8 pixels) {
  return U16x8(_mm_shufflehi_epi16(_mm_shufflelo_epi16(bits(pixels), 0xFF), 0xFF));
}

inline U8x16 add_saturated(U8x16 x, U8x16 y) { return U8x16(_mm_adds_epu8(bits(x), bits(y))); }
inline U8x16 sub_saturated(U8x16 x, U8x16 y) { return U8x16(_mm_subs_epu8(bits(x), bits(y))); }
inline U16x8 add_saturated(U16x8 x, U16x8 y) { return U16x8(_mm_adds_epu16(bits(x), bits(y))); }
inline U16x8 sub_saturated(U16x8 x, U16x8 y) { return U16x8(_mm_subs_epu16(bits(x), bits(y))); }
inline U16x8 multiply_high(U16x8 x, U16x8 y) { return U16x8(_mm_mulhi_epu16(bits(x), bits(y))); }

// x[0]·y[0] + x[1]·y[1], x[2]·y[2] + x[3]·y[3], ...
inline I32x4 multiply_add(I16x8 x, I16x8 y) { return I32x4(_mm_madd_epi16(bits(x), bits(y))); }

inline U8x16 min(U8x16 x, U8x16 y) { return U8x16(_mm_min_epu8(bits(x), bits(y))); }
inline U8x16 max(U8x16 x, U8x16 y) { return U8x16(_mm_max_epu8(bits(x), bits(y))); }
inline I16x8 min(I16x8 x, I16x8 y) { return I16x8(_mm_min_epi16(bits(x), bits(y))); }
inline I16x8 max(I16x8 x, I16x8 y) { return I16x8(_mm_max_epi16(bits(x), bits(y))); }
inline U16x8 min(U16x8 x, U16x8 y) { return x - sub_saturated(x, y); }
inline U16x8 max(U16x8 x, U16x8 y) { return y + sub_saturated(x, y); }

// Where either is not a number, these give y.
inline F32x4 min(F32x4 x, F32x4 y) { return _mm_min_ps(x, y); }
inline F32x4 max(F32x4 x, F32x4 y) { return _mm_max_ps(x, y); }

// Within 0 and `most`; what is not a number becomes 0.
inline F32x4 limited_to(F32x4 v, F32x4 most) { return min(max(v, F32x4{}), most); }

inline F32x4 splat(float value) { return _mm_set1_ps(value); }
inline F32x4 absolute(F32x4 v) { return F32x4(I32x4(v) & 0x7FFFFFFF); }
inline F32x4 square_root(F32x4 v) { return _mm_sqrt_ps(v); }
inline F32x4 to_float(I32x4 v) { return _mm_cvtepi32_ps(bits(v)); }

// To nearest, ties to even. The value must fit.
inline I32x4 round_to_int(F32x4 v) { return I32x4(_mm_cvtps_epi32(v)); }

// v / 255 rounded to nearest; 256 where v is beyond 65152.
inline U16x8 div255(U16x8 v) {
  return multiply_high(add_saturated(v, U16x8{} + 128), U16x8{} + 257);
}

// x·y / 255 rounded to nearest, for lanes that hold bytes.
inline U16x8 mul8(U16x8 x, U16x8 y) { return multiply_high(x * y + 128, U16x8{} + 257); }

// (high·65536 + low) / 65535 rounded to nearest, up to 65535².
inline U16x8 div65535(U16x8 high, U16x8 low) {
  high += low >> 15;
  const I16x8 carry = I16x8(low) > I16x8(high ^ 0x7FFF);  // (low ^ 0x8000) + high > 65535
  return high - U16x8(carry);
}

// x·y / 65535 rounded to nearest.
inline U16x8 mul16(U16x8 x, U16x8 y) { return div65535(multiply_high(x, y), x * y); }
