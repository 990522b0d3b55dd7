// Weighted means of two and four texels, exact up to one rounding at the end, halves up. Weights
// come in pairs, as Taps holds them. Four channels go through lanes, a fifth after them.
#pragma once

#include <algorithm>
#include <array>

#include "platform/lanes.h"
#include "texture/axis.h"
#include "texture/texel_types.h"

namespace sampling {

template <class Channel, size_t n>
using LaneChannels = Word<std::min<size_t>(n, 4) * sizeof(Channel)>;

// The first four channels as they lie, in a register's low bytes.
template <class Channel, size_t n>
__m128i LoadChannels(const std::array<Channel, n>& texel) {
  const auto word = load<LaneChannels<Channel, n>>(&texel);
  return sizeof word == 8 ? _mm_cvtsi64_si128(word) : _mm_cvtsi32_si128(word);
}

template <class Channel, size_t n>
void StoreChannels(void* texel, I32x4 values) {
  U16x8 packed = std::is_same_v<Channel, uint16_t>
                     ? narrow(values, values)
                     : U16x8(_mm_packs_epi32(bits(values), bits(values)));
  if (sizeof(Channel) == 1) packed = U16x8(narrow(packed, packed));
  store(texel, load<LaneChannels<Channel, n>>(&packed));
}

// The multiply-add takes signed lanes, so 16-bit channels are mixed this much lower.
template <class Channel>
constexpr int lane_bias = std::is_same_v<Channel, uint16_t> ? 0x8000 : 0;

// p[0], q[0], p[1], q[1], ...
template <class Channel, size_t n>
I16x8 Interleave(const std::array<Channel, n>& p, const std::array<Channel, n>& q) {
  if (sizeof(Channel) == 1)
    return I16x8(widen_low(U8x16(_mm_unpacklo_epi8(LoadChannels(p), LoadChannels(q)))));
  return I16x8(U16x8(_mm_unpacklo_epi16(LoadChannels(p), LoadChannels(q))) ^ lane_bias<Channel>);
}

inline I16x8 SpreadPair(uint32_t weights) { return I16x8(U32x4{} + weights); }

// Not yet divided by the sum of the weights.
constexpr int64_t Weighted(int64_t p, int64_t q, uint32_t weights) {
  return p * full_weight + (q - p) * (weights >> 16);
}

template <class Channel, size_t n>
void LerpRampTexels(uint8_t* out, const std::array<Channel, n>& p, const std::array<Channel, n>& q,
                    uint32_t weights) {
  constexpr int half = full_weight / 2;
  const I32x4 sum = multiply_add(Interleave(p, q), SpreadPair(weights));
  StoreChannels<Channel, n>(out, ((sum + half) >> weight_bits) + lane_bias<Channel>);
  if constexpr (n == 5)
    store(out + 4 * sizeof(Channel),
          Channel((Weighted(p[4], q[4], weights) + half) >> weight_bits));
}

// Between the two directions a value has ten more bits than a channel, too many for a lane. So it
// is split, each part is weighted by itself, and the low part's sum is shifted down to the other.
inline I32x4 MixSplitPairs(I16x8 high, I16x8 low, I16x8 weights) {
  return (multiply_add(high, weights) + (multiply_add(low, weights) >> 10) + 512) >> 10;
}

template <class Texel>
inline I32x4 mix_lanes(const Texel& top_left, const Texel& top_right, const Texel& bottom_left,
                       const Texel& bottom_right, I16x8 across, I16x8 down) {
  using Channel = typename Texel::value_type;
  if constexpr (sizeof(Channel) == 1) {
    // The left column is walked upwards, so that both columns can use `down` as it is.
    const I16x8 start = Interleave(bottom_left, top_right);
    const I16x8 rise = (Interleave(top_left, bottom_right) - start) * 64;
    const I16x8 high = start + I16x8(_mm_mulhi_epi16(bits(rise), bits(down)));
    const I16x8 low = I16x8(U16x8(rise) * U16x8(down) >> 6);
    return MixSplitPairs(high, low, across);
  } else {
    const U32x4 top = U32x4(multiply_add(Interleave(top_left, top_right), across));
    const U32x4 bottom = U32x4(multiply_add(Interleave(bottom_left, bottom_right), across));
    const I16x8 high = I16x8((top >> 10 & 0xFFFF) | (bottom << 6 & 0xFFFF0000));
    const I16x8 low = I16x8(((top & 0xFFFF) | bottom << 16) & 0x03FF03FF);
    return MixSplitPairs(high, low, down) + lane_bias<Channel>;
  }
}

// From two values that are weighted along the other direction already.
template <class Channel>
void StoreFifth(uint8_t* texel, int64_t p, int64_t q, uint32_t weights) {
  store(texel + 4 * sizeof(Channel), Channel((Weighted(p, q, weights) + (1 << 19)) >> 20));
}

template <class Channel, size_t n>
inline void BlendTexelQuad(uint8_t* out, const std::array<Channel, n>& top_left,
                           const std::array<Channel, n>& top_right,
                           const std::array<Channel, n>& bottom_left,
                           const std::array<Channel, n>& bottom_right, uint32_t across,
                           uint32_t down) {
  StoreChannels<Channel, n>(out, mix_lanes(top_left, top_right, bottom_left, bottom_right,
                                           SpreadPair(across), SpreadPair(down)));
  if constexpr (n == 5) {
    StoreFifth<Channel>(out, Weighted(top_left[4], top_right[4], across),
                        Weighted(bottom_left[4], bottom_right[4], across), down);
  }
}

}  // namespace sampling
