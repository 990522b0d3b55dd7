// A shadow takes nothing but alpha from its image, so only that is blurred.
#include "framebuffer/effects/drop_shadow.h"

#include <algorithm>

#include "framebuffer/effects/channel_floats.h"
#include "framebuffer/effects/pixel_quads.h"
#include "framebuffer/effects/size_checks.h"

namespace {

template <class Quad>
I32x4 alpha_of(const Quad& quad, const uint8_t* row) {
  return I32x4(quad.read(row + last_word(quad)) >> 24);
}

// Writes up to three bytes beyond each row of `alphas`.
void copy_alphas(const bitmap_image_array& alphas, const bitmap_image_array& src, int pixel_size) {
  for (int y = 0; y < src.height(); ++y)
    for_each_quad(pixel_size, src.width(), [out = alphas.row(y), row = src.row(y)](auto quad) {
      const I32x4 alpha = alpha_of(quad, row);
      store(out + quad.column(0), U32x4(narrow_to_bytes(alpha, alpha, alpha, alpha))[0]);
    });
}

// s + colour · shadow · (255 − s.alpha) / 255². The formats differ in which factor is divided.
void drop_shadow_row(PixelLayout layout, uint8_t* row, const uint8_t* shadow, int count,
                     const AnyPixel& color) {
  constexpr float unit = 1.0f / 65025;
  const float color_scale = layout.device_n() ? 1 : unit,
              cover_scale = layout.device_n() ? unit : 1;
  float tint[max_colorants + 1];
  for (int i = 0; i < layout.channels(); ++i) tint[i] = color.bytes[i] * color_scale;

  for_each_quad(layout.pixel_size(), count, [=, &tint, paint = PaintBytes(layout)](auto quad) {
    const I32x4 shade = {shadow[quad.column(0)], shadow[quad.column(1)], shadow[quad.column(2)],
                         shadow[quad.column(3)]};
    const ChannelFloats cover =
        for_all_channels(to_float(shade) * to_float(255 - alpha_of(quad, row)) * cover_scale);
    paint.write<true>(quad, row, [&](size_t word) {
      return round_to_bytes(to_channel_floats(paint.read(quad, row, word)) +
                            cover * load<F32x4>(tint + word));
    });
  });
}

// Where the moved shadow doesn't reach, the image stays as it is.
void drop_shadow_merge(PixelLayout layout, const bitmap_image_array& dst,
                       const bitmap_image_array& blured, LayerEffect::Shadow offset,
                       const AnyPixel& color) {
  // clang-format off
  if (!VERIFY(dst.width () == blured.width (), "") || !VERIFY(dst.height() == blured.height(), ""))
    return;
  // clang-format on
  const int width = dst.width(), height = dst.height();
  const int dx = std::clamp(offset.dx, -width, width), dy = std::clamp(offset.dy, -height, height);
  const int x = std::max(dx, 0);
  for (int y = std::max(dy, 0); y < height + std::min(dy, 0); ++y)
    drop_shadow_row(layout, dst.row(y) + size_t(x) * layout.pixel_size(),
                    blured.row(y - dy) + (x - dx), width - std::abs(dx), color);
}

}  // namespace

void drop_shadow(PixelLayout layout, const bitmap_image_array& dst, const bitmap_image_array& tmp,
                 const LayerEffect& effect, const AnyPixel& color, const BlurBuffers& buffers) {
  if (!verify_tmp_size(dst, tmp)) return;
  // At four bytes or more to a pixel, `tmp` has room for two images of one byte side by side.
  bitmap_image_array alphas, spare;
  alphas.assign(tmp.data(), tmp.width(), tmp.height(), tmp.stride());
  spare.assign(tmp.data() + tmp.width(), tmp.width(), tmp.height(), tmp.stride());

  copy_alphas(alphas, dst, layout.pixel_size());
  if (is_gaussian_blur_valid(effect.amount))
    gaussian_blur(alphas, spare, 1, effect.amount, buffers);
  drop_shadow_merge(layout, dst, alphas, effect.shadow, color);
}
