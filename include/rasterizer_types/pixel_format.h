// How pixels, texels and colours lie in memory. Memory handed to the library is aligned to its
// channel type, strides included.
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

// Four process inks. Like a DeviceN framebuffer, premultiplied texels hold each colorant as the
// maximum less the premultiplied paper value: opaque bare paper is 0, nothing at all the maximum.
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

// A straight colour of a DeviceN framebuffer, in amounts of ink. A single colorant's amount is
// process[3].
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
  // AT8, AT16: the colorant. ACMYK: the inks that overprinting knocks out, cyan in bit 3; 0 is all.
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

// Every odd number is a DeviceN model; only DeviceNProcess takes colours of four process inks.
enum class ColorModel : uint8_t { RGB = 0, DeviceN = 1, DeviceNProcess = 3 };

// Gamma8, for RGB only, stores gamma-encoded bytes and computes in linear light.
enum class DepthKind : uint8_t { Bits8, Bits16, Gamma8 };

constexpr int min_colorants = 4;
constexpr int max_colorants = 31;

// Pixels are premultiplied and their rows packed: B, G, R, A, or the colorants and then alpha.
struct FrameBufferFormat {
  ColorModel color_model = ColorModel::RGB;
  DepthKind depth_kind = DepthKind::Bits8;
  uint8_t anti_aliasing = 0;  // Levels 0 to 4 take 1, 2, 4, 6 or 10 samples of each pixel.
  uint8_t channel_count = 0;  // Without alpha. RGB always has 3.
};
