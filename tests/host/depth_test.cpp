// Depth buffering, overlap-free groups and counting.

#include "tests/host/host.h"

namespace {

// Depth is probed through what becomes visible: shapes are drawn at known depths and the picture
// tells which of them passed. The tests go from constant depths to sloping planes, then to the
// toggling function, to groups in which a sample is painted once, and to counting. Depth settings
// take effect only after EnableDepth, so the tests that use them call it first.
constexpr Rgba half_white{255, 255, 255, 128};

// What a pixel of one sample holds: so many depths are nearer.
uint32_t stored_depth(Host& host, double x, double y) {
  // Relies on the strict Less function, on one sample per pixel and on counting writing no depth.
  // If 1000 is stored, the depths 0 to 999 pass and the count is 1000; were depth written, the
  // very first pass would store 0 and hide the rest.
  host->BeginPixelCount();
  for (uint32_t depth = 0; depth <= 65535; ++depth) {
    host->SetDepthValue(depth);
    host->FillRectangle({x, y, x + 1, y + 1});
  }
  host->EndPixelCount();
  uint32_t nearer = 0;
  host->GetPixelCount(&nearer);
  return nearer;
}

TEST(Depth, ConstantDepthsHideEachOther) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({5, 1}, format);
    // The setters are refused as long as depth is not enabled.
    EXPECT_FALSE(host->SetColorWrite(false) || host->SetDepthWrite(true) ||
                 host->SetDepthFunc(DepthFunc::Less));
    host->EnableDepth();
    host->SetDepthValue(100);
    host.fill({0, 0, 2, 1}, red);
    // The rectangle reaches beyond the image; only pixel 4 exists. Green at 100 then fails there
    // against 7, and fails at pixel 1 against an equal 100.
    host->FillDepthRect({4, 0, 9, 9}, 7);
    host.fill({1, 0, 5, 1}, green);
    EXPECT_EQ(host.picture(), "RRGG.");

    host->SetDepthFunc(DepthFunc::LessEqual);
    host->SetDepthValue(50);
    host->SetColorWrite(false);
    // Leaves the depth 50 in pixel 0 without showing white, so blue at 100 fails there but passes
    // at the equal depths of pixels 1 and 2.
    host.fill({0, 0, 1, 1}, white);
    host->SetColorWrite(true);
    host->SetDepthValue(100);
    host.fill({0, 0, 3, 1}, blue);
    EXPECT_EQ(host.picture(), "RBBG.");

    host->SetClipRect({0, 0, 1, 1});
    host->FillDepthRect({3, 0, 4, 1}, 0);
    host->EnableDepth();  // Clears all of it, also what lay outside the clip rectangle.
    host->SetClipRect({0, 0, 5, 1});
    host->SetDepthWrite(false);
    host.fill(red);  // Nearer, but it leaves no depth behind.
    // Passes only where the plane still holds its cleared, farthest value, so a leftover from the
    // earlier fills or from red would show as a pixel that is not white.
    host->SetDepthValue(65534);
    host.fill(white);
    EXPECT_EQ(host.picture(), "WWWWW");

    host->SetColorWrite(false);
    // Disabling must also bring back the colour writes that were just turned off, or green would
    // not appear.
    host->DisableDepth();
    host.fill(green);
    EXPECT_EQ(host.picture(), "GGGGG");
  });
}

TEST(Depth, PlanesCutThroughEachOther) {
  for_all_formats([](FrameBufferFormat format) {
    const QelPointZ rising[] = {{0, 0, 1000}, {6, 0, 7000}, {6, 2, 7000}, {0, 2, 1000}};
    const QelPointZ level[] = {{0, 0, 3500}, {6, 0, 3500}, {0, 2, 3500}, {6, 2, 3500}};
    const float uv[8] = {};
    Host host({6, 2}, format);
    host->EnableDepth();
    host.use(red);
    // The depth rises by 1000 a pixel and crosses the level plane's 3500 within the third pixel,
    // so green is nearer from the fourth on.
    EXPECT_TRUE(host->FillDepthPolygon(rising, 4));
    host.use(green);
    host->FillTexturedTriangleStrip(level, uv, 4);
    EXPECT_EQ(host.picture(), "RRRGGG RRRGGG");

    // Falls from 9000 to 0 over the upper row and on to -9000 over the lower one. Depths below
    // zero must count as near and not wrap round to far ones.
    const QelPointZ falling[] = {{0, 0, 9000}, {6, 0, 9000}, {6, 2, -9000}, {0, 2, -9000}};
    host.use(blue);
    host->FillTexturedTriangleFan(falling, uv, 4);
    EXPECT_EQ(host.at(0, 1), blue);
    EXPECT_NE(host.at(0, 0), blue);

    host->FillDepthRect({0, 0, 6, 2}, 4000);
    const QelPointZ steep[] = {{0, 2, 7000}, {0, 0, 1000}, {6, 0, 1000}, {6, 2, 7000}};
    host.clear(black);
    host->FillDepthPolygon(steep, 4);
    EXPECT_EQ(host.picture(), "BBBBBB ......");
  });
}

// Both come out one less if a compiler leaves out a rounding to float.
TEST(Depth, PlanesAreRoundedAlikeInEveryBuild) {
  const QelPointZ polygon[] = {{10, 0, 1000}, {13, 0, 6000}, {13, 1, 6000}, {10, 1, 1000}},
                  triangle[] = {{5, 10, 9000}, {8, 2, 33000}, {2, 3, 14000}};
  const float uv[6] = {};
  Host host({13, 10});
  host->EnableDepth();
  host->FillDepthPolygon(polygon, 4);
  host->FillTexturedTriangles(triangle, uv, 3);
  // The plane rises from 1000 at x = 10, and the expected value is the one at the pixel's left
  // edge. For the triangle, x = 5 and the middle of row 5 give 9000 + 4.5 * 29000 / 15 = 17700.
  EXPECT_EQ(stored_depth(host, 10, 0), 1000u);
  EXPECT_EQ(stored_depth(host, 5, 5), 17700u);
}

TEST(Depth, TogglingChangesTheClipWhereTheTestPasses) {
  Host host({4, 1});
  host->EnableDepth();
  host->FillDepthRect({0, 0, 2, 1}, 10);
  host->SetDepthValue(20);
  host->SetDepthFunc(DepthFunc::LessEqualToggle);
  // Depth 20 fails against 10 in pixels 0 and 1. Pixel 2 passes, turns red and drops out of the
  // clip, so no later fill reaches it until the mask is reset.
  host.fill({0, 0, 3, 1}, red);
  host->FillRectangle({0, 0, 3, 1});  // That pixel is outside now, with or without
  host.fill({0, 0, 3, 1}, green);     // a change of state in between.
  host->DisableDepth();
  host.fill(blue);
  EXPECT_EQ(host.picture(), "BBRB");
  host.in_clip_mode([&] { host->ResetClipMask(ClipReset::Everything); });
  host.fill(white);
  EXPECT_EQ(host.picture(), "WWWW");
}

TEST(Groups, PaintEachSampleOnce) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({3, 1}, format);
    const QelPointZ near[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
    const float uv[8] = {};
    host->EnableDepth();  // What this leaves in the plane must not hold a group back.
    host->SetDepthValue(5);
    host->FillDepthRect({0, 0, 3, 1}, 0);
    host->BeginOverlapFreeGroup();
    host.fill({0, 0, 2, 1}, half_white);
    host.fill({1, 0, 3, 1}, half_white);
    host->FillTexturedTriangleStrip(near, uv, 4);
    host->FillDepthPolygon(near, 3);
    EXPECT_NE(host.at(0, 0), black);
    // Pixel 1 lies under both rectangles and pixel 0 under the rectangle, the strip and the
    // polygon, yet they must look like pixel 2, which is covered once.
    EXPECT_EQ(host.at(0, 0), host.at(2, 0));
    EXPECT_EQ(host.at(1, 0), host.at(2, 0));
    host->BeginOverlapFreeGroup();  // Without an end: a new one all the same.
    host.fill({0, 0, 2, 1}, red);
    host.fill(green);
    EXPECT_EQ(host.picture(), "RRG");
    host->EndOverlapFreeGroup();
    host.fill(blue);
    EXPECT_EQ(host.picture(), "BBB");
  });
}

TEST(Groups, GoOnWhenTheDepthsAreUsedUp) {
  Host host({1, 1});
  // Runs past the 65536 values a 16-bit depth can take. Neighbouring groups differ in colour, so
  // one that fails to paint leaves the previous colour and is noticed.
  for (int group = 0; group < 65540; ++group) {
    host->BeginOverlapFreeGroup();
    host.fill(group % 2 ? red : green);
    ASSERT_EQ(host.at(0, 0), group % 2 ? red : green) << group;
    host->EndOverlapFreeGroup();
  }
}

TEST(Groups, KeepAPolylinesJointsLight) {
  for (int level : {0, 4}) {
    Host host({8, 8}, at_level(rgb8, level));
    const PointD corners[] = {{1.5, 1.5}, {6.5, 1.5}, {6.5, 6.5}, {1.5, 6.5}};
    host.use(half_white);
    EXPECT_TRUE(host->DrawPolyline(corners, 4, true));
    EXPECT_EQ(host.at(3, 1), (Rgba{128, 128, 128, 255}));
    // Two segments meet in this pixel. Blended twice it would come to about 192 instead of 128.
    EXPECT_EQ(host.at(6, 1), host.at(3, 1));
    host.fill(red);
    EXPECT_EQ(host.at(6, 1), red);
  }
}

TEST(Counting, CountsSamplesThatPassAndWritesNothing) {
  Host host({4, 2}, at_level(rgb8, 4));
  host->EnableDepth();
  host->FillDepthRect({0, 0, 1, 2}, 0);
  uint32_t count = 0;
  for (int round = 0; round < 2; ++round) {
    host->BeginPixelCount();
    host.fill(red);
    host->SetBlendOp(round ? BlendOp::screen : BlendOp::multiply);
    host.fill(half_white);
    host->EndPixelCount();
    EXPECT_TRUE(host->GetPixelCount(&count));
    // Two fills of 3 by 2 pixels with 10 samples each; column 0 is hidden by its depth of 0. The
    // second round gives the same only if the count starts afresh.
    EXPECT_EQ(count, 2u * 3 * 2 * 10);
  }
  EXPECT_EQ(host.picture(), ".... ....");
}

}  // namespace
