// How pixels, texels and colours lie in memory. With 16-bit channels, the addresses and strides
// that a host passes must be even. DeviceN is the colour model of print: a channel for each ink, or
// colorant. The first four are the process inks, cyan, magenta, yellow and black.
#pragma once

#include <cstdint>

template <class Channel>
struct T_Pixel_ARGB {
  Channel b, g, r, a;
};
using Pixel_ARGB8 = T_Pixel_ARGB<uint8_t>;
using Pixel_ARGB16 = T_Pixel_ARGB<uint16_t>;

// Gamma-encoded colour bytes and a plain alpha.
struct Color_sRGBA8 {
  uint8_t b, g, r, a;
};

// Linear light in 2.13 fixed point: 8192 is 1.0.
using Color_scRGBA16 = T_Pixel_ARGB<int16_t>;

// Four process inks. Opaque, a channel is the amount of ink. What is premultiplied, here and in a
// DeviceN image, is the paper left bare: a channel holds max - (max - ink) * alpha / max. So a
// transparent pixel has every ink at the maximum.
template <class Channel>
struct T_Pixel_ACMYK {
  Channel c, m, y, k, a;
};
using Pixel_ACMYK8 = T_Pixel_ACMYK<uint8_t>;
using Pixel_ACMYK16 = T_Pixel_ACMYK<uint16_t>;

// One ink, held in the same way; PixelFormat::selector says which.
template <class Channel>
struct T_Pixel_AT {
  Channel t, a;
};
using Pixel_AT8 = T_Pixel_AT<uint8_t>;
using Pixel_AT16 = T_Pixel_AT<uint16_t>;

// Selectors from here on mean the four process inks; smaller ones name one colorant.
constexpr uint8_t process_selector = 240;

// A colour for a DeviceN image, in amounts of ink, not premultiplied. With a selector below
// process_selector it is that one colorant, and process[3] is its amount.
// Under overprint a foreground colour replaces its one colorant, or those process inks that aren't
// 0. In vertex colours the selector's low four bits name the process inks to replace, cyan in
// bit 3: process_selector itself replaces none, and 255 all four.
template <class Channel>
struct DeviceNColor {
  Channel process[4];
  Channel alpha;
  uint8_t selector;
};
using DeviceNColor8 = DeviceNColor<uint8_t>;
using DeviceNColor16 = DeviceNColor<uint16_t>;

enum class enumPixelFormat : uint8_t {
  None,
  ARGB8,
  ARGB16,
  ACMYK8,
  ACMYK16,
  sRGBA8,
  Index1,  // Palette indices, for source images only. The leftmost pixel is the highest bit.
  Index8,
  Index16,
  AT8,
  AT16,
};

struct PixelFormat {
  enumPixelFormat type = enumPixelFormat::None;
  // For AT8 and AT16, the number of the colorant. For ACMYK, a bit for each ink that overprint
  // replaces, from cyan in bit 3 to black in bit 0; 0 means all four.
  uint8_t selector = 0;

  constexpr bool indexed() const {
    return type >= enumPixelFormat::Index1 && type <= enumPixelFormat::Index16;
  }
  constexpr bool single_colorant() const {
    return type == enumPixelFormat::AT8 || type == enumPixelFormat::AT16;
  }

  friend constexpr bool operator==(PixelFormat a, PixelFormat b) {
    return a.type == b.type && a.selector == b.selector;
  }
  friend constexpr bool operator!=(PixelFormat a, PixelFormat b) { return !(a == b); }
};

// 0 for Index1 and for numbers that name no format.
constexpr int GetSizeOfPixelInBytes(enumPixelFormat type) {
  switch (type) {
    case enumPixelFormat::ARGB8: return sizeof(Pixel_ARGB8);
    case enumPixelFormat::ARGB16: return sizeof(Pixel_ARGB16);
    case enumPixelFormat::ACMYK8: return sizeof(Pixel_ACMYK8);
    case enumPixelFormat::ACMYK16: return sizeof(Pixel_ACMYK16);
    case enumPixelFormat::sRGBA8: return sizeof(Color_sRGBA8);
    case enumPixelFormat::Index8: return sizeof(uint8_t);
    case enumPixelFormat::Index16: return sizeof(uint16_t);
    case enumPixelFormat::AT8: return sizeof(Pixel_AT8);
    case enumPixelFormat::AT16: return sizeof(Pixel_AT16);
    default: return 0;
  }
}

// Every odd number is a DeviceN model. Only DeviceNProcess takes colours and textures of four
// process inks; DrawImage takes ACMYK images in DeviceN too.
enum class ColorModel : uint8_t { RGB = 0, DeviceN = 1, DeviceNProcess = 3 };

// Gamma8, for RGB only, stores gamma-encoded bytes and computes in linear light.
enum class DepthKind : uint8_t { Bits8, Bits16, Gamma8 };

constexpr int min_colorants = 4;
constexpr int max_colorants = 31;

// The format of the attached memory. A pixel is B, G, R, A, or the colorants and then alpha, and is
// premultiplied. Rows run from the top down, with no gaps between them.
struct FrameBufferFormat {
  ColorModel color_model = ColorModel::RGB;
  DepthKind depth_kind = DepthKind::Bits8;
  uint8_t anti_aliasing = 0;  // Levels 0 to 4 take 1, 2, 4, 6 or 10 samples of each pixel.
  uint8_t channel_count = 0;  // The number of inks, without alpha. RGB ignores it.
};
