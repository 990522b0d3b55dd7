// Making a mip level from the one before it.
#pragma once

#include <algorithm>

#include "texture/mip_level.h"
#include "texture/texel_mix.h"

namespace sampling {

// For a level whose sides are even or 1. A side of 1 counts its texels twice.
template <class Texel>
void HalveMipLevel(const MipLevel to, const MipLevel from) {
  const int right = from.size.x > 1, below = from.size.y > 1;
  for (int y = 0; y < to.size.y; ++y) {
    const Texel *top = from.row<Texel>(2 * y), *bottom = from.row<Texel>(2 * y + below);
    Texel* out = to.row<Texel>(y);
    int x = 0;
    if constexpr (std::is_same_v<Texel, Texel_ARGB8::Stored>) {
      // Each step reads four texels from both rows and writes two. An odd last column, or a level
      // one texel wide, is left to the loop below.
      for (; x + 2 <= to.size.x; x += 2) {
        const U8x16 p = load<U8x16>(top + 2 * x), q = load<U8x16>(bottom + 2 * x);
        // Adds the two rows first, in 16 bits: four bytes and the 2 for rounding make at most
        // 1022. The unpacking then pairs texels 0 and 2 with 1 and 3, so one addition finishes
        // both sums. Values 10, 11, 12 and 14 add up to 47 and give 12.
        const __m128i first = bits(widen_low(p) + widen_low(q));
        const __m128i second = bits(widen_high(p) + widen_high(q));
        const U16x8 mean = (U16x8(_mm_unpacklo_epi64(first, second)) +
                            U16x8(_mm_unpackhi_epi64(first, second)) + 2) >>
                           2;
        store(out + x, _mm_cvtsi128_si64(bits(narrow(mean, mean))));
      }
    }
    for (; x < to.size.x; ++x) {
      const Texel &a = top[2 * x], &b = top[2 * x + right];
      const Texel &c = bottom[2 * x], &d = bottom[2 * x + right];
      const I16x8 ones = I16x8{} + 1;
      // With weights of one, multiply_add simply adds the two texels of a row, channel by channel,
      // in 32 bits.
      const I32x4 sum = multiply_add(Interleave(a, b), ones) + multiply_add(Interleave(c, d), ones);
      using Channel = typename Texel::value_type;
      StoreChannels<Channel, Texel().size()>(out + x, ((sum + 2) >> 2) + lane_bias<Channel>);
      if constexpr (Texel().size() == 5) out[x][4] = (a[4] + b[4] + c[4] + d[4] + 2) >> 2;
    }
  }
}

// The texels along one axis that a texel of the next level covers: at most three texels' length.
struct Footprint {
  static constexpr int max_count = 4;
  int first = 0, count = 0;
  float weight[max_count];
  bool whole[max_count];  // Not shared with a neighbour.

  Footprint() = default;
  // Going from 5 texels to 2, the scale is 0.4. Index 0 takes texels 0 and 1 whole at 0.4 each and
  // 0.2 of texel 2; index 1 takes the other 0.2 of texel 2, then 3 and 4. Either way the weights
  // add up to 1, apart from rounding.
  Footprint(int index, int to_size, int from_size) {
    const float scale = float(to_size) / float(from_size);
    // Begins one texel early, as the float positions below may round differently from this integer
    // division. Texels that end too soon are skipped.
    const int start = std::max(index * from_size / to_size - 1, 0);
    for (int i = start; i < from_size && count < max_count; ++i) {
      const float begin = float(i) * scale, end = float(i + 1) * scale;
      const int home = int(begin);
      const float edge = float(home + 1);
      // The last texel has no neighbour to share with, even if rounding carries its end past the
      // edge.
      const bool shared = end > edge && i + 1 < from_size;
      if (home > index) break;
      // A shared texel also reaches the index after its home, so it counts for both.
      if (home + shared < index) continue;
      if (count == 0) first = i;
      weight[count] = !shared ? scale : home == index ? edge - begin : end - edge;
      whole[count++] = !shared;
    }
  }
};

template <class Channel, size_t n>
F32x4 channels_as_floats(const std::array<Channel, n>& texel) {
  const __m128i channels = LoadChannels(texel);
  return to_float(widen_low(sizeof(Channel) == 1 ? widen_low(U8x16(channels)) : U16x8(channels)));
}

// Halves up. The weights are rounded too, so that white can add up to more than white.
template <class Channel>
I32x4 round_to_channels(F32x4 sums) {
  sums = min(sums, splat(channel_max<Channel>));
  const I32x4 whole = I32x4(_mm_cvttps_epi32(sums));
  // A true comparison is -1 in its lane, so subtracting it adds one: 12.5 becomes 13.
  return whole - (sums - to_float(whole) >= 0.5f);
}

template <class Channel, size_t n>
void resample_texel(std::array<Channel, n>& out, const MipLevel& from, const Footprint& columns,
                    const Footprint& rows) {
  F32x4 sum{};
  float fifth = 0;
  for (int j = 0; j < rows.count; ++j) {
    const auto* texels = from.row<std::array<Channel, n>>(rows.first + j) + columns.first;
#pragma GCC unroll 4
    // The constant bound lets the loop be unrolled whole; the break inside ends it at the real
    // count.
    for (int i = 0; i < Footprint::max_count; ++i) {
      if (i == columns.count) break;
      const auto share = [&](auto value) {
        // Float products depend on their order. Whole texels have their two weights multiplied
        // first, shared ones are weighted by row and then by column, and regrouping either could
        // change the rounded result.
        return columns.whole[i] ? value * (rows.weight[j] * columns.weight[i])
                                : value * rows.weight[j] * columns.weight[i];
      };
      sum += share(channels_as_floats(texels[i]));
      if constexpr (n == 5) fifth += share(float(texels[i][4]));
    }
  }
  StoreChannels<Channel, n>(&out, round_to_channels<Channel>(sum));
  if constexpr (n == 5) out[4] = Channel(round_to_channels<Channel>(splat(fifth))[0]);
}

// By area, for a level with an odd side. What was opaque stays so, however the sums round.
template <class Texel>
void ResampleMipLevel(const MipLevel to, const MipLevel from, bool opaque) {
  // Column footprints are worked out once for each strip and reused by all its rows. The strip's
  // width bounds the array on the stack, whatever the level's width.
  constexpr int strip_width = 256;
  Footprint columns[strip_width];
  for (int left = 0; left < to.size.x; left += strip_width) {
    const int width = std::min(to.size.x - left, strip_width);
    for (int x = 0; x < width; ++x) columns[x] = Footprint(left + x, to.size.x, from.size.x);
    for (int y = 0; y < to.size.y; ++y) {
      const Footprint rows(y, to.size.y, from.size.y);
      Texel* out = to.row<Texel>(y) + left;
      for (int x = 0; x < width; ++x) {
        resample_texel(out[x], from, columns[x], rows);
        if (opaque) out[x].back() = channel_max<typename Texel::value_type>;
      }
    }
  }
}

}  // namespace sampling
