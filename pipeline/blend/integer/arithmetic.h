// Exact arithmetic on a register of channels: V is Bytes or U16x8.
#pragma once

#include "platform/lanes.h"

namespace integer_blend {

// Sixteen 8-bit channels. Sums need them as they are and products in 16-bit lanes, and for alphas
// and complements the second form is quicker to make than to derive from the first. So a value
// carries both, and the compiler drops whichever goes unused.
struct Bytes {
  U8x16 all;
  U16x8 even = U16x8(all) & 255, odd = U16x8(all) >> 8;

  explicit operator U8x16() const { return all; }
};

inline Bytes interleaved(U16x8 even, U16x8 odd) { return {U8x16(even | odd << 8), even, odd}; }

inline Bytes operator~(Bytes x) { return {~x.all, x.even ^ 255, x.odd ^ 255}; }
inline Bytes operator&(Bytes x, Bytes y) { return {x.all & y.all}; }
inline Bytes operator|(Bytes x, Bytes y) { return {x.all | y.all}; }
inline Bytes operator^(Bytes x, Bytes y) { return {x.all ^ y.all}; }
inline Bytes operator+(Bytes x, Bytes y) { return {x.all + y.all}; }
inline Bytes operator-(Bytes x, Bytes y) { return {x.all - y.all}; }

using ::add_saturated, ::sub_saturated, ::min, ::max;
inline Bytes add_saturated(Bytes x, Bytes y) { return {add_saturated(x.all, y.all)}; }
inline Bytes sub_saturated(Bytes x, Bytes y) { return {sub_saturated(x.all, y.all)}; }
inline Bytes min(Bytes x, Bytes y) { return {min(x.all, y.all)}; }
inline Bytes max(Bytes x, Bytes y) { return {max(x.all, y.all)}; }

inline Bytes is_zero(Bytes x) { return {U8x16(x.all == 0)}; }
inline U16x8 is_zero(U16x8 x) { return U16x8(x == 0); }

template <class V>
V at_most(V x, V y) {
  return is_zero(sub_saturated(x, y));
}

template <class V>
V select(V mask, V where_set, V elsewhere) {
  return (where_set & mask) | (elsewhere & ~mask);
}

template <class V>
V distance(V x, V y) {
  return sub_saturated(x, y) | sub_saturated(y, x);
}

// x + y − z, saturated only at the end.
template <class V>
V sum_less(V x, V y, V z) {
  return add_saturated(sub_saturated(x, sub_saturated(z, y)), sub_saturated(y, z));
}

// x − y where `less`, which needs y ≤ x, else x + y saturated.
template <class V>
V less_or_more(V less, V x, V y) {
  return add_saturated(x - (y & less), y & ~less);
}

// Products not yet divided by the channel maximum. Their sums and differences saturate.
struct Products8 {
  U16x8 even, odd;
};

struct Products16 {
  U16x8 high_bits, low_bits;
};

inline Products8 times(Bytes x, Bytes y) { return {x.even * y.even, x.odd * y.odd}; }

inline Products16 times(U16x8 x, U16x8 y) { return {multiply_high(x, y), x * y}; }

inline Products8 operator+(Products8 x, Products8 y) {
  return {add_saturated(x.even, y.even), add_saturated(x.odd, y.odd)};
}

inline Products8 operator-(Products8 x, Products8 y) {
  return {sub_saturated(x.even, y.even), sub_saturated(x.odd, y.odd)};
}

inline Products16 operator+(Products16 x, Products16 y) {
  const U16x8 carry = ~at_most(x.low_bits, ~y.low_bits) >> 15;
  return {add_saturated(add_saturated(x.high_bits, y.high_bits), carry), x.low_bits + y.low_bits};
}

// From signed lanes.
inline Bytes saturated(U16x8 even, U16x8 odd) {
  const __m128i halves = bits(narrow(even, odd));
  return {U8x16(_mm_unpacklo_epi8(halves, _mm_shuffle_epi32(halves, 0xEE)))};
}

// Divided by the maximum, rounded to nearest and saturated.
inline Bytes rounded(Products8 x) { return saturated(div255(x.even), div255(x.odd)); }

inline U16x8 rounded(Products16 x) {
  return div65535(x.high_bits, x.low_bits) | at_most(U16x8{} + 0xFFFE, x.high_bits);
}

inline Bytes product(Bytes x, Bytes y) {
  return interleaved(mul8(x.even, y.even), mul8(x.odd, y.odd));
}

inline U16x8 product(U16x8 x, U16x8 y) { return mul16(x, y); }

// For a formula that needs negative numbers: it gets the bytes in signed lanes, half at a time.
template <class Formula, class... Operands>
Bytes with_signs(Formula formula, Operands... x) {
  return saturated(U16x8(formula(I16x8(x.even)...)), U16x8(formula(I16x8(x.odd)...)));
}

// (p·q + r·s) / 255, rounded. No quotient comes near enough to a half for single precision to err.
inline I16x8 signed_products(I16x8 p, I16x8 q, I16x8 r, I16x8 s) {
  const auto quotients = [&](U16x8 (*half)(U16x8, U16x8)) {
    const I32x4 sums =
        multiply_add(I16x8(half(U16x8(p), U16x8(r))), I16x8(half(U16x8(q), U16x8(s))));
    return bits(round_to_int(to_float(sums) * (1.0f / 255)));
  };
  return I16x8(_mm_packs_epi32(quotients(interleave_low), quotients(interleave_high)));
}

}  // namespace integer_blend
