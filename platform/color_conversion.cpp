/*
 * Fills the tables between gamma-encoded bytes and linear light, and premultiplies blocks of
 * pixels. `premultiplier` picks an instance of `premultiply` by format; that walks the rows by
 * their byte strides and hands each to the premultiply_row for its pixel type. Color_sRGBA8 has
 * its own overload, which goes through the tables of g_ConvertColorValue, so that object must be
 * constructed first. The other formats are scaled as they are stored.
 */
#include "platform/color_conversion.h"

#include <algorithm>
#include <cmath>
#include <type_traits>

#include "platform/channel.h"
#include "platform/lanes.h"

namespace {

constexpr int one = channel_max<int16_t>;

double decoded(double v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); }
double encoded(double v) {
  return v <= 0.0031308 ? v * 12.92 : 1.055 * std::pow(v, 1 / 2.4) - 0.055;
}

// Needs entries 0 to `one` filled in already. An index of 9000 then reads as 8192 does, and 65535,
// which is -1 as an int16_t, as 0.
void saturate_beyond_one(uint8_t (&table)[65536]) {
  std::fill(table + one + 1, table + 32768, table[one]);
  std::fill(table + 32768, table + 65536, table[0]);
}

// Each of these premultiplies `count` pixels of a row.

void premultiply_row(Color_sRGBA8* out, const Color_sRGBA8* in, int count) {
  for (int i = 0; i < count; ++i) {
    // The product is taken in linear light: white with alpha 128 gives 4112 of 8192, which encodes
    // to 188 and not 128.
    const auto [b, g, r, a] = g_ConvertColorValue.decode(in[i]);
    out[i] = g_ConvertColorValue.encode(
        {product<int16_t>(b, a), product<int16_t>(g, a), product<int16_t>(r, a), a});
  }
}

// One pixel at a time, its channels side by side. Of an ink, alpha scales the paper left bare.
template <class Pixel>
void premultiply_pixels(Pixel* out, const Pixel* in, int count) {
  using Channel = decltype(Pixel::a);
  constexpr uint16_t top = channel_max<Channel>;
  // Also the index of the alpha lane, so alpha must be a pixel's last channel.
  constexpr int16_t colors = sizeof(Pixel) / sizeof(Channel) - 1;
  const U16x8 alpha_lane = U16x8(I16x8{0, 1, 2, 3, 4, 5, 6, 7} == colors) & top;
  // Flipping all bits turns x into top - x. An ink of 55 leaves 200 bare; alpha 128 scales that to
  // 100, and flipped back it is stored as 155.
  const U16x8 flip = std::is_same_v<Pixel, T_Pixel_ARGB<Channel>> ? U16x8{} : alpha_lane ^ top;
  for (int i = 0; i < count; ++i) {
    const U8x16 given = load_bytes<U8x16>(reinterpret_cast<const uint8_t*>(in + i), sizeof(Pixel));
    // The alpha lane gets the full factor, so alpha itself comes through unchanged.
    const U16x8 factor = alpha_lane | uint16_t{in[i].a};
    const U16x8 scaled = top == 255 ? mul8(widen_low(given) ^ flip, factor) ^ flip
                                    : mul16(U16x8(given) ^ flip, factor) ^ flip;
    store_bytes(reinterpret_cast<uint8_t*>(out + i), sizeof(Pixel),
                top == 255 ? narrow(scaled, scaled) : U8x16(scaled));
  }
}

template <class Pixel>
void premultiply_row(Pixel* out, const Pixel* in, int count) {
  int i = 0;
  if constexpr (std::is_same_v<Pixel, Pixel_ARGB8>) {  // Four of these fill a register.
    for (; i + 4 <= count; i += 4) {
      const U16x8 four = load<U16x8>(in + i), blue_red = four & 255, green_alpha = four >> 8;
      // Each pixel's alpha is copied to both of its lanes. Its own lane is filled with 255 before
      // the product, which therefore gives alpha back.
      const U16x8 alpha = spread_odd(green_alpha), alpha_lanes = U16x8(U32x4{} + 0xFF0000);
      store(out + i, mul8(blue_red, alpha) | mul8(green_alpha | alpha_lanes, alpha) << 8);
    }
  }
  // Up to three pixels are left of an ARGB8 row; of other formats it is the whole row.
  premultiply_pixels(out + i, in + i, count - i);
}

template <class Pixel>
void premultiply(void* dst, ptrdiff_t dst_stride, const void* src, ptrdiff_t src_stride, int width,
                 int height) {
  for (int y = 0; y < height; ++y) {
    premultiply_row(
        reinterpret_cast<Pixel*>(static_cast<uint8_t*>(dst) + y * dst_stride),
        reinterpret_cast<const Pixel*>(static_cast<const uint8_t*>(src) + y * src_stride), width);
  }
}

}  // namespace

const ColorValueEncodingConverter g_ConvertColorValue;

ColorValueEncodingConverter::ColorValueEncodingConverter() {
  for (int byte = 0; byte < 256; ++byte) {
    encoded_to_linear[byte] = int16_t(std::lround(decoded(byte / 255.0) * one));
    alpha_to_linear[byte] = int16_t((byte * one + 127) / 255);
  }
  for (int linear = 0; linear <= one; ++linear) {
    linear_to_encoded[linear] = uint8_t(std::lround(encoded(double(linear) / one) * 255));
    // Adding half the divisor rounds to nearest, so that alpha 128, stored as 4112, comes back as
    // 128.
    linear_to_alpha[linear] = uint8_t((linear * 255 + one / 2) / one);
  }
  // Only after the loop, as both calls copy the entries at 0 and `one`.
  saturate_beyond_one(linear_to_encoded);
  saturate_beyond_one(linear_to_alpha);
}

using Converter = ColorValueEncodingConverter;
Converter::PreMul* const Converter::PreMul_ARGB8 = premultiply<Pixel_ARGB8>;
Converter::PreMul* const Converter::PreMul_ARGB16 = premultiply<Pixel_ARGB16>;
Converter::PreMul* const Converter::PreMul_ARGB8g = premultiply<Color_sRGBA8>;
Converter::PreMul* const Converter::PreMul_ACMYK8 = premultiply<Pixel_ACMYK8>;
Converter::PreMul* const Converter::PreMul_ACMYK16 = premultiply<Pixel_ACMYK16>;
Converter::PreMul* const Converter::PreMul_AT8 = premultiply<Pixel_AT8>;
Converter::PreMul* const Converter::PreMul_AT16 = premultiply<Pixel_AT16>;

Converter::PreMul* Converter::premultiplier(enumPixelFormat type) {
  switch (type) {
    case enumPixelFormat::ARGB8: return PreMul_ARGB8;
    case enumPixelFormat::ARGB16: return PreMul_ARGB16;
    case enumPixelFormat::sRGBA8: return PreMul_ARGB8g;
    case enumPixelFormat::ACMYK8: return PreMul_ACMYK8;
    case enumPixelFormat::ACMYK16: return PreMul_ACMYK16;
    case enumPixelFormat::AT8: return PreMul_AT8;
    case enumPixelFormat::AT16: return PreMul_AT16;
    default: return nullptr;
  }
}
