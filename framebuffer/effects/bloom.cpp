// The steps of a bloom, in their order.
#include "framebuffer/effects/bloom.h"

#include "framebuffer/effects/channel_floats.h"
#include "framebuffer/effects/pixel_quads.h"
#include "framebuffer/effects/resample.h"
#include "framebuffer/effects/size_checks.h"

namespace {

constexpr int level_count = BloomBuffers::level_count;

// From the first four bytes of each pixel as stored: blue, green and red, or the process inks.
F32x4 luminance(U32x4 words, bool device_n) {
  const auto byte = [&](int i) { return to_float(I32x4(words >> 8 * i & 0xFF)); };
  if (!device_n) return 0.3f * byte(2) + 0.11f * byte(0) + 0.59f * byte(1);
  // Black darkens each ink's light, and the two together can pass 255: with black 200 and an ink
  // of 100 the light is 0, not -45.
  const auto light = [&](int ink) { return max(255 - byte(3) - byte(ink), F32x4{}); };
  return 0.3f * light(0) + 0.59f * light(1) + 0.11f * light(2);
}

// Keeps what is brighter than the threshold, fading in over a hundredth of the range.
void bloom_luminosity(PixelLayout layout, const bitmap_image_array& dst,
                      const bitmap_image_array& src, float threshold) {
  const PaintBytes paint(layout);
  for (int y = 0; y < dst.height(); ++y)
    for_each_quad(layout.pixel_size(), dst.width(),
                  [=, out = dst.row(y), in = src.row(y)](auto quad) {
                    const F32x4 excess =
                        luminance(quad.read(in), layout.device_n()) * (1.0f / 255) - threshold;
                    // A smooth step: with a threshold of 0.5, a luminance of 0.505 gives t = 0.5
                    // and a factor of 0.5, and from 0.51 on the pixel is kept whole.
                    const F32x4 t = limited_to(excess * 100, splat(1));
                    const ChannelFloats factor = for_all_channels((3 - 2 * t) * t * t);
                    paint.write<false>(quad, out, [&](size_t word) {
                      return round_to_bytes(to_channel_floats(paint.read(quad, in, word)) * factor);
                    });
                  });
}

// Mixes a row of each level into the first. Spread 0 favours the finest level, 1 the coarsest.
void bloom_combine_row(PixelLayout layout, uint8_t* const (&rows)[level_count], int count,
                       float spread, float intensity) {
  const F32x4 p = splat(spread), top = splat(255);
  // The weights add up to 3 at any spread, so where all levels hold 50, intensity 1 gives 150.
  // Spread 0 has 1, 0.8, 0.6, 0.4 and 0.2; spread 1 has them reversed.
  const F32x4 weights[level_count] = {1 - p * 0.8f, 0.8f - p * 0.4f, splat(0.6f), p * 0.4f + 0.4f,
                                      p * 0.8f + 0.2f};
  for_each_quad(layout.pixel_size(), count, [&, paint = PaintBytes(layout)](auto quad) {
    paint.write<true>(quad, rows[0], [&](size_t word) {
      const auto level = [&](int i) {
        return to_channel_floats(paint.read(quad, rows[i], word)) * weights[i];
      };
      // Float sums depend on their order, so another grouping could change the last bit.
      const ChannelFloats v =
          (level(1) + level(0) + level(2) + (level(3) + level(4))) * splat(intensity);
      // Limited while still floats, because round_to_bytes saturates only values that fit an int,
      // and a large intensity could exceed that.
      return round_to_bytes(
          {limited_to(v.a, top), limited_to(v.b, top), limited_to(v.c, top), limited_to(v.d, top)});
    });
  });
}

void bloom_upsample_levels(PixelLayout layout, const bitmap_image_array& dst,
                           const LayerEffect& effect, const BloomBuffers& buffers) {
  const bitmap_image_array& finest = buffers.levels[0];
  uint16_t* room = buffers.upsampler_row.data();
  for (int y = 0; y < finest.height(); ++y) {
    // The first entry is the finest level's own row, so the mix replaces that level in place. The
    // coarser levels are only read, each through its own row of the buffer.
    uint8_t* rows[level_count] = {finest.row(y)};
    for (int i = 1; i < level_count; ++i) {
      rows[i] = buffers.rows.row(i - 1);
      upsample_row(layout, rows[i], finest.width(), y, buffers.levels[i], i, room);
    }
    bloom_combine_row(layout, rows, finest.width(), effect.amount, effect.bloom.intensity);
  }
  upsample_bitmap_x2(layout, dst, finest, room);
}

template <bool limit_to_alpha>
void bloom_add(PixelLayout layout, const bitmap_image_array& dst, const bitmap_image_array& src) {
  const PaintBytes paint(layout);
  for (int y = 0; y < dst.height(); ++y)
    for_each_quad(layout.pixel_size(), dst.width(),
                  [=, out = dst.row(y), in = src.row(y)](auto quad) {
                    paint.write<limit_to_alpha>(quad, out, [&](size_t word) {
                      return add_saturated(paint.read(quad, out, word), paint.read(quad, in, word));
                    });
                  });
}

}  // namespace

bool BloomBuffers::alloc(PointI size, int pixel_size) {
  for (OwnedImage& level : levels) {
    // Halves round up, so a side of 1 stays 1 and no level of a non-empty image is empty: 100
    // gives 50, 25, 13, 7 and 4.
    size = {size.x - size.x / 2, size.y - size.y / 2};
    if (!level.alloc(size.x, size.y, pixel_size)) return false;
  }
  const int width = levels[0].width();
  return rows.alloc(width, level_count - 1, pixel_size) &&
         upsampler_row.reserve(upsampler_room(width, pixel_size));
}

// `tmp` serves in turn as the bright parts, the blurs' scratch space and the enlarged mix. `dst`
// is read first and written only by the last step, so a failed size check leaves it as it was. The
// blur buffers must be reserved for at least the width of the first level.
void bloom(PixelLayout layout, const bitmap_image_array& dst, const bitmap_image_array& tmp,
           const LayerEffect& effect, const BloomBuffers& buffers,
           const BlurBuffers& blur_buffers) {
  if (!verify_same_size(tmp, dst) || !verify_halved(buffers.levels[0], dst)) return;
  bloom_luminosity(layout, tmp, dst, effect.bloom.threshold);
  // All levels are made before any is blurred: the blurs overwrite `tmp`, which the first level is
  // made from, and a level made from a blurred one would be blurred twice.
  for (int i = 0; i < level_count; ++i)
    downsample_bitmap_x2(layout, buffers.levels[i], i == 0 ? tmp : buffers.levels[i - 1]);

  for (int i = 0; i < level_count; ++i) {
    const bitmap_image_array& level = buffers.levels[i];
    const auto level_tmp = tmp.part({0, 0, level.width(), level.height()}, layout.pixel_size());
    // Sigmas 3, 5, 7, 9 and 11 count in the level's own pixels. The last level is 32 times smaller
    // than the image, so its 11 spreads over about 352 image pixels.
    gaussian_blur(level, level_tmp, layout.pixel_size(), float(3 + 2 * i), blur_buffers);
  }

  bloom_upsample_levels(layout, tmp, effect, buffers);
  (layout.device_n() ? bloom_add<true> : bloom_add<false>)(layout, dst, tmp);
}
