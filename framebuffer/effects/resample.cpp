// Resampling treats all channels alike, and DeviceN colorants as they are stored.
#include "framebuffer/effects/resample.h"

#include <algorithm>
#include <array>

#include "framebuffer/effects/pixel_quads.h"
#include "framebuffer/effects/size_checks.h"
#include "platform/byte_blocks.h"

namespace {

void downsample_row(size_t pixel_size, uint8_t* dst, const uint8_t* upper, const uint8_t* lower,
                    size_t src_width) {
  for_each_quad(pixel_size, (src_width + 1) / 2, [=](auto quad) {
    // From a row of 6, the last target columns are 0, 1, 2, 2: `left` reads 0, 2, 4, 4 and `right`
    // 1, 3, 5, 5. Were `left` limited to 5, the repeated lane would give pixel 2 another average.
    // From a row of 5, both end on 4, so the odd column counts twice.
    const size_t x = 2 * quad.column(0), last = src_width - 1;
    // Lanes beyond the row repeat its last pixel, so they must repeat that pixel's sources too.
    const ScatteredQuad left(quad.pixel_size, x, 2, last & ~size_t{1});
    const ScatteredQuad right(quad.pixel_size, x + 1, 2, last);
    write_words(quad, dst, [&](size_t word) {
      const U8x16 a = U8x16(left.read(upper + word)), b = U8x16(right.read(upper + word));
      const U8x16 c = U8x16(left.read(lower + word)), d = U8x16(right.read(lower + word));
      return narrow((widen_low(a) + widen_low(b) + widen_low(c) + widen_low(d) + 2) >> 2,
                    (widen_high(a) + widen_high(b) + widen_high(c) + widen_high(d) + 2) >> 2);
    });
  });
}

// An enlarged position lies between the source's `next` − 1 and `next`, which has `weight` 64ths.
struct Between {
  size_t next;
  int weight;

  // Measured between pixel centres. At 4 times, position 5 gives `shifted` 7, so `next` is 1 and
  // `weight` is (2 · 3 + 1) · 8 = 56. `next` runs from 0 to the source's size, so either neighbour
  // can lie one pixel outside.
  Between(size_t position, int scale_pow2) {
    const size_t scale = size_t{1} << scale_pow2, shifted = position + scale / 2;
    next = shifted >> scale_pow2;
    weight = int(2 * (shifted & (scale - 1)) + 1) * (32 >> scale_pow2);
  }
};

// Mixes the two source rows around `y` into 64ths, with one more pixel at either end. RGB8 rounds
// these to whole numbers; DeviceN8 rounds only once, after the columns are mixed too.
void mix_rows(PixelLayout layout, uint16_t* mixed, const bitmap_image_array& src, Between y) {
  const size_t pixel_size = layout.pixel_size(), size = src.width() * pixel_size;
  const uint8_t* top = src.row(std::max(int(y.next) - 1, 0));
  const uint8_t* bottom = src.row(std::min(int(y.next), src.height() - 1));
  const uint16_t bottom_weight = y.weight, top_weight = 64 - y.weight;
  // With 10 above, 13 below and a bottom weight of 16, the mix is 688. RGB8 adds 32 and clears the
  // low six bits, leaving 704 = 11 · 64. The largest sum, 64 · 255 + 32, still fits a signed
  // 16-bit value, as `mix_columns` needs.
  const uint16_t half = layout.device_n() ? 0 : 32, kept_bits = layout.device_n() ? 0xFFFF : 0xFFC0;
  uint16_t* inner = mixed + pixel_size;
  for_each_byte_block(size, [=](ByteBlock block) {
    const auto mix = [&](U16x8 t, U16x8 b) {
      return (t * top_weight + b * bottom_weight + half) & kept_bits;
    };
    const U8x16 t = block.read(top), b = block.read(bottom);
    store(inner + block.offset, mix(widen_low(t), widen_low(b)));
    store(inner + block.offset + 8, mix(widen_high(t), widen_high(b)));
  });
  // With each end pixel repeated, source pixel `next` − 1 lies at index `next`, so `mix_columns`
  // needs no edge cases.
  std::copy_n(inner, pixel_size, mixed);
  std::copy_n(inner + size - pixel_size, pixel_size, inner + size);
}

template <int scale_pow2>
void mix_columns(size_t pixel_size, uint8_t* dst, int count, const uint16_t* mixed) {
  constexpr size_t scale = 1 << scale_pow2;
  I16x8 weights[scale];  // Left and right by turns.
  for (size_t x = 0; x < scale; ++x) {
    // Weights repeat every `scale` positions. The right one fills the upper half of each 32-bit
    // lane, to match the pairs from `interleave_low`.
    const int right = Between(x, scale_pow2).weight;
    weights[x] = I16x8(I32x4{} + (right << 16 | (64 - right)));
  }
  for_each_quad(pixel_size, count, [=, &weights](auto quad) {
    write_words(quad, dst, [&](size_t word) {
      // Both loads take eight values but use four. At the row's end this runs four values past the
      // padding, into the spare ones of `upsampler_room`. Row and column weights each sum to 64,
      // hence the rounded division by 4096.
      const auto pixel = [&](int i) {
        const size_t x = quad.column(i);
        const uint16_t* left = mixed + Between(x, scale_pow2).next * quad.pixel_size + word;
        const U16x8 pairs = interleave_low(load<U16x8>(left), load<U16x8>(left + quad.pixel_size));
        return (multiply_add(I16x8(pairs), weights[x % scale]) + 2048) >> 12;
      };
      return narrow_to_bytes(pixel(0), pixel(1), pixel(2), pixel(3));
    });
  });
}

}  // namespace

void downsample_bitmap_x2(PixelLayout layout, const bitmap_image_array& dst,
                          const bitmap_image_array& src) {
  if (!verify_halved(dst, src)) return;
  for (int y = 0; y < dst.height(); ++y)
    downsample_row(layout.pixel_size(), dst.row(y), src.row(2 * y),
                   src.row(std::min(2 * y + 1, src.height() - 1)), src.width());
}

// `scale_pow2` must be 1 to 4, as it picks the mixer unchecked. `y` and `count` are in enlarged
// pixels.
void upsample_row(PixelLayout layout, uint8_t* dst, int count, int y, const bitmap_image_array& src,
                  int scale_pow2, uint16_t* room) {
  constexpr std::array mixers = {mix_columns<1>, mix_columns<2>, mix_columns<3>, mix_columns<4>};
  mix_rows(layout, room, src, Between(y, scale_pow2));
  mixers[scale_pow2 - 1](layout.pixel_size(), dst, count, room);
}

void upsample_bitmap_x2(PixelLayout layout, const bitmap_image_array& dst,
                        const bitmap_image_array& src, uint16_t* room) {
  if (!verify_doubled(dst, src)) return;
  for (int y = 0; y < dst.height(); ++y)
    upsample_row(layout, dst.row(y), dst.width(), y, src, 1, room);
}
