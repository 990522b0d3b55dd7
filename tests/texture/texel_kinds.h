// Texels of any format as plain lists of numbers, for tests that run over all seven.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "platform/color_conversion.h"
#include "texture/texture.h"

namespace texture_test {

using Values = std::vector<int>;
using Bytes = std::vector<uint8_t>;

// How a format looks to the caller and in fetched samples. Tests hold texels as the caller's
// values, one int for each channel, and stored() turns them into the samples to expect.
struct Kind {
  enumPixelFormat type;
  int channels, caller_bytes, sample_bytes;  // The bytes are those of one channel.
  bool inks;

  PixelFormat format() const { return {type}; }
  int caller_max() const { return caller_bytes == 1 ? 255 : 65535; }
  // Samples of sRGBA8 are linear and reach 8192, so they need two bytes although the caller's
  // values take one.
  int sample_max() const { return type == enumPixelFormat::sRGBA8 ? 8192 : caller_max(); }

  // Copies the low bytes of each int, which relies on a little-endian machine.
  Bytes pack(const Values& values) const {
    Bytes bytes(values.size() * caller_bytes);
    for (size_t i = 0; i < values.size(); ++i)
      std::memcpy(&bytes[i * caller_bytes], &values[i], caller_bytes);
    return bytes;
  }

  Values random_texels(int count, std::mt19937& random) const {
    Values values(count * channels);
    // The remainder stays below the maximum, so exactly the other branch, one value in four,
    // supplies full and opaque channels.
    for (int& value : values) value = random() % 4 ? random() % caller_max() : caller_max();
    return values;
  }

  int decoded(int value, int channel) const {
    if (type != enumPixelFormat::sRGBA8) return value;
    return channel == 3 ? g_ConvertColorValue.alpha_to_linear[value]
                        : g_ConvertColorValue.encoded_to_linear[value];
  }
  // The last channel is alpha and stays; the others turn from ink into light, such as 200 into 55
  // with 8 bits.
  int complemented(int value, int channel) const {
    return inks && channel + 1 < channels ? caller_max() - value : value;
  }
  Values stored(Values values) const {
    for (size_t i = 0; i < values.size(); ++i)
      values[i] = complemented(decoded(values[i], i % channels), i % channels);
    return values;
  }

  // The channels that count, of `count` samples fetched into a buffer of just that size.
  Values fetch(const SourceUnit& unit, int x, int y, int count,
               int stepped_from = SampleRun::unstepped) const {
    // Samples of ink formats are five channels wide with alpha last. The two channels of AT8 are
    // at places 3 and 4, and the places before them are not compared.
    const int width = inks ? 5 : 4;
    // A write past the last sample leaves the buffer, where a sanitizer can see it. The fill keeps
    // bytes that were never written from passing as zeros.
    Bytes samples(count * width * sample_bytes, 0xA5);
    unit.fetch_span(unit.source, samples.data(), {x, y, count, stepped_from});
    Values values(count * channels);
    for (size_t i = 0; i < values.size(); ++i) {
      const size_t place = i / channels * width + width - channels + i % channels;
      std::memcpy(&values[i], &samples[place * sample_bytes], sample_bytes);
    }
    return values;
  }
};

inline constexpr Kind argb8{enumPixelFormat::ARGB8, 4, 1, 1, false};
inline constexpr Kind argb16{enumPixelFormat::ARGB16, 4, 2, 2, false};
inline constexpr Kind srgba8{enumPixelFormat::sRGBA8, 4, 1, 2, false};
inline constexpr Kind acmyk8{enumPixelFormat::ACMYK8, 5, 1, 1, true};
inline constexpr Kind acmyk16{enumPixelFormat::ACMYK16, 5, 2, 2, true};
inline constexpr Kind at8{enumPixelFormat::AT8, 2, 1, 1, true};
inline constexpr Kind at16{enumPixelFormat::AT16, 2, 2, 2, true};
inline constexpr Kind kinds[] = {argb8, argb16, srgba8, acmyk8, acmyk16, at8, at16};

inline bool upload(Texture_SW& texture, const Kind& kind, PointI position, PointI size,
                   const Values& texels) {
  // Freed on return, so the texture cannot go on reading from it.
  const Bytes bytes = kind.pack(texels);
  return texture.SetSubImage(
      position, size,
      {bytes.data(), size.x * kind.channels * kind.caller_bytes, kind.format(), {}});
}

// A failed upload is reported with EXPECT, as ASSERT needs a function that returns void.
inline std::unique_ptr<Texture_SW> make_texture(const Kind& kind, PointI size, const Values& texels,
                                                bool mip_levels = false) {
  auto texture = CreateTextureForFormat(size, kind.format(), mip_levels);
  EXPECT_TRUE(upload(*texture, kind, {}, size, texels));
  return texture;
}

// All textures share their kept taps, as a rasterizer's do.
inline SourceUnit unit_of(Texture_SW& texture) {
  // Lives through all tests, so taps kept for one texture must not be taken for those of another.
  static sampling::KeptTaps kept_taps;
  return texture.GetFetchFunctions(kept_taps);
}

inline SourceUnit mapped(Texture_SW& texture, const Affine& matrix) {
  texture.user_matrix = matrix;
  // Has the next setup start from the matrix, which also discards a triangle's mapping.
  texture.setup_valid = false;
  return unit_of(texture);
}

// Four-channel texels with the same value in every channel.
inline Values greys(const Values& levels) {
  Values texels;
  for (int level : levels) texels.insert(texels.end(), 4, level);
  return texels;
}

}  // namespace texture_test
