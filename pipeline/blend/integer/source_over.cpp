#include "pipeline/blend/integer/source_over.h"

#include <array>
#include <utility>

#include "pipeline/blend/integer/loops.h"
#include "pipeline/blend/short_cuts.h"

namespace integer_blend {
namespace {

// One colour. With 1 − a as a 16-bit fraction, a single product leaves d(1 − a) in 8.8 fixed point,
// near enough to round as the exact value does.
template <int colorants>
[[gnu::flatten]] void blend_color(BlendContext&, void* dst, const void* paint, int count) {
  using Group = Packed<U8x16, colorants>;
  const auto color = static_cast<const uint8_t*>(paint);
  const unsigned rest = 255 - color[colorants];
  const U16x8 fraction = U16x8{} + uint16_t(std::min(257 * rest + rest / 128, 65535u));
  const U16x8 s = U16x8(Group::repeated(color)), even = s << 8 | 128, odd = (s & 0xFF00) | 128;
  Group::update(dst, count, [=](U8x16 stored, size_t, int) {
    const U16x8 d = U16x8(Group::flipped(stored));
    return Group::flipped(
        U8x16(add_saturated(multiply_high(d << 8, fraction), even) >> 8 |
              (add_saturated(multiply_high(d & 0xFF00, fraction), odd) & 0xFF00)));
  });
}

// A row of RGB8. The high bytes of lanes are multiplied, since that is where alphas lie.
[[gnu::flatten]] void blend_rgb_row(BlendContext&, void* dst, const void* paint, int count) {
  Packed<U8x16, 3>::update(dst, count, [=](U8x16 stored, size_t at, int readable) {
    const U8x16 s = load_bytes<U8x16>(static_cast<const uint8_t*>(paint) + at, readable);
    const U16x8 d = U16x8(stored), rest = ~spread_odd(U16x8(s)) & 0xFF00;
    const auto scaled = [&](U16x8 high) {
      return multiply_high(multiply_high(high, rest) + 128, U16x8{} + 257);
    };
    return add_saturated(s, interleaved(scaled(d << 8), scaled(d & 0xFF00)).all);
  });
}

// A colour through a mask. Coverage is mostly none or full, so it is looked at a block of `size`
// pixels at a time. The rows are whole blocks wide.
template <int colorants, int size>
[[gnu::flatten]] void blend_masked_blocks(const AnyPixel& paint, const BlendRows& rows) {
  using Group = Packed<U8x16, colorants>;
  const Bytes color{Group::repeated(paint.bytes)}, alpha = in_all_lanes(paint.bytes[colorants]);
  const U8x16 stored_color = Group::flipped(color.all);
  const unsigned opaque = paint.bytes[colorants] == 255 ? 0xFFFF : 0;

  const auto blend_block = [&](uint8_t* pixels, const uint8_t* coverage) {
    const U8x16 all = load_bytes<U8x16>(coverage, size);
    // A bit for each pixel that stays as it is, and for each that just takes the colour.
    const unsigned none = byte_mask(all == 0), full = byte_mask(all == 255) & opaque;
    const auto update = [&](auto changed) {
      Group::update(pixels, size, [&](U8x16 stored, size_t at, int) {
        const size_t first = at / Group::pixel_size;
        const U8x16 m = load_bytes<U8x16>(coverage + first, std::min(size, Group::pixels));
        return changed(stored, Group::each_pixel(m), first);
      });
    };
    if (none == 0xFFFF) return;
    if (full == (1u << size) - 1) return update([&](U8x16, Bytes, size_t) { return stored_color; });
    if ((none | full) == 0xFFFF) {
      return update(
          [&](U8x16 stored, Bytes m, size_t) { return select(m.all, stored_color, stored); });
    }
    update([&](U8x16 stored, Bytes m, size_t first) {
      constexpr unsigned group = (1 << Group::pixels) - 1;
      if ((none >> first & group) == group) return stored;
      if ((full >> first & group) == group) return stored_color;
      const Bytes d{Group::flipped(stored)};
      return Group::flipped(over(product(color, m), d, product(alpha, m)).all);
    });
  };

  auto [dst, mask, dst_stride, mask_stride, width, height] = rows;
  if (size < 4 * Group::pixels) width = size;
  for (; height > 0; --height, dst += dst_stride, mask += mask_stride) {
    for (ptrdiff_t x = 0; x < width; x += size) blend_block(dst + x * Group::pixel_size, mask + x);
  }
}

template <int colorants, int... sizes>
constexpr auto masked_block_blends(std::integer_sequence<int, sizes...>) {
  return std::array{blend_masked_blocks<colorants, sizes + 1>...};
}

// The columns are taken in blocks of four registers, and then what is left as one narrower block.
// A glyph is often no wider than that, so each such width has a loop of its own.
template <int colorants>
void blend_masked_rows(BlendContext& context, const BlendRows& rows) {
  using Group = Packed<U8x16, colorants>;
  constexpr int block = 4 * Group::pixels;
  static constexpr auto blends =
      masked_block_blends<colorants>(std::make_integer_sequence<int, block>());
  const int rest = unsigned(rows.width) % block, most = rows.width - rest;
  const auto blend = [&](int size, ptrdiff_t x, int width) {
    blends[size - 1](*context.color, {rows.dst + x * Group::pixel_size, rows.paint + x,
                                      rows.dst_stride, rows.paint_stride, width, rows.height});
  };
  if (most) blend(block, 0, most);
  if (rest) blend(rest, most, rest);
}

template <int colorants>
void blend_masked(BlendContext& context, void* dst, const void* mask, int count) {
  blend_masked_rows<colorants>(
      context, {static_cast<uint8_t*>(dst), static_cast<const uint8_t*>(mask), 0, 0, count, 1});
}

// The layer is faded, and in both rows colours are cut at their alphas; after that no sum can
// overflow. Where nothing is left of the layer the destination stays as it is.
template <bool opaque_below, class Fade>
U8x16 layer_over(Bytes s, Bytes d, Fade fade) {
  const auto cut = [](U16x8 color, U16x8 alpha) { return U16x8(min(I16x8(color), I16x8(alpha))); };
  const U16x8 s_even = fade(s.even), s_odd = fade(s.odd), a = spread_odd(s_odd),
              b = spread_odd(d.odd);
  const auto half = [&](U16x8 top, U16x8 bottom) {
    return cut(top, a) + mul8(opaque_below ? bottom : cut(bottom, b), a ^ 255);
  };
  const U8x16 result = interleaved(half(s_even, d.even), half(s_odd, d.odd)).all;
  return opaque_below ? result : max(result, d.all & U8x16(a == 0));
}

constexpr BlendFn rgb_row = with_short_cuts<PixelKind::RGB8, blend_rgb_row>;
constexpr BlendFn cmyk_row = blend_packed<U8x16, source_over, 4, Paint::Row>;
constexpr BlendFn cmyk_stored =
    with_short_cuts<PixelKind::DeviceN8, blend_packed<U8x16, source_over, 4, Paint::Stored>>;

}  // namespace

const Blend rgb8_source_over = {
    blend_color<3>, rgb_row, with_rows<rgb_row>, {blend_masked<3>, blend_masked_rows<3>}, true};
const Blend cmyk8_source_over = {blend_color<4>,
                                 cmyk_row,
                                 with_rows<cmyk_stored>,
                                 {blend_masked<4>, blend_masked_rows<4>},
                                 true};

[[gnu::flatten]] void rgb8_layer_source_over(BlendContext& context, void* dst, const void* src,
                                             int count) {
  using Block = PixelBlock<PixelKind::RGB8>;
  const auto blend = [&](auto fade) {
    take_short_cuts<PixelKind::RGB8>(
        context, dst, src, count, [=](uint8_t* to, const uint8_t* from, int length) {
          const auto update = [&](auto opaque_below) {
            Packed<U8x16, 3>::update(to, length, [&](U8x16 d, size_t at, int readable) {
              return layer_over<opaque_below>({load_bytes<U8x16>(from + at, readable)}, {d}, fade);
            });
          };
          length == Block::pixels&& Block(to).opaque() ? update(std::true_type())
                                                       : update(std::false_type());
        });
  };
  const uint16_t opacity = uint16_t((fixed_opacity(context.opacity) * 255 + 32768) >> 16);
  if (opacity == 255) return blend([](U16x8 s) { return s; });
  blend([factor = U16x8{} + opacity](U16x8 s) { return mul8(s, factor); });
}

}  // namespace integer_blend
