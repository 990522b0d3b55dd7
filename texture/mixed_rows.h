// BlendTexelQuad in two passes, for pixels that lie close enough to share columns of texels: two
// rows are mixed first, each column once and without rounding, and the pixels are mixed from that.
#pragma once

#include "platform/byte_blocks.h"
#include "texture/kept_taps.h"
#include "texture/texel_mix.h"

namespace sampling {

constexpr int max_mixed_columns = 2 * batch_size;

// For any texels. Writes `count` samples.
template <class Type, class Reader>
[[gnu::flatten]] void MixRowsFirst(const TexelRows& texels, const ColumnTaps& columns,
                                   const Taps& rows, uint8_t* __restrict out, int count) {
  using Channel = typename Type::Channel;
  constexpr size_t n = typename Type::Stored().size();
  U16x8 split[max_mixed_columns];  // The high parts of four channels, then the low parts.
  int32_t fifth[max_mixed_columns];

  const uint8_t *top = texels.row(rows.first[0]), *bottom = texels.row(rows.second[0]);
  const size_t lowest = columns.lowest;
  for (size_t k = 0; k <= columns.highest - lowest; ++k) {
    const auto &p = Reader::Read(texels, top, lowest + k),
               &q = Reader::Read(texels, bottom, lowest + k);
    const I32x4 sum = multiply_add(Interleave(p, q), SpreadPair(rows.weights[0]));
    split[k] = U16x8(_mm_packs_epi32(bits(sum >> weight_bits), bits(sum & (full_weight - 1))));
    if constexpr (n == 5) fifth[k] = int32_t(Weighted(p[4], q[4], rows.weights[0]));
  }

  for (int i = 0; i < count; ++i, out += Type::sample_size) {
    const size_t left = columns.first[i] - lowest, right = columns.second[i] - lowest;
    const I32x4 mixed = MixSplitPairs(I16x8(interleave_low(split[left], split[right])),
                                      I16x8(interleave_high(split[left], split[right])),
                                      SpreadPair(columns.weights[i]));
    StoreChannels<Channel, n>(out, mixed + lane_bias<Channel>);
    if constexpr (n == 5) StoreFifth<Channel>(out, fifth[left], fifth[right], columns.weights[i]);
    Reader::Finish(out);
  }
}

// The same for rows of four-byte texels, four at a time in both passes. A mixed channel is kept as
// 8·coarse + fine, so that one multiply-add both weights and joins the two.
inline void MixByteRowsFirst(const TexelRows& texels, const ColumnTaps& columns, const Taps& rows,
                             uint8_t* __restrict out, int count) {
  I16x8 mixed[max_mixed_columns + 3];  // Coarse and fine by turns.
  const size_t lowest = columns.lowest;
  const uint8_t* top = texels.row(rows.first[0]) + 4 * lowest;
  const uint8_t* bottom = texels.row(rows.second[0]) + 4 * lowest;
  const uint16_t down = rows.weights[0] >> 16;
  const U16x8 coarse_down = U16x8{} + uint16_t(down / 8), fine_down = U16x8{} + uint16_t(down % 8);
  const auto mix_two = [&](I16x8* two, U16x8 p, U16x8 q) {
    // Once it is weighted in the second pass, the 64 is the half that rounds the result.
    const U16x8 coarse = (p << 7) + 64 + (q - p) * coarse_down, fine = (q - p) * fine_down;
    two[0] = I16x8(interleave_low(coarse, fine));
    two[1] = I16x8(interleave_high(coarse, fine));
  };
  for_each_byte_block(4 * (columns.highest - lowest + 1), [&](ByteBlock block) {
    const U8x16 p = block.read(top), q = block.read(bottom);
    mix_two(mixed + block.offset / 4, widen_low(p), widen_low(q));
    mix_two(mixed + block.offset / 4 + 2, widen_high(p), widen_high(q));
  });

  for_each_byte_block(4 * size_t(count), [&](ByteBlock block) {
    const size_t i = block.offset / 4;
    const U32x4 second = load<U32x4>(columns.weights + i) >> 16;
    const U32x4 right = second << 3 | second << 16,
                left = (full_weight << 3 | full_weight << 16) - right;
    const auto pixel = [&](int k) {
      return (multiply_add(mixed[columns.first[i + k] - lowest], SpreadPair(left[k])) +
              multiply_add(mixed[columns.second[i + k] - lowest], SpreadPair(right[k]))) >>
             2 * weight_bits;
    };
    block.write(out, narrow_to_bytes(pixel(0), pixel(1), pixel(2), pixel(3)));
  });
}

}  // namespace sampling
