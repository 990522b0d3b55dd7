// Pixel memory, colours and resolving.

#include <climits>
#include <tuple>

#include "tests/host/host.h"

namespace {

// Drives a rasterizer through the calls a host makes and checks the bytes that arrive in the
// host's memory. The tests cover attaching and its refusals, colour and ink records, sample
// positions, resolving, and the state a host can set and query. Here the rasterizer is used bare,
// which shows the order that painting needs: attach, reset the clip mask in clip mode, return to
// paint mode, then fill.
TEST(Attach, NothingIsPaintedUntilTheClipHasARegion) {
  uint32_t pixels[2] = {};
  std::unique_ptr<Rasterizer> r{CreateRasterizer()};
  ASSERT_TRUE(r->Attach(pixels, {2, 1}, rgb8));
  r->FillRectangle({0, 0, 2, 1});
  EXPECT_EQ(pixels[0], 0u);

  r->SetDrawingMode(DrawingMode::ClipMaskMode);
  r->ResetClipMask(ClipReset::Everything);
  r->SetDrawingMode(DrawingMode::PaintMode);
  r->FillRectangle({0, 0, 1, 1});
  // Stored premultiplied: 200, 100 and 50 at alpha 128 become 100, 50 and 25, or 0x64, 0x32 and
  // 0x19. The first fill used the initial colour, opaque white.
  const Pixel_ARGB8 translucent{200, 100, 50, 128};
  r->SetForegroundColor(&translucent);
  r->FillRectangle({1, 0, 2, 1});
  EXPECT_EQ(pixels[0], 0xFFFFFFFFu);
  EXPECT_EQ(pixels[1], 0x80193264u);
}

TEST(Attach, ARefusalLeavesTheOldImageInPlace) {
  const auto n = ColorModel::DeviceN;
  // Refused are empty and negative sizes, sizes whose bytes are too many, levels above 4, unknown
  // depths and models, ink counts outside 4 to 31, and Gamma8 with inks.
  const std::pair<PointI, FrameBufferFormat> refused[] = {
      {{0, 1}, rgb8},
      {{1, -1}, rgb8},
      {{INT_MAX, 1}, rgb8},
      {{65536, 65536}, rgb8},
      {{1, INT_MAX / 4}, at_level(rgb8, 4)},
      {{1, 1}, at_level(rgb8, 5)},
      {{1, 1}, {ColorModel::RGB, DepthKind(3), 0, 4}},
      {{1, 1}, {ColorModel(2), {}, 0, 4}},
      {{1, 1}, {n, {}, 0, 0}},
      {{1, 1}, {n, {}, 0, 3}},
      {{1, 1}, {n, {}, 0, 32}},
      {{1, 1}, {n, DepthKind::Gamma8, 0, 4}},
  };
  Host host({2, 1});
  // Just enough for the one pixel accepted at the end: 31 inks and alpha at 16 bits take 64 bytes.
  uint8_t other[64] = {};
  EXPECT_FALSE(host->Attach(nullptr, {1, 1}, rgb8));
  for (const auto& [size, format] : refused)
    EXPECT_FALSE(host->Attach(other, size, format)) << size.x << " by " << size.y;
  // Must still land in the first image.
  host.fill(red);
  EXPECT_EQ(host.picture(), "RR");
  EXPECT_TRUE(host->Attach(other, {1, 1}, {ColorModel(5), DepthKind::Bits16, 0, 31}));
}

TEST(Attach, AgainResetsTheStateButKeepsTheTransform) {
  Host host({4, 2});
  Texture* texture = host.texture({1, 1}, {green});
  host->SetBlendOp(BlendOp::multiply);
  host->SetClipRect({0, 0, 1, 1});
  host->BeginClip(true);
  host->TranslateTransform(1, 0);

  ASSERT_TRUE(host->Attach(host.memory.data(), {4, 2}, at_level(rgb8, 4)));
  // The clip begun before is gone, so there is nothing to end.
  EXPECT_FALSE(host->EndClip());
  // Attaching leaves the clip without a region again, so nothing would be painted without this.
  host.in_clip_mode([&] { host->ResetClipMask(ClipReset::Everything); });
  host->FillRectangle({0, 0, 2, 2});
  // The fill of columns 0 and 1 lands in 1 and 2 because the translation survived. Clip rectangle
  // and blend op did not.
  EXPECT_EQ(host.picture(), "_WW_ _WW_");

  ASSERT_TRUE(host->Attach(host.memory.data(), {2, 2}, rgb16));
  // A texture made for the earlier format cannot be bound in this one, but its owner can still
  // delete it.
  EXPECT_FALSE(host->BindTexture(texture));
  EXPECT_TRUE(host->DeleteTexture(texture));
}

TEST(Attach, EstimatesMemoryIn64Bits) {
  std::unique_ptr<Rasterizer> r{CreateRasterizer()};
  EXPECT_EQ(r->EstimateMemorySize(rgb8, 100, 10), 7900u);
  // This result does not fit in 32 bits. The next would not fit in 64 and stops at the maximum,
  // and a level that cannot be attached gives 0.
  EXPECT_EQ(r->EstimateMemorySize(at_level(rgb16, 4), 100000, 100000), 1100004900000u);
  EXPECT_EQ(r->EstimateMemorySize(inks16, UINT32_MAX, UINT32_MAX), UINT64_MAX);
  EXPECT_EQ(r->EstimateMemorySize(at_level(rgb8, 5), 1, 1), 0u);
}

TEST(Colors, ClearPremultipliesAndIgnoresAllButTheClipRect) {
  for_all_formats(
      [](FrameBufferFormat format) {
        Host host({3, 1}, format);
        host->BeginClip(false);
        // The corners are in reverse and partly outside; the rectangle still means columns 1 and
        // 2.
        host->SetClipRect({3, 1, 1, -5});
        host.clear({255, 0, 0, 128});
        EXPECT_EQ(host.at(0, 0), black);
        // Red 255 at alpha 128 is stored as 128, but as 188 in Gamma8, where the scaling happens
        // in linear light.
        EXPECT_EQ(host.at(2, 0),
                  (Rgba{format.depth_kind == DepthKind::Gamma8 ? 188 : 128, 0, 0, 128}));
      },
      {0, 1, 2, 3, 4});
}

TEST(Colors, ComeBackAsTheyWereGiven) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({1, 1}, format);
    const Bytes front = host.records({{1, 2, 3, 4}}), back = host.records({{9, 8, 7, 6}});
    EXPECT_TRUE(host->SetForegroundColor(front.data()) && host->SetBackgroundColor(back.data()));
    // Drawing between setting and asking must not alter the records.
    host->DrawCircleOutline({0, 0}, 1, 1);
    Bytes out(front.size());
    host->GetForegroundColor(out.data());
    EXPECT_EQ(out, front);
    host->GetBackgroundColor(out.data());
    EXPECT_EQ(out, back);
  });
}

TEST(Inks, ARecordMustNameWhatIsThere) {
  Host host({1, 1}, {ColorModel::DeviceN, DepthKind::Bits8, 0, 5});
  // The last field names the ink that the fourth value goes to; the 9s are ignored. This format
  // has inks 0 to 4, so 5 is beyond them, and 255, the process inks together, is refused here too.
  const DeviceNColor8 spot{{9, 9, 9, 200}, 255, 4}, beyond{{0, 0, 0, 1}, 255, 5},
      process{{1, 2, 3, 4}, 255, 255};
  DeviceNColor8 first;
  // The initial colour reads back as a record that can be set again.
  host->GetForegroundColor(&first);
  EXPECT_TRUE(host->SetForegroundColor(&first) && host->SetForegroundColor(&spot));
  host->FillRectangle({0, 0, 1, 1});
  for (const DeviceNColor8& refused : {beyond, process}) {
    EXPECT_FALSE(host->SetForegroundColor(&refused) || host->SetBackgroundColor(&refused));
    // `Clear` has no result to check, so the memory compared below shows that it did nothing.
    host->Clear(&refused);
  }
  EXPECT_EQ(host.memory, (Bytes{0, 0, 0, 0, 200, 255}));
}

TEST(Inks, OverprintKeepsTheOthers) {
  Host host({3, 1}, {ColorModel::DeviceNProcess, DepthKind::Bits8, 0, 5});
  const DeviceNColor8 ground{{10, 20, 30, 40}, 255, 255}, spot{{0, 0, 0, 200}, 255, 4},
      magenta{{0, 99, 0, 0}, 255, 255};
  host->Clear(&ground);
  host->SetForegroundColor(&spot);
  host->FillRectangle({0, 0, 1, 1});
  EXPECT_TRUE(host->SetOverprint(true));
  host->FillRectangle({1, 0, 2, 1});
  host->SetForegroundColor(&magenta);
  host->FillRectangle({0, 0, 2, 1});
  const Pixel_ACMYK8 texel{1, 2, 3, 4, 255};
  // The highest of the four bits is cyan, so 0b1010 paints cyan and yellow and keeps magenta,
  // black and the spot ink.
  const PixelFormat cyan_and_yellow{enumPixelFormat::ACMYK8, 0b1010};
  host->DrawImage({2, 0, 3, 1}, {0, 0, 1, 1}, {1, 1}, &texel, 0, true, cyan_and_yellow, {}, nullptr,
                  0);
  // The first spot fill came before overprint and wiped the ground to 0. The second kept 10, 20,
  // 30, 40, and then magenta replaced only the 20, since inks at 0 leave the old value.
  EXPECT_EQ(host.memory,
            (Bytes{0, 99, 0, 0, 200, 255, 10, 99, 30, 40, 200, 255, 1, 20, 3, 40, 0, 255}));
  EXPECT_FALSE(Host({1, 1})->SetOverprint(true));
}

TEST(Inks, MoreOfThemKeepSamplesClipDepthAndColors) {
  Host host({3, 1}, {ColorModel::DeviceN, DepthKind::Bits8, 2, 4});
  const DeviceNColor8 ground{{0, 0, 0, 255}, 100, 1};
  host->Clear(&ground);
  host->BeginClip(false);
  // Pixel 0 is left outside the clip. Pixel 2 gets a depth of 7 below, which the later fill at 100
  // does not pass.
  host.in_clip_mode([&] { host->FillRectangle({1, 0, 3, 1}); });
  host->EnableDepth();
  host->FillDepthRect({2, 0, 3, 1}, 7);
  host->SetDepthValue(100);

  Bytes wider(3 * 6);
  // Refused calls must leave the old image in use, as must one without memory.
  EXPECT_FALSE(host->SetChannelCount(3, wider.data()) || host->SetChannelCount(32, wider.data()) ||
               host->SetChannelCount(5, nullptr));
  ASSERT_TRUE(host->SetChannelCount(5, wider.data()));
  host->FillRectangle({0, 0, 3, 1});  // The first colour, bare paper in process inks.
  host->Resolve(nullptr, false);
  // Only the middle pixel took the fill. The others keep the ground at alpha 100: bare inks are
  // stored as 255 - 100 = 155, and the added fifth ink gets that value too.
  EXPECT_EQ(wider, (Bytes{155, 255, 155, 155, 155, 100, 0, 0, 0, 0, 0, 255, 155, 255, 155, 155, 155,
                          100}));
  EXPECT_EQ(host->GetImageArray()->stride(), 18);
  EXPECT_FALSE(Host({1, 1})->SetChannelCount(5, wider.data()));
}

// A rectangle that ends just right of a sample, and is one sample row high, finds it. The
// sample has the depth that a plane has half a pixel to its left.
TEST(AntiAliasing, SamplesLieWhereTheyShould) {
  // One row per level, with distances from the right edge in units of 1 / (2n) pixel.
  const std::vector<std::vector<int>> from_the_right = {
      {1}, {1, 3}, {3, 7, 1, 5}, {7, 3, 11, 5, 9, 1}, {11, 17, 3, 9, 19, 13, 7, 1, 15, 5}};
  for (int level = 0; level <= 4; ++level) {
    Host host({1, 1}, at_level(rgb8, level));
    const double n = double(from_the_right[level].size());
    // Depth is 1000 + 2000 * x across the pixel, so half a pixel to the left of x it is 2000 * x.
    // At level 1 the first sample is at x = 0.75 and is compared with 1500. Ten less passes at
    // every sample, ten more at none.
    const QelPointZ slope[] = {{0, 0, 1000}, {1, 0, 3000}, {1, 1, 3000}, {0, 1, 1000}};
    host->EnableDepth();
    host->FillDepthPolygon(slope, 4);
    for (int behind : {-10, 10}) {
      host->BeginPixelCount();
      for (int row = 0; row < n; ++row) {
        const double x = 1 - from_the_right[level][row] / (2 * n);
        host->SetDepthValue(uint32_t(2000 * x + behind));
        host->FillRectangle({x - 1e-6, row / n, x + 1e-6, (row + 1) / n});
      }
      uint32_t found;
      host->GetPixelCount(&found);
      EXPECT_EQ(found, behind < 0 ? n : 0) << "level " << level;
    }
  }
}

TEST(AntiAliasing, ResolveAveragesOrTakesTheFirstSample) {
  for_all_formats(
      [](FrameBufferFormat format) {
        Host host({1, 1}, format);
        host.fill({0, 0, 1, 0.5}, white);
        // Half white is 127.5, rounded up to 128. Inks round the stored ink up instead, which
        // leaves 127 of light, and Gamma8 averages in linear light.
        const int half = format.depth_kind == DepthKind::Gamma8  ? 188
                         : format.color_model == ColorModel::RGB ? 128
                                                                 : 127;
        EXPECT_EQ(host.at(0, 0), (Rgba{half, half, half, 255}));
      },
      {1, 2, 3, 4});

  Host host({2, 1}, at_level(rgb8, 2));
  host.fill({0, 0, 2, 0.5}, white);
  // The first rectangle misses the image and resolves nothing, and the second is cut off at its
  // edge. The third has no width and stands for the whole image, as both pixels turn to 188 below.
  const RectI outside{5, 0, 9, 1}, right{1, 0, INT_MAX, INT_MAX}, without_width{1, 0, 1, 1};
  host->Resolve(&outside, false);
  // Takes the first sample, which lies in the white upper half, so the pixel is 255 and not an
  // average.
  host->Resolve(&right, true);
  EXPECT_EQ(host.memory, (Bytes{0, 0, 0, 0, 255, 255, 255, 255}));
  EXPECT_TRUE(host->SetLinearBlending(true));
  bool called = false;
  host->FinishAsync(
      &without_width, false, [](void* flag, void*, void*) { *static_cast<bool*>(flag) = true; },
      &called, nullptr, nullptr);
  // The callback has run by the time the call returns.
  EXPECT_TRUE(called);
  EXPECT_EQ(host.memory, (Bytes{188, 188, 188, 255, 188, 188, 188, 255}));
}

TEST(State, QueriesAnswerWhatWasSet) {
  Host host({1, 1});
  // All answers are compared together, so a setter that disturbs another value is caught.
  const auto answers = [&] {
    bool cap_ends, second;
    host->GetLineOptions(cap_ends, second);
    return std::tuple(host->GetLinearBlending(), host->GetColorizeSource(),
                      host->GetCoverageLevels(), host->GetSnapToPixel(), cap_ends, second);
  };
  EXPECT_EQ(answers(), std::tuple(false, false, 256, true, false, false));
  host->SetLinearBlending(true);
  host->SetCoverageLevels(17);
  host->SetLineOptions(false, true);
  EXPECT_EQ(answers(), std::tuple(true, false, 17, true, false, true));
  host->SetColorizeSource(true);
  host->SetSnapToPixel(false);
  EXPECT_EQ(answers(), std::tuple(true, true, 17, false, false, true));
}

TEST(State, NumbersOutsideTheirTablesAreRefused) {
  Host host({1, 1});
  host->EnableDepth();
  host.texture({1, 1}, {red});
  // One number before each table and one far past its end.
  for (int n : {-1, 99}) {
    EXPECT_FALSE(host->SetBlendOp(BlendOp(n)) || host->SetDrawingMode(DrawingMode(n)) ||
                 host->SetDepthFunc(DepthFunc(n)));
    EXPECT_FALSE(host->SetClipCombineMode(ClipCombineMode(n)) || host->SetActiveTextureStage(n) ||
                 host->SetLineMode(LineMode(n)));
    EXPECT_FALSE(host->SetTextureWrap({}, WrapMode(n)) ||
                 host->SetTextureFilters({}, TextureFilter(n)) ||
                 host->SetImageFilters({}, TextureFilter(n)));
    EXPECT_FALSE(host->DrawPixelSource({}, {0, 0, 1, 1}, BlendOp(n), 1));
    host.in_clip_mode([&] {
      EXPECT_FALSE(host->PushClip(ClipMergeMode(n)) || host->ResetClipMask(ClipReset(n)));
    });
  }
  // Both are real blend ops, refused for where they are used: overprint on an RGB image, modulate
  // for a pixel source.
  EXPECT_FALSE(host->SetBlendOp(BlendOp::overprint) ||
               host->DrawPixelSource({}, {0, 0, 1, 1}, BlendOp::modulate, 1));
  // The refused calls must leave drawing in working order.
  host->FillRectangle({0, 0, 1, 1});
  EXPECT_EQ(host.picture(), "R");
}

}  // namespace
