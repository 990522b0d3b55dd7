// Images: one to one, resampled and minified.

#include "tests/host/host.h"

namespace {

using Type = enumPixelFormat;

// Passes the colours in the host's own texel format, tightly packed and without a palette, and
// hands back DrawImage's answer.
bool draw(Host& host, const RectD& dst, const RectI& src, PointI size,
          const std::vector<Rgba>& pixels, bool premultiplied = true) {
  return host->DrawImage(dst, src, size, host.texels(pixels).data(), size.x * host.texel_size(),
                         premultiplied, host.texel_format(), {}, nullptr, 0);
}

// Black in the top left corner; neighbours in a row or a column differ.
std::vector<Rgba> checker(int side) {
  std::vector<Rgba> pixels;
  for (int i = 0; i < side * side; ++i) pixels.push_back((i % side + i / side) % 2 ? white : black);
  return pixels;
}

TEST(Images, LandWhereTheyShouldAndAreCutToWhatExists) {
  // The image is red, green, blue above white, white, red. A source reaching outside it paints
  // nothing there but keeps its scale: from -2 to 4 over six pixels, the image starts at pixel 2.
  // A destination whose x0 exceeds its x1 mirrors.
  const struct {
    RectD dst;
    RectI src;
    const char* expected;
  } cases[] = {
      {{1, 0, 4, 2}, {0, 0, 3, 2}, ".RGB.. .WWR.."},
      {{-1, 1, 1, 3}, {1, 0, 3, 2}, "...... B....."},
      {{0, 0, 6, 2}, {-2, 1, 4, 3}, "..WWR. ......"},
      {{0, 0, 4, 2}, {1, 0, 3, 1}, "GGBB.. GGBB.."},
      {{0, 0, 6, 2}, {-1, 0, 2, 1}, "..RRGG ..RRGG"},
      {{0, 0, 6, 2}, {0, -1, 3, 1}, "...... RRGGBB"},
      {{0, 0, 3, 2}, {0, 1, 3, 2}, "WWR... WWR..."},
      {{0, 0, 6, 2}, {0, 1, 3, 3}, "WWWWRR ......"},
      {{3, 0, 0, 2}, {0, 0, 3, 2}, "BGR... RWW..."},
      {{0, 0, 6, 2}, {3, 0, 9, 2}, "...... ......"},
  };
  for_all_formats([&](FrameBufferFormat format) {
    for (const auto& [dst, src, expected] : cases) {
      // The colours are opaque, so being premultiplied or not must make no difference.
      for (bool premultiplied : {true, false}) {
        Host host({6, 2}, format);
        host->SetImageFilters(TextureFilter::Bilinear, TextureFilter::Nearest);  // None shrinks.
        EXPECT_TRUE(
            draw(host, dst, src, {3, 2}, {red, green, blue, white, white, red}, premultiplied));
        EXPECT_EQ(host.picture(), expected);
      }
    }
  });
}

// Every third row of pixels has its centres exactly between two rows of the image.
TEST(Images, AZoomOfOneAndAHalfGivesAnEvenPattern) {
  for (int level : {0, 4}) {
    Host host({60, 60}, at_level(rgb8, level));
    draw(host, {0, 0, 60, 60}, {0, 0, 40, 40}, {40, 40}, checker(40));
    // Lengths of the runs of equal rows, one digit each. The centre of row 1 falls on 1.5 / 1.5 =
    // 1, the border between image rows 0 and 1, and must go to the latter; row 2 is in it as well,
    // which gives one row, then two. If ties went now up, now down, the pattern would break.
    std::string heights = "1";
    for (int y = 1; y < 60; ++y) {
      if (host.at(0, y) != host.at(0, y - 1)) heights += '0';
      ++heights.back();
    }
    EXPECT_EQ(heights, "1212121212121212121212121212121212121212") << "level " << level;
  }
}

TEST(Images, LongRowsOfInksArriveAsTheyAre) {
  for (FrameBufferFormat format : {cmyk8, inks16}) {
    std::vector<Rgba> row(43);
    // No two pixels are alike, so a shifted or repeated one shows, and 43 is prime, so copying in
    // groups leaves a remainder. The colours stay below alpha, as premultiplied ones must.
    for (int x = 0; x < 43; ++x) row[x] = {x, 2 * x, 100 - x, 200 + x};
    Host host({43, 1}, format);
    host->SetBlendOp(BlendOp::copy);
    draw(host, {0, 0, 43, 1}, {0, 0, 43, 1}, {43, 1}, row);
    for (int x = 0; x < 43; ++x) EXPECT_EQ(host.at(x, 0), row[x]);
  }
}

TEST(Images, TurnWithTheTransformAndLeaveTheStagesAlone) {
  Host host({3, 2}, at_level(rgb8, 4));
  host.texture({1, 1}, {blue});
  host->SetActiveTextureStage(1);
  host.texture({1, 2}, {white, nothing});
  host->SetTextureCombineMode(CombineMode::combine_modulate);
  host->SetTransform({0, -1, 1, 1, 0, 0});
  EXPECT_TRUE(draw(host, {0, 0, 2, 1}, {0, 0, 2, 1}, {2, 1}, {red, green}));
  // The transform maps (x, y) to (1 - y, x), so this covers column 2 in both rows. Blue from stage
  // 0 times white above and nothing below leaves blue and black, provided DrawImage has kept both
  // stages and the active one.
  host->FillRectangle({0, -2, 2, -1});
  EXPECT_EQ(host.picture(), "R.B G..");
}

TEST(Images, StraightPixelsAndPalettesArePremultiplied) {
  const Pixel_ARGB8 palette[] = {{0, 0, 255, 128}, {0, 255, 0, 255}};
  // The source starts at pixel 8, the second byte of the bitmap, where 0x40 gives the indices 0
  // and 1. The last of the bytes, 200, lies beyond the palette of two and must paint nothing.
  const uint8_t bits[] = {0x00, 0x40}, bytes[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 200};
  Host host({3, 3});
  EXPECT_TRUE(host->DrawImage({0, 0, 2, 1}, {0, 0, 2, 1}, {2, 1}, palette, 0, false, {Type::ARGB8},
                              {}, nullptr, 0));
  EXPECT_TRUE(host->DrawImage({0, 1, 2, 2}, {8, 0, 10, 1}, {16, 1}, bits, 0, false, {Type::ARGB8},
                              {Type::Index1}, palette, 2));
  EXPECT_TRUE(host->DrawImage({0, 2, 3, 3}, {8, 0, 11, 1}, {11, 1}, bytes, 0, false, {Type::ARGB8},
                              {Type::Index8}, palette, 2));
  EXPECT_EQ(host.picture(), "?G. ?G. ?G.");
  for (int y : {0, 1, 2}) EXPECT_EQ(host.at(0, y), (Rgba{128, 0, 0, 255}));
}

TEST(Images, MinifiedOnesAreAveragedWhateverCameBefore) {
  std::unique_ptr<Rasterizer> used;
  for_all_formats(
      [&](FrameBufferFormat format) {
        Host host({1, 1}, format);
        if (used) {
          // The rasterizer of the previous format is used again, so that anything it has left from
          // larger images or other pixel sizes would show. The memory it was attached to went away
          // with its host, so Attach has to come before any drawing.
          host.rasterizer = std::move(used);
          host->Attach(host.memory.data(), {1, 1}, format);
          host.in_clip_mode([&] { host->ResetClipMask(ClipReset::Everything); });
        }
        for (int side : {8192, 8}) {
          std::vector<Rgba> stripes(side, black);
          for (int x = 0; x < side; x += 2) stripes[x] = white;
          host->SetTransform({1.0 / side, 0, 0, 0, 1, 0});
          host.clear(red);
          EXPECT_TRUE(draw(host, {0, 0, double(side), 1}, {0, 0, side, 1}, {side, 1}, stripes));
          // Half the stripes are white. Averaged as light, that is 188 in sRGB bytes and 128 in
          // linear ones. The red underneath has no green, so incomplete cover would lower the
          // value.
          EXPECT_NEAR(host.at(0, 0)[1], format.depth_kind == DepthKind::Gamma8 ? 188 : 128, 1);
        }
        used = std::move(host.rasterizer);
      },
      {0});
}

TEST(Images, ATurnedOneThatIsFlippedOnceIsAveraged) {
  for (RectD dst : {RectD{4, -4, -4, 4}, {-4, 4, 4, -4}}) {
    Host host({1, 1});
    host->RotateTransform(0.5);
    // The board shrinks to an eighth, with either x or y reversed by the destination. Picking
    // single pixels would give 0 or 255 instead of the mean.
    EXPECT_TRUE(draw(host, dst, {0, 0, 64, 64}, {64, 64}, checker(64)));
    EXPECT_NEAR(host.at(0, 0)[1], 128, 1);
  }
}

TEST(Images, AMinifiedOneOfOddSizeKeepsItsPlace) {
  std::vector<Rgba> ends(255, black);
  std::fill_n(ends.begin(), 16, white);
  std::fill_n(ends.rbegin(), 16, white);
  Host host({16, 1});
  host->ScaleTransform(16 / 255.0, 1);
  draw(host, {0, 0, 255, 1}, {0, 0, 255, 1}, {255, 1}, ends);
  // The 16 white pixels at either end shrink to about one pixel. An image out of place would
  // brighten the pixel next to one of the ends.
  EXPECT_EQ(host.picture(), "?..............?");
}

TEST(Images, EachFilterServesItsOwnScale) {
  using F = TextureFilter;
  for (const auto& [minified, magnified] :
       {std::pair{F::Nearest, F::Bilinear}, {F::Bilinear, F::Nearest}}) {
    Host host({4, 2});
    host->SetImageFilters(minified, magnified);
    draw(host, {0, 0, 4, 1}, {0, 0, 2, 1}, {2, 1}, {red, green});
    host->SetTransform({0.25, 0, 0.25, 0, 1, 1});
    // Shrunk to a quarter and moved by a quarter pixel, so pixel 1 spans the source from 3 to 7,
    // one red and three blue. Averaging mixes them, while the nearest to its centre, at 5, is
    // blue.
    draw(host, {0, 0, 8, 1}, {0, 0, 8, 1}, {8, 1}, {red, red, red, red, blue, blue, blue, blue});
    EXPECT_EQ(host.picture(), magnified == F::Bilinear ? "R??G RB.." : "RRGG R?..");
  }
}

TEST(Images, AMinifiedBitmapMayStartWithinAByte) {
  const Pixel_ARGB8 palette[] = {{0, 0, 0, 255}, {255, 255, 255, 255}};
  const uint8_t bits[] = {0x00, 0x1E, 0x00, 0x00};
  Host host({2, 1});
  host->ScaleTransform(0.25, 1);
  // In the second byte, 0x1E sets the pixels 11 to 14, exactly the first four of the source. A
  // start that is off by one would mix black into the first pixel and give '?'.
  EXPECT_TRUE(host->DrawImage({0, 0, 8, 1}, {11, 0, 19, 1}, {32, 1}, bits, 0, true, {Type::ARGB8},
                              {Type::Index1}, palette, 2));
  EXPECT_EQ(host.picture(), "W.");
}

TEST(Images, RefusalsAreReported) {
  Host host({1, 1});
  const Bytes pixel = host.texels({red});
  // Expects the refusal itself and returns what was written to stderr, so the caller can tell
  // refusals with a message from silent ones.
  const auto report = [&](RectI src, PixelFormat format = {Type::ARGB8},
                          PixelFormat source_format = {}) {
    testing::internal::CaptureStderr();
    EXPECT_FALSE(host->DrawImage({0, 0, 1, 1}, src, {1, 1}, pixel.data(), 4, false, format,
                                 source_format, nullptr, 0));
    return testing::internal::GetCapturedStderr();
  };
  const auto npos = std::string::npos;
  EXPECT_NE(report({0, 0, 1, 0}).find("Rasterizer.DrawImage : source width and/or height == 0"),
            npos);
  EXPECT_NE(
      report({0, 0, 8193, 1}).find("Rasterizer.DrawImage : source width and/or height > 8192"),
      npos);
  EXPECT_NE(report({0, 0, 1, 1}, {Type::ARGB8}, {Type::ARGB16}).find("Invalid pixel format"), npos);
  // Refused without a word: a reversed source, 16-bit pixels for an 8-bit image, and indices
  // without a palette.
  EXPECT_EQ(report({1, 0, 0, 1}) + report({0, 0, 1, 1}, {Type::ARGB16}) +
                report({0, 0, 1, 1}, {Type::ARGB8}, {Type::Index8}),
            "");
  // The missing palette must be reported even where nothing would be visible, both at the image's
  // own size and stretched to twice its width.
  for (RectD out_of_sight : {RectD{5, 0, 6, 1}, {5, 0, 7, 1}}) {
    for (bool premultiplied : {false, true}) {
      EXPECT_FALSE(host->DrawImage(out_of_sight, {0, 0, 1, 1}, {1, 1}, pixel.data(), 4,
                                   premultiplied, {Type::ARGB8}, {Type::Index8}, nullptr, 0))
          << "width " << out_of_sight.width() << ", premultiplied " << premultiplied;
    }
  }
  // In clip mask mode the call fails before the source is looked at, so the empty height that gave
  // a message above gives none here.
  host.in_clip_mode([&] { EXPECT_EQ(report({0, 0, 1, 0}), ""); });
  EXPECT_EQ(host.picture(), ".");
}

}  // namespace
