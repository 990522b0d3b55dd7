#include "platform/color_conversion.h"

#include <algorithm>
#include <cmath>

#include "platform/channel.h"

namespace {

constexpr int one = channel_max<int16_t>;

double decoded(double v) { return v <= 0.04045 ? v / 12.92 : std::pow((v + 0.055) / 1.055, 2.4); }
double encoded(double v) {
  return v <= 0.0031308 ? v * 12.92 : 1.055 * std::pow(v, 1 / 2.4) - 0.055;
}

void saturate_beyond_one(uint8_t (&table)[65536]) {
  std::fill(table + one + 1, table + 32768, table[one]);
  std::fill(table + 32768, table + 65536, table[0]);
}

template <class Channel>
T_Pixel_ARGB<Channel> premultiplied(T_Pixel_ARGB<Channel> p) {
  return {product<Channel>(p.b, p.a), product<Channel>(p.g, p.a), product<Channel>(p.r, p.a), p.a};
}

Color_sRGBA8 premultiplied(Color_sRGBA8 p) {
  return g_ConvertColorValue.encode(premultiplied(g_ConvertColorValue.decode(p)));
}

// It is the paper left bare by the ink that alpha scales.
template <class Channel>
Channel premultiplied_ink(Channel ink, Channel alpha) {
  return channel_max<Channel> - product<Channel>(channel_max<Channel> - ink, alpha);
}

template <class Channel>
T_Pixel_ACMYK<Channel> premultiplied(T_Pixel_ACMYK<Channel> p) {
  return {premultiplied_ink(p.c, p.a), premultiplied_ink(p.m, p.a), premultiplied_ink(p.y, p.a),
          premultiplied_ink(p.k, p.a), p.a};
}

template <class Channel>
T_Pixel_AT<Channel> premultiplied(T_Pixel_AT<Channel> p) {
  return {premultiplied_ink(p.t, p.a), p.a};
}

template <class Pixel>
void premultiply(void* dst, ptrdiff_t dst_stride, const void* src, ptrdiff_t src_stride, int width,
                 int height) {
  for (int y = 0; y < height; ++y) {
    auto* out = reinterpret_cast<Pixel*>(static_cast<uint8_t*>(dst) + y * dst_stride);
    auto* in = reinterpret_cast<const Pixel*>(static_cast<const uint8_t*>(src) + y * src_stride);
    std::transform(in, in + width, out, [](Pixel p) { return premultiplied(p); });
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
    linear_to_alpha[linear] = uint8_t((linear * 255 + one / 2) / one);
  }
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
