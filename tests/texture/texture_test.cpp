// Creating and filling textures, their mip levels, and gradients.
#include <algorithm>
#include <climits>
#include <cmath>

#include "tests/texture/texel_kinds.h"

namespace texture_test {
namespace {

// Holds both level limits at one level and puts pixel centres on texel centres, so Nearest returns
// the level's samples unchanged. The texture keeps these settings afterwards.
Values read_level(Texture_SW& texture, const Kind& kind, int level, PointI size) {
  texture.min_level = texture.max_level = level;
  texture.min_filter = texture.mag_filter = TextureFilter::Nearest;
  const SourceUnit unit = mapped(texture, {1.0 / size.x, 0, 0, 0, 1.0 / size.y, 0});
  Values texels;
  for (int y = 0; y < size.y; ++y)
    for (int value : kind.fetch(unit, 0, y, size.x)) texels.push_back(value);
  return texels;
}

TEST(Texture, FactoriesRefuseWhatNoTextureCanBe) {
  const float focus = 0;
  // Large enough for 2049 colours, so that count is refused for being too high and not for lack of
  // data.
  const Bytes ramp(2049 * 4);
  for (int type : {0, 6, 7, 8, 11}) EXPECT_FALSE(CreateImageTexture({enumPixelFormat(type)}));
  for (PointI size : {PointI{0, 1}, {1, -1}, {8193, 1}})
    EXPECT_FALSE(CreateTextureForFormat(size, argb8.format(), true));
  // The first two pairs have a mode that does not exist, the others a count just outside 2 to
  // 2048.
  for (auto [mode, count] : {std::pair{0, 2}, {3, 2}, {1, 1}, {2, 2049}})
    EXPECT_FALSE(
        MakeGradientTexture(argb8.format(), GradientMode(mode), &focus, ramp.data(), count));
  EXPECT_FALSE(MakeGradientTexture(argb8.format(), GradientMode::Radial, nullptr, ramp.data(), 2));
  EXPECT_FALSE(CreateImageTexture(argb8.format())->SetGradientFocus(&focus));
}

TEST(Texture, WhatWasNeverUploadedIsTransparent) {
  for (const Kind& kind : kinds) {
    const auto texture = CreateTextureForFormat({3, 1}, kind.format(), true);
    texture->user_matrix = {1 / 3.0, 0, 0, 0, 1, 0};
    texture->mag_filter = TextureFilter::Nearest;
    texture->wrap_u = WrapMode::Border;
    // Zeros are expected in the samples of inks too, where a zero from the caller would have
    // become full light. The five pixels show three texels and two columns of border.
    Values expected(5 * kind.channels);
    EXPECT_EQ(kind.fetch(unit_of(*texture), 0, 0, 5), expected);
    EXPECT_FALSE(texture->GetImage(nullptr, 0));

    const Values texel(kind.channels, kind.caller_max());
    ASSERT_TRUE(upload(*texture, kind, {1, 0}, {1, 1}, texel));
    // Only the second pixel changes; the texels around the upload remain transparent.
    std::copy_n(kind.stored(texel).begin(), kind.channels, &expected[kind.channels]);
    EXPECT_EQ(kind.fetch(unit_of(*texture), 0, 0, 5), expected);
    EXPECT_EQ(texture->mag_filter, TextureFilter::Nearest);
    EXPECT_FALSE(texture->draws_opaque());
  }
}

TEST(Texture, UploadsAreClippedOrRefused) {
  const auto texture = make_texture(argb8, {2, 2}, greys({1, 2, 3, 4}));
  // With a stride of 8 bytes the first row is 8 and 0, and the second starts with 9. There is no
  // fourth pixel, so only the clipped part may be read.
  const Bytes pixels = argb8.pack(greys({8, 0, 9}));
  const PixelFormat own = argb8.format(), indexed{enumPixelFormat::Index8};
  const SourceImage image{pixels.data(), 8, own, own};
  for (PointI position : {PointI{-1, 0}, {0, INT_MIN}, {2, 0}, {0, INT_MAX}})
    EXPECT_FALSE(texture->SetSubImage(position, {1, 1}, image));
  for (const SourceImage& refused : {SourceImage{pixels.data(), 8, argb16.format(), {}},
                                     {pixels.data(), 8, own, argb16.format()},
                                     {pixels.data(), 8, own, {own.type, 1}},
                                     {pixels.data(), 8, own, indexed, nullptr, 2},
                                     {pixels.data(), 8, own, indexed, pixels.data(), 0}}) {
    EXPECT_FALSE(texture->SetSubImage({}, {1, 1}, refused));
    testing::internal::CaptureStderr();
    EXPECT_FALSE(texture->InitImage({0, 0, 1, 1}, nullptr, refused));
    // The message belongs to a source format that does not fit. A wrong format for the texture, or
    // an index format without a usable palette, is refused silently.
    EXPECT_EQ(
        testing::internal::GetCapturedStderr().find("Invalid pixel format") != std::string::npos,
        refused.format == own && refused.source_format != indexed);
  }
  // A negative width leaves nothing to copy, which counts as success.
  EXPECT_TRUE(texture->SetSubImage({}, {INT_MIN, 5}, image));
  // Clipped to the right column, which receives 8 and 9. The position plus INT_MAX would not fit
  // in an int.
  EXPECT_TRUE(texture->SetSubImage({1, 0}, {INT_MAX, INT_MAX}, image));
  EXPECT_EQ(read_level(*texture, argb8, 0, {2, 2}), greys({1, 8, 3, 9}));
}

TEST(Texture, DrawsOpaqueOnlyWhileEverySampleIs) {
  for (const Kind& kind : kinds) {
    const Values solid(11 * kind.channels, kind.caller_max());
    const auto texture = make_texture(kind, {11, 1}, solid);
    for (int x = 0; x < 11; ++x) {
      Values texels = solid;
      // Lowers the last channel of texel x, its alpha, to one below opaque.
      --texels[(x + 1) * kind.channels - 1];
      upload(*texture, kind, {}, {11, 1}, texels);
      // For x = 0 this covers the flawed texel, and the answer must still be false: opacity
      // returns only with an upload of the whole texture.
      upload(*texture, kind, {}, {1, 1}, solid);
      EXPECT_FALSE(texture->draws_opaque());
      upload(*texture, kind, {}, {11, 1}, solid);
      upload(*texture, kind, {}, {1, 1}, solid);
      EXPECT_TRUE(texture->draws_opaque());
    }
    // The border now shows, and its initial colour is not opaque.
    texture->wrap_v = WrapMode::Border;
    EXPECT_FALSE(texture->draws_opaque());

    Values border(kind.channels, 10);
    border.back() = kind.caller_max();
    texture->SetBorderColor(kind.pack(border).data());
    EXPECT_TRUE(texture->draws_opaque());
    Bytes read(kind.channels * kind.caller_bytes);
    texture->GetBorderColor(read.data());
    EXPECT_EQ(read, kind.pack(border));
  }
}

TEST(Texture, AnotherSizeStartsAfresh) {
  const auto texture = make_texture(argb8, {2, 1}, greys({1, 2}), true);
  // The same size keeps the texels, and so does the refused size after it.
  ASSERT_TRUE(texture->SetSize({2, 1}));
  EXPECT_FALSE(texture->SetSize({8193, 1}));
  EXPECT_EQ(read_level(*texture, argb8, 0, {2, 1}), greys({1, 2}));

  ASSERT_TRUE(texture->SetSize({8192, 2}));
  // 8192 halves 13 times to reach 1. read_level() had set the limits to 0 and the filters to
  // Nearest, so a new size must reset them.
  EXPECT_EQ(texture->max_level, 13);
  EXPECT_EQ(texture->mag_filter, TextureFilter::Bilinear);
  EXPECT_EQ(argb8.fetch(unit_of(*texture), 0, 0, 1), greys({0}));
  upload(*texture, argb8, {}, {8192, 2}, Values(8192 * 2 * 4, 99));
  EXPECT_EQ(read_level(*texture, argb8, 13, {1, 1}), greys({99}));
}

// Hands each source texel's shares to the texels of the next level.
Values reduced(const Kind& kind, const Values& texels, PointI from, PointI to) {
  // Texel i of n covers i * m / n to (i + 1) * m / n of the m new ones. From 5 to 2, texel 2
  // covers 0.8 to 1.2 and gives 0.2 to each side. As m is at most n, it touches no more than two.
  const auto shares = [](int i, int n, int m) {
    const float scale = float(m) / n, begin = i * scale, end = (i + 1) * scale;
    const int low = std::floor(begin), high = std::ceil(end) - 1;
    using Shares = std::vector<std::pair<int, float>>;
    // Rounding can put the end of the last texel above m, and high would then be one past the new
    // row.
    if (low == high || i == n - 1) return Shares{{low, scale}};
    return Shares{{low, high - begin}, {high, end - high}};
  };
  std::vector<float> sums(to.x * to.y * kind.channels);
  for (int j = 0; j < from.y; ++j)
    for (auto [y, wy] : shares(j, from.y, to.y))
      for (int i = 0; i < from.x; ++i) {
        const auto columns = shares(i, from.x, to.x);
        for (auto [x, wx] : columns)
          for (int k = 0; k < kind.channels; ++k) {
            const float v = texels[(j * from.x + i) * kind.channels + k];
            // The grouping of the factors matters, as float products round differently in another
            // order and the levels are compared for equality.
            sums[(y * to.x + x) * kind.channels + k] +=
                columns.size() == 1 ? v * (wy * wx) : v * wy * wx;
          }
      }
  Values level;
  // Rounded weights can add up to a little over 1, which would carry a full channel past its
  // maximum.
  for (float sum : sums) level.push_back(std::min(int(sum + 0.5), kind.sample_max()));
  return level;
}

TEST(TextureMipLevels, EveryLevelIsTheAreaMeanOfTheOneBefore) {
  std::mt19937 random(4);
  for (const Kind& kind : kinds)
    for (PointI size : {PointI{5, 3}, {1, 8}, {16, 1}, {14, 12}, {23, 47}, {1001, 7}}) {
      Values texels = kind.random_texels(size.x * size.y, random);
      const auto texture = make_texture(kind, size, texels, true);
      // Levels average the converted samples, not the caller's values, so the conversion comes
      // first.
      texels = kind.stored(texels);
      int level = 0;
      while (size != PointI{1, 1}) {
        const PointI next{std::max(size.x / 2, 1), std::max(size.y / 2, 1)};
        // Starts from the rounded level before, not from level 0, so rounding errors build up as
        // they do in the texture.
        texels = reduced(kind, texels, size, next);
        size = next;
        ASSERT_EQ(read_level(*texture, kind, ++level, size), texels)
            << int(kind.type) << ", " << size.x << " by " << size.y;
      }
      EXPECT_EQ(texture->last_level, level);
    }
}

TEST(TextureMipLevels, WhiteStaysWhiteAndOpaque) {
  const auto texture = make_texture(argb16, {2047, 3}, Values(2047 * 3 * 4, 65535), true);
  const Values level = read_level(*texture, argb16, 1, {1023, 1});
  // Colours may lose a little to float rounding, but alpha may not, or a solid texture would turn
  // slightly transparent.
  for (size_t i = 0; i < level.size(); ++i) ASSERT_GE(level[i], i % 4 == 3 ? 65535 : 65500);
}

TEST(TextureMipLevels, TheFootprintChoosesTheLevelAndUploadsRenewIt) {
  const auto texture = make_texture(argb8, {4, 1}, greys({0, 40, 100, 200}), true);
  texture->mag_filter = texture->min_filter = TextureFilter::Nearest;
  const auto first_texel = [&](double step) {
    // The offset cancels half a pixel's step, so pixel 0 is sampled at 0 for every step and only
    // the level varies.
    return argb8.fetch(mapped(*texture, {step / 4, 0, -step / 8, 0, 0, 0}), 0, 0, 1)[0];
  };
  // The levels hold 0 40 100 200, then 20 150, then 85. The level is the rounded log2 of the step,
  // so it changes at 2^0.5 = 1.414 and 2^1.5 = 2.828, and it stops at the last one.
  for (auto [step, expected] :
       {std::pair{0.1, 0}, {1.41, 0}, {1.42, 20}, {2.82, 20}, {2.83, 85}, {1e9, 85}})
    EXPECT_EQ(first_texel(step), expected) << step;
  upload(*texture, argb8, {}, {1, 1}, greys({40}));
  // The new 40 turns the levels into 40 150 and 95. The matrix is still that of the step 1e9.
  EXPECT_EQ(argb8.fetch(unit_of(*texture), 0, 0, 1)[0], 95);
  texture->max_level = 1;
  texture->min_filter = TextureFilter::Bilinear;
  EXPECT_EQ(first_texel(4), 95);  // Between the two texels of level 1.
  texture->wrap_u = WrapMode::Clamp;
  // 0.625 of level 1 lies three quarters of the way between its two centres: 0.25 * 40 + 0.75 *
  // 150 = 122.5, rounded up.
  EXPECT_EQ(argb8.fetch(mapped(*texture, {1, 0, 0.125, 0, 0, 0}), 0, 0, 1)[0], 123);
}

TEST(Gradient, RampsAreLookedUpByDistance) {
  std::mt19937 random(5);
  const Affine m{1 / 64.0, 1 / 256.0, -1.25, -1 / 256.0, 1 / 64.0, 0.125};
  for (const Kind& kind : kinds)
    for (auto [mode, count] : {std::pair{GradientMode::Radial, 2},
                               {GradientMode::Radial, 2048},
                               {GradientMode::Rectangular, 5}}) {
      const Values ramp = kind.random_texels(count, random), stored = kind.stored(ramp);
      const float start = 0.9f;
      // The packed bytes are gone after this statement, so the texture needs a copy of the ramp.
      const auto texture =
          MakeGradientTexture(kind.format(), mode, &start, kind.pack(ramp).data(), count);
      // Called for the matrix alone; each focus below has to take effect without another reset of
      // the setup.
      mapped(*texture, m);
      // The second number is the focus that results: a negative one becomes 0, and 1 is held just
      // below, since 1 / (1 - focus) would be infinite.
      for (auto [given, focus] : {std::pair{-0.5f, 0.0f}, {0.3f, 0.3f}, {1.0f, 0.99999899f}}) {
        ASSERT_TRUE(texture->SetGradientFocus(&given));
        Values expected;
        for (int x = 0; x < 170; ++x) {
          const PointD p = m({x + 0.5, 3.5});
          const double r = mode == GradientMode::Radial ? std::sqrt(p.x * p.x + p.y * p.y)
                                                        : std::max(std::abs(p.x), std::abs(p.y));
          const double scale = 1 / (1 - focus);
          // Counts 1024ths of the way from one ramp colour to the next, cut off and not rounded.
          // Distances inside the focus give 0, and those beyond 1 the last colour.
          const int i = std::clamp(r * scale - scale * focus, 0.0, 1.0) * ((count - 1) * 1024);
          for (int k = 0; k < kind.channels; ++k) {
            const int c0 = stored[i / 1024 * kind.channels + k];
            // Rounding up keeps the end of the ramp in range: with two colours and i = 1024, both
            // lookups give colour 1.
            const int c1 = stored[(i + 1023) / 1024 * kind.channels + k];
            expected.push_back((c0 * 1024 + 512 + (c1 - c0) * (i % 1024)) >> 10);
          }
        }
        ASSERT_EQ(kind.fetch(unit_of(*texture), 0, 3, 170), expected) << int(kind.type);
      }
    }
}

}  // namespace
}  // namespace texture_test
