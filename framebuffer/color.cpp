/*
 * Turns a host's colour record into the raw bytes, a straight and a premultiplied paint with alpha
 * last, and a mask of the colorants it names. make_color picks the reader by pixel kind, set_rgb
 * or set_inks puts the channels in order, and set_paint stores them. Inks are subtracted from full
 * channels, so the paint holds the light that is left. White goes the same way, from fixed
 * records.
 */
#include "framebuffer/color.h"

#include <array>
#include <cstring>

#include "platform/channel.h"
#include "platform/color_conversion.h"
#include "platform/lanes.h"

namespace {

// From straight colours, followed by their alpha.
template <class Channel>
void set_paint(Color& color, const Channel* channels, int colorants) {
  const Channel alpha = channels[colorants];
  color.opaque = alpha == channel_max<Channel>;
  for (int i = 0; i <= colorants; ++i) {
    store(color.straight.bytes + i * sizeof(Channel), channels[i]);
    store(color.premultiplied.bytes + i * sizeof(Channel),
          i < colorants ? product<Channel>(channels[i], alpha) : alpha);
  }
}

template <class Channel>
void set_rgb(Color& color, T_Pixel_ARGB<Channel> pixel) {
  const Channel channels[] = {pixel.b, pixel.g, pixel.r, pixel.a};
  set_paint(color, channels, 3);
}

template <class Channel>
void set_inks(Color& color, DeviceNColor<Channel> inks, int colorants) {
  std::array<Channel, max_colorants + 1> paper;
  // A colorant that gets no ink keeps the maximum; an 8-bit ink of 55 leaves 200.
  paper.fill(channel_max<Channel>);
  const auto put = [&](int colorant, Channel ink, bool named) {
    paper[colorant] -= ink;
    color.channel_mask |= uint32_t{named} << colorant;
  };
  color.selector = inks.selector;
  // A single colorant takes its amount from the fourth process value and is named even at zero. A
  // process colour names just the inks that aren't zero.
  if (inks.selector < process_selector) {
    put(inks.selector, inks.process[3], true);
  } else {
    for (int i = 0; i < 4; ++i) put(i, inks.process[i], inks.process[i] != 0);
  }
  paper[colorants] = inks.alpha;
  set_paint(color, paper.data(), colorants);
}

}  // namespace

Color make_color(PixelLayout layout, const void* record) {
  Color color{};
  std::memcpy(color.record, record, color_record_size(layout));
  switch (layout.kind) {
    case PixelKind::RGB8: set_rgb(color, load<Pixel_ARGB8>(record)); break;
    case PixelKind::RGB16: set_rgb(color, load<Pixel_ARGB16>(record)); break;
    case PixelKind::RGB8g:
      set_rgb(color, g_ConvertColorValue.decode(load<Color_sRGBA8>(record)));
      break;
    case PixelKind::DeviceN8: set_inks(color, load<DeviceNColor8>(record), layout.colorants); break;
    case PixelKind::DeviceN16:
      set_inks(color, load<DeviceNColor16>(record), layout.colorants);
      break;
  }
  return color;
}

Color white_color(PixelLayout layout) {
  static constexpr Pixel_ARGB16 all_ones{65535, 65535, 65535, 65535};  // White in 8 bits too.
  static constexpr DeviceNColor8 paper8{{}, 255, 255};
  static constexpr DeviceNColor16 paper16{{}, 65535, 255};
  if (!layout.device_n()) return make_color(layout, &all_ones);
  return layout.channel_size() == 1 ? make_color(layout, &paper8) : make_color(layout, &paper16);
}

uint32_t channel_mask_of(PixelFormat format) {
  const uint32_t s = format.selector;
  // The bound also keeps the shift within the mask.
  if (format.single_colorant()) return s < max_colorants ? 1u << s : 0;
  // Zero stands for all four process inks. Otherwise the four bits are reversed, as the selector's
  // bit 3 is colorant 0: 8 gives 1, and 3 gives 12.
  return s == 0 ? 15 : (s >> 3 & 1) | (s >> 1 & 2) | (s << 1 & 4) | (s << 3 & 8);
}
