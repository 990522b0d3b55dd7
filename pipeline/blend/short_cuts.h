// source_over has nothing to compute where its source is opaque or clear, as most of an image is.
#pragma once

#include <array>

#include "pipeline/blend/blend.h"
#include "platform/lanes.h"

// Sixteen stored pixels, which fill whole registers whatever their size.
template <PixelKind kind>
class PixelBlock {
 public:
  static constexpr bool inks = PixelLayout{kind}.device_n();
  static constexpr PixelLayout layout{kind, inks ? min_colorants : 3};
  static constexpr int pixels = register_size, pixel_size = layout.pixel_size();

  explicit PixelBlock(const uint8_t* first) : first_(first) {}

  // This and `clear` look at the first pixel's alpha first, which rules most other blocks out.
  bool opaque() const {
    if (first_[pixel_size - 1] != 255) return false;
    U8x16 all = ~U8x16{};
    for_each_register([&](int, U8x16 bytes, U8x16 colors) { all &= bytes | colors; });
    return byte_mask(all == 255) == 0xFFFF;
  }

  // A colour above an alpha of 0 is not clear: it adds light.
  bool clear() const {
    if (first_[pixel_size - 1] != 0) return false;
    U8x16 any{};
    for_each_register(
        [&](int, U8x16 bytes, U8x16 colors) { any |= inks ? bytes ^ colors : bytes; });
    return byte_mask(any == 0) == 0xFFFF;
  }

  void copy_to(uint8_t* to) const {
    for_each_register([&](int at, U8x16 bytes, U8x16) { store(to + at, bytes); });
  }

 private:
  // Calls visit(its offset, its bytes, the mask of those that aren't alpha).
  template <class Visit>
  void for_each_register(Visit visit) const {
    static constexpr auto colors = [] {
      std::array<uint8_t, pixels * pixel_size> mask{};
      for (int i = 0; i < pixels * pixel_size; ++i)
        mask[i] = i % pixel_size < pixel_size - layout.channel_size() ? 255 : 0;
      return mask;
    }();
#pragma GCC unroll 10
    for (int at = 0; at < pixels * pixel_size; at += register_size)
      visit(at, load<U8x16>(first_ + at), load<U8x16>(&colors[at]));
  }

  const uint8_t* first_;
};

// Copies the opaque blocks of a row of stored pixels, skips the clear ones, and leaves the others
// to source_over(dst, src, count). That is compiled in here, so that it knows a block's length.
template <PixelKind kind, class SourceOver>
void take_short_cuts(const BlendContext& context, void* dst, const void* src, int count,
                     SourceOver source_over) {
  using Block = PixelBlock<kind>;
  auto to = static_cast<uint8_t*>(dst);
  auto from = static_cast<const uint8_t*>(src);
  const bool has_blocks = !Block::inks || context.colorants == Block::layout.colorants;
  const bool covers = context.opacity == 1;
  constexpr int size = Block::pixels * Block::pixel_size;
  for (; has_blocks && count >= Block::pixels; count -= Block::pixels, to += size, from += size) {
    const Block block(from);
    if (covers && block.opaque()) {
      block.copy_to(to);
    } else if (!block.clear()) {
      source_over(to, from, Block::pixels);
    }
  }
  if (count > 0) source_over(to, from, count);
}

template <PixelKind kind, BlendFn source_over>
[[gnu::flatten]] void with_short_cuts(BlendContext& context, void* dst, const void* src,
                                      int count) {
  take_short_cuts<kind>(context, dst, src, count, [&](void* to, const void* from, int length) {
    source_over(context, to, from, length);
  });
}
