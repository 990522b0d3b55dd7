// The average of a pixel's samples, for every kind of pixel.
#include "framebuffer/resolve.h"

#include <array>

#include "framebuffer/byte_blocks.h"
#include "platform/color_conversion.h"
#include "platform/lanes.h"

namespace {

template <int n>
using SampleRows = std::array<const uint8_t*, n>;

// `Channels` is a block as lanes of one channel each, `Sums` half of it in lanes twice as wide.
template <class Channels, class Sums, int n>
void average_row(uint8_t* dst, SampleRows<n> rows, size_t size) {
  for_each_byte_block(size, [=](ByteBlock block) {
    Sums low = Sums{} + n / 2, high = low;
#pragma GCC unroll 10
    for (const uint8_t* row : rows) {
      const auto channels = Channels(block.read(row));
      low += Sums(widen_low(channels));
      high += Sums(widen_high(channels));
    }
    using Wide = decltype(widen_low(Channels{}));
    block.write(dst, U8x16(narrow(Wide(low / n), Wide(high / n))));
  });
}

template <int n>
Color_sRGBA8 average_light(const SampleRows<n>& rows, size_t offset) {
  unsigned b = n / 2, g = b, r = b, a = b;
#pragma GCC unroll 10
  for (const uint8_t* row : rows) {
    const Color_scRGBA16 light = g_ConvertColorValue.decode(load<Color_sRGBA8>(row + offset));
    b += light.b, g += light.g, r += light.r, a += light.a;
  }
  return g_ConvertColorValue.encode(
      {int16_t(b / n), int16_t(g / n), int16_t(r / n), int16_t(a / n)});
}

// Away from edges a pixel's samples are equal, and the tables would give the same bytes back.
template <int n>
void average_light_row(uint8_t* dst, SampleRows<n> rows, size_t size) {
  for_each_byte_block(size, [=](ByteBlock block) {
    const U8x16 first = block.read(rows[0]);
    U8x16 differences{};
#pragma GCC unroll 10
    for (int i = 1; i < n; ++i) differences |= first ^ block.read(rows[i]);
    block.write(dst, first);
    // The bit of each mixed pixel's first byte.
    for (unsigned mixed = ~byte_mask(U32x4(differences) == 0) & 0x1111; mixed; mixed &= mixed - 1) {
      const size_t offset = block.offset + __builtin_ctz(mixed);
      store(dst + offset, average_light<n>(rows, offset));
    }
  });
}

template <int n>
void resolve_rows(const bitmap_image_array& dst, const Surface& surface, const RectI& rect,
                  bool linear_light) {
  const auto average = linear_light                         ? average_light_row<n>
                       : surface.layout.channel_size() == 1 ? average_row<U8x16, U16x8, n>
                                                            : average_row<U16x8, U32x4, n>;
  const size_t pixel_size = surface.layout.pixel_size(), start = rect.x0 * pixel_size;
  for (int y = rect.y0; y < rect.y1; ++y) {
    SampleRows<n> rows;
    for (int i = 0; i < n; ++i) rows[i] = surface.rows[y * n + i].pixels + start;
    average(dst.row(y) + start, rows, rect.width() * pixel_size);
  }
}

}  // namespace

void resolve_rect(const bitmap_image_array& dst, const Surface& surface, const RectI& rect,
                  bool linear_light) {
  switch (surface.sub_scanline_count) {
    case 2: return resolve_rows<2>(dst, surface, rect, linear_light);
    case 4: return resolve_rows<4>(dst, surface, rect, linear_light);
    case 6: return resolve_rows<6>(dst, surface, rect, linear_light);
    case 10: return resolve_rows<10>(dst, surface, rect, linear_light);
  }
}
