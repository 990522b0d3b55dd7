// Equal samples are their own average, so an image is copied and its spread pixels are put right.
#include "framebuffer/resolve.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "framebuffer/sample_patterns.h"
#include "platform/color_conversion.h"
#include "platform/lanes.h"

namespace {

// Each of these makes one pixel of `size` bytes from n samples that lie side by side.

// `Channels` is a register as lanes of one channel each, `Sums` half of it in lanes twice as wide.
template <class Channels, class Sums, int n>
void average_values(uint8_t* pixel, const uint8_t* samples, int size) {
  using Wide = decltype(widen_low(Channels{}));
  for (int at = 0; at < size; at += 8) {
    Sums sum = Sums{} + n / 2;
#pragma GCC unroll 10
    for (int k = 0; k < n; ++k)
      sum += Sums(widen_low(load_bytes<Channels>(samples + k * size + at, 8)));
    const Wide mean = Wide(sum / n);
    store_bytes(pixel + at, std::min(size - at, 8), narrow(mean, mean));
  }
}

template <int n>
void average_light(uint8_t* pixel, const uint8_t* samples, int size) {
  unsigned b = n / 2, g = b, r = b, a = b;
#pragma GCC unroll 10
  for (int k = 0; k < n; ++k) {
    const Color_scRGBA16 light = g_ConvertColorValue.decode(load<Color_sRGBA8>(samples + k * size));
    b += light.b, g += light.g, r += light.r, a += light.a;
  }
  store(pixel, g_ConvertColorValue.encode(
                   {int16_t(b / n), int16_t(g / n), int16_t(r / n), int16_t(a / n)}));
}

void first_sample(uint8_t* pixel, const uint8_t* samples, int size) {
  std::memcpy(pixel, samples, size);
}

template <void (*average)(uint8_t* pixel, const uint8_t* samples, int size)>
[[gnu::flatten]] void resolve_rows(const bitmap_image_array& dst, const Surface& surface,
                                   const RectI& rect) {
  const int size = surface.layout.pixel_size();
  for (int y = rect.y0; y < rect.y1; ++y) {
    uint8_t* const row = dst.row(y);
    std::memcpy(row + rect.x0 * size, surface.samples->pixel(rect.x0, y), rect.width() * size);
    surface.samples->for_each_spread({rect.x0, rect.x1, y}, [=](int x, const uint8_t* samples) {
      average(row + x * size, samples, size);
    });
  }
}

using Resolver = void(const bitmap_image_array& dst, const Surface& surface, const RectI& rect);

// Looks for the surface's pattern from `level` on. Each has loops of its own, with n a constant.
template <size_t level>
Resolver* resolver(const Surface& surface, Average average) {
  constexpr int n = sample_patterns[level].n;
  if constexpr (level + 1 < std::size(sample_patterns)) {
    if (surface.sub_scanline_count != n) return resolver<level + 1>(surface, average);
  }
  if (average == Average::FirstSample) return resolve_rows<first_sample>;
  if (average == Average::Light) return resolve_rows<average_light<n>>;
  return surface.layout.channel_size() == 1 ? resolve_rows<average_values<U8x16, U16x8, n>>
                                            : resolve_rows<average_values<U16x8, U32x4, n>>;
}

}  // namespace

void resolve_rect(const bitmap_image_array& dst, const Surface& surface, const RectI& rect,
                  Average average) {
  resolver<1>(surface, average)(dst, surface, rect);
}
