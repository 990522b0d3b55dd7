// Each family of shapes, from the host's call to the pixels.

#include <climits>
#include <cmath>
#include <functional>
#include <random>

#include "tests/host/host.h"

namespace {

// Draws each family of shapes into a small framebuffer and compares the result with a picture that
// has one letter per pixel and a space between rows. A test gives a Host its size and format, sets
// the paint and other state, draws, and then reads back picture(), single pixels or the raw
// memory. Paint, transform and clip stay in force on a Host from one call to the next, so the
// order of calls within a test matters. Many tests run once per framebuffer format, or at levels 0
// and 4, because the same result is expected from each.
TEST(Shapes, EveryWayToFillASquareGivesTheSamePixels) {
  // The first list goes round the unit square. The second zigzags, as a strip needs, so that
  // points 0, 1, 2 and 1, 2, 3 are its two halves.
  const std::vector<PointD> around{{0, 0}, {1, 0}, {1, 1}, {0, 1}},
      strip{{0, 0}, {1, 0}, {0, 1}, {1, 1}};
  // The seventh point begins a triangle that is never completed. All 7 are passed, and the extra
  // one must paint nothing.
  const PointD list[] = {around[0], around[1], around[2], around[0], around[2], around[3], {9, 9}};
  const QelPointZ list_z[] = {{0, 0}, {1, 0}, {1, 1}, {0, 0}, {1, 1}, {0, 1}},
                  around_z[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  const float uv[12] = {};
  // The same square twice: with the last argument true it must still be filled, with false the
  // second copy cancels the first.
  const PointD* polygons[] = {around.data(), around.data()};
  const uint32_t counts[] = {4, 4};
  Corvane::TriangleList parts;
  parts.AddPart(Corvane::TriangleList::Kind::ConvexPolygon, around);
  PointD scratch[3];
  Corvane::LinearPath linear;
  linear.AddFigure(around);
  Corvane::SegmentPath segments;
  segments.MoveTo(around[0]);
  // The figure is left open after three lines. Filling has to supply the edge back to the start.
  for (int i : {1, 2, 3}) segments.LineTo(around[i]);

  Bytes reds;
  const std::function<void(Host&)> ways[] = {
      [&](Host& h) {
        // The corners are given in reverse, right and bottom first, and the rectangle must still
        // be filled.
        h->FillRectangle({1, 1, 0, 0});
      },
      [&](Host& h) { h->FillTriangles(list, 7); },
      [&](Host& h) { h->FillTriangleStrip(strip.data(), 4); },
      [&](Host& h) { h->FillTriangleFan(around.data(), 4); },
      [&](Host& h) { h->FillTriangleList(parts, scratch, sizeof scratch); },
      [&](Host& h) { EXPECT_TRUE(h->FillConvexPolygon(around.data(), 4)); },
      [&](Host& h) { EXPECT_TRUE(h->FillPolyPolygon(polygons, counts, 2, true)); },
      [&](Host& h) {
        // One square paints red. Two in blue then have to paint nothing, or the picture would turn
        // blue.
        EXPECT_TRUE(h->FillPolyPolygon(polygons, counts, 1, false));
        h.use(blue), h->FillPolyPolygon(polygons, counts, 2, false);  // These two cancel.
      },
      [&](Host& h) { EXPECT_TRUE(h->FillLinearPath(linear)); },
      [&](Host& h) { EXPECT_TRUE(h->FillSegmentPath(segments)); },
      [&](Host& h) { EXPECT_TRUE(h->FillDepthPolygon(around_z, 4)); },
      [&](Host& h) { h->FillTexturedTriangles(list_z, uv, 6); },
      [&](Host& h) { h.use(blue), h->FillShadedTriangles(list, reds.data(), 6); },
      [&](Host& h) { h.use(blue), h->FillShadedTriangleStrip(strip.data(), reds.data(), 4); },
      [&](Host& h) { h.use(blue), h->FillShadedTriangleFan(around.data(), reds.data(), 4); },
  };
  for_all_formats([&](FrameBufferFormat format) {
    for (const auto& way : ways) {
      Host host({5, 4}, format);
      // The vertex records depend on the format, so they are made anew here. The ways hold `reds`
      // by reference and see the new bytes.
      reds = host.records({red, red, red, red, red, red});
      // The scale, added last, acts first: the unit square becomes 3 by 2 and is then moved by (1,
      // 1), to x 1..4 and y 1..3. In the other order the offset would be scaled too, to (3, 2).
      host->TranslateTransform(1, 1);
      host->ScaleTransform(3, 2);
      host.use(red);
      way(host);
      EXPECT_EQ(host.picture(), "..... .RRR. .RRR. .....") << "way " << &way - ways;
    }
  });
}

TEST(Shapes, UnderATransformAreThoseOfTheMovedPoints) {
  using Points = const PointD*;
  void (*const ways[])(Host&, Points) = {
      [](Host& h, Points p) { h->DrawLines(p, 2); },
      [](Host& h, Points p) { h->DrawPolyline(p, 3, true); },
      [](Host& h, Points p) { h->FillCircle(p[1], 3); },
      [](Host& h, Points p) { h->SetSnapToPixel(false), h->DrawCircleOutline(p[1], 3, 1); },
      [](Host& h, Points p) {
        h->FillShadedTriangles(p, h.records({red, green, blue}).data(), 3);
      },
      [](Host& h, Points p) {
        const QelPointZ flat[] = {{p[0].x, p[0].y}, {p[1].x, p[1].y}, {p[2].x, p[2].y}};
        h->FillLitTriangles(flat, 3);
      },
  };
  const Affine transform{0.5, -2, 13, 1.5, 0.25, 1};  // Nothing is rounded with these numbers.
  const PointD points[] = {{1, 1}, {7, 2.5}, {2.25, 6}};
  // Applied by hand, {1, 1} becomes {0.5 - 2 + 13, 1.5 + 0.25 + 1} = {11.5, 2.75}.
  const PointD moved[] = {transform(points[0]), transform(points[1]), transform(points[2])};
  for (int level : {0, 4}) {
    for (const auto& way : ways) {
      SCOPED_TRACE(testing::Message() << "level " << level << ", way " << &way - ways);
      Host under({16, 16}, at_level(rgb8, level)), plain({16, 16}, at_level(rgb8, level));
      under->SetTransform(transform);
      way(under, points);
      way(plain, moved);
      // Two empty framebuffers would also be equal, so something must have been painted.
      EXPECT_NE(under.picture().find_first_not_of(". "), std::string::npos);
      for (Host* host : {&under, &plain}) (*host)->Resolve(nullptr, false);
      EXPECT_TRUE(under.memory == plain.memory);
    }
  }
}

TEST(Shapes, TransformsStackAndTurn) {
  Host host({4, 3}, at_level(rgb8, 4));
  host->SetTransform({1, 0, 3, 0, 1, 0});
  EXPECT_TRUE(host->PushTransform());
  // A quarter turn takes (x, y) to (-y, x), and the shift by 3 follows. The 3 by 1 rectangle lands
  // on x 2..3, y 0..3, which is the red column.
  host->RotateTransform(3.14159265358979 / 2);
  host.fill({0, 0, 3, 1}, red);
  EXPECT_TRUE(host->PopTransform());
  // There was one push, so a second pop fails. It must also leave the shift by 3 as it is, which
  // the green pixel and GetTransform check.
  EXPECT_FALSE(host->PopTransform());
  host.fill({0, 0, 1, 1}, green);
  Affine now;
  host->GetTransform(&now);
  EXPECT_EQ(now({0, 0}), (PointD{3, 0}));
  host->ResetTransform();
  host.fill({0, 0, 1, 1}, blue);
  EXPECT_EQ(host.picture(), "B.RG ..R. ..R.");
}

TEST(Shapes, HugeOnesPaintWhatIsVisible) {
  for (int level : {0, 4}) {
    Host host({2, 2}, at_level(rgb8, level));
    // The only edge that crosses the framebuffer is the one at x = 1, so just the left column
    // turns green.
    const PointD left_half[] = {{1, -1e30}, {1, 1e30}, {-1e30, 0}};
    host.use(red);
    host->FillCircle({0, 0}, 1e20f);
    host.use(green);
    host->FillTriangles(left_half, 3);
    EXPECT_EQ(host.picture(), "GR GR");
    host.fill({-INFINITY, 1, INFINITY, INFINITY}, blue);
    EXPECT_EQ(host.picture(), "GR BB");
  }
}

TEST(Shapes, VertexColorsBlendOnlyWhereTheyAreTranslucent) {
  const PointD points[] = {{0, 0}, {0, 9}, {4, 0}, {0, 0}, {0, 9}, {4, 0}};
  for_all_formats([&](FrameBufferFormat format) {
    Host host({4, 1}, format);
    // With alpha 0 the second triangle must leave no trace, although its colour is blue.
    const Rgba clear{0, 0, 255, 0};
    host->FillShadedTriangles(points, host.records({red, red, green, clear, clear, clear}).data(),
                              6);
    EXPECT_EQ(host.at(0, 0), red);
    // Green has the weight 2/4 at x = 2, which is 128 of 255. Gamma8 mixes in linear light, where
    // one half is stored as 188.
    EXPECT_NEAR(host.at(2, 0)[1], format.depth_kind == DepthKind::Gamma8 ? 188 : 128, 1);
    host.fill(blue);
    EXPECT_EQ(host.picture(), "BBBB");

    const Rgba faint_red{255, 0, 0, 51};  // Under tint, alpha scales the ground and not the paint.
    host->SetBlendFunc(BlendOp::tint);
    host->FillShadedTriangles(points, host.records({faint_red, faint_red, faint_red}).data(), 3);
    // The red is added whole, and the blue ground is multiplied by 51/255 = 0.2. That leaves 51,
    // or 124 where 0.2 is encoded with gamma.
    EXPECT_EQ(host.at(0, 0),
              (Rgba{255, 0, format.depth_kind == DepthKind::Gamma8 ? 124 : 51, 255}));
  });

  Host host({1, 1}, cmyk8);
  Bytes mixed = host.records({red, red, red});
  // One changed byte makes one vertex record differ from the other two, and then nothing is drawn.
  mixed[5] = 2;
  host->FillShadedTriangles(points, mixed.data(), 3);
  EXPECT_EQ(host.picture(), ".");
}

TEST(Shapes, LitTrianglesAreAsBrightAsTheyFaceTheLight) {
  const QelPointZ flat[] = {{0, 0, 5}, {4, 0, 5}, {0, 4, 5}},
                  tilted[] = {{0, 0, 0}, {4, 0, 6}, {0, 4, 0}};
  const struct {
    const QelPointZ* triangle;
    QelPointZ light;
    // The brightness is 0.5 plus half the product of the light and the unit normal. The light is
    // not normalised: {0, 0, -3} gives 0.5 + 1.5 = 2, so 200 is capped at 255 and 100 becomes 200.
    // For the tilted one, 160/200 = 0.8 = 0.5 + 0.5 * 0.6, which is a 3-4-5 slope: the rise of 6
    // over a width of 4 counts as 3.
    Rgba expected;
  } cases[] = {{flat, {0, 0, -1}, {200, 100, 0, 255}},
               {flat, {0, 0, 1}, black},
               {flat, {1, 0, 0}, {100, 50, 0, 255}},
               {flat, {0, 0, -3}, {255, 200, 0, 255}},
               {tilted, {1, 0, 0}, {160, 80, 0, 255}}};
  for (const auto& [triangle, light, expected] : cases) {
    Host host({2, 1}, at_level(rgb8, 4));
    host.use({200, 100, 0, 255});
    host->SetLightParams(light, 0.5f);
    host->FillLitTriangles(triangle, 3);
    // The light must not stick to the paint: a plain rectangle drawn afterwards has the full
    // colour.
    host->FillRectangle({1, 0, 2, 1});
    EXPECT_EQ(host.at(0, 0), expected);
    EXPECT_EQ(host.at(1, 0), (Rgba{200, 100, 0, 255}));
  }
  Host host({1, 1}, rgb16);
  host->FillLitTriangles(flat, 3);
  EXPECT_EQ(host.picture(), ".");
}

TEST(Shapes, OutlinesHaveTheBackgroundColorAndNoTexture) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({15, 15}, format);
    host.texture({1, 1}, {green});
    // This red should show nowhere, since the texture replaces it inside the circle and the
    // background colour makes the ring.
    host.use({255, 0, 0, 10});
    host->SetBackgroundColor(host.records({blue}).data());
    host->FillCircleWithOutline({7.2, 7.9}, 5, 3);
    // The outline is drawn without the texture, which has to be back for this rectangle.
    host->FillRectangle({0, 0, 1, 1});
    EXPECT_EQ(
        (std::vector{host.at(7, 7), host.at(2, 7), host.at(7, 12), host.at(14, 14), host.at(0, 0)}),
        (std::vector{green, blue, blue, black, green}));
  });
}

TEST(Shapes, CirclesSnapToAPixelUnlessToldNotTo) {
  for (bool snap : {true, false}) {
    Host host({4, 4});
    host->SetSnapToPixel(snap);
    host->FillCircle({2, 2}, 1);
    // Snapped, the circle is centred on pixel (2, 2) and covers 3 by 3 pixels. Otherwise its
    // centre is the grid point (2, 2), with two pixels on either side.
    EXPECT_EQ(host.picture(), snap ? ".... .WWW .WWW .WWW" : ".... .WW. .WW. ....");
  }
}

TEST(Shapes, LinesAreOnePixelWide) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({6, 3}, format);
    const PointD ends[] = {{1.5, 1.5}, {4.5, 1.5}, {0, 0}};
    host->SetLineOptions(true, false);
    // DrawLines takes pairs of points, so 3 are refused, and a polyline needs at least two.
    EXPECT_FALSE(host->DrawLines(ends, 3) || host->DrawPolyline(ends, 1, false));
    EXPECT_TRUE(host->DrawLines(ends, 2));
    EXPECT_EQ(host.picture(), "...... .WWWW. ......");
    // The refused mode must change nothing: the next line is as thin as the first and covers the
    // same pixels, both ends included.
    EXPECT_FALSE(host->SetLineMode(LineMode::Wide));
    host.use(red);
    host->DrawPolyline(ends, 2, false);
    EXPECT_EQ(host.picture(), "...... .RRRR. ......");
  });
}

TEST(Shapes, ThinPolylinesDoNotBreakAtTheirJoints) {
  // The default seed is fixed, so a failing round can be repeated.
  std::mt19937 random;
  const auto fraction = [&] { return random() * 0x1p-32; };
  for (int round = 0; round < 600; ++round) {
    std::vector<PointD> ring(8 + random() % 200);
    const PointD centre{15 + fraction(), 15 + fraction()};
    // The radius is below 13 and the centre between 15 and 16, so the ring stays at least 2 pixels
    // inside the picture and the black outside it is connected.
    const double radius = 6 + 7 * fraction(), start = 7 * fraction();
    for (size_t i = 0; i < ring.size(); ++i) {
      const double angle = start + 6.283185307 * i / ring.size();
      ring[i] = centre + PointD{std::cos(angle), std::sin(angle)} * radius;
    }
    Host host({32, 32});
    host->DrawPolyline(ring.data(), uint32_t(ring.size()), true);

    // Black that spreads from the middle must not get out.
    std::string picture = host.picture();
    // A row takes 33 characters with its space, so `at - 33` is the pixel above. Visited pixels
    // become '#', which ends the recursion. The spread takes no diagonal steps, so a ring whose
    // pixels touch only at corners still counts as closed.
    const std::function<bool(int)> gets_out = [&](int at) {
      if (std::exchange(picture[at], '#') != '.') return false;
      return at < 33 || at % 33 == 0 || gets_out(at - 33) || gets_out(at - 1) ||
             (at < 31 * 33 && gets_out(at + 33)) || gets_out(at + 1);
    };
    ASSERT_FALSE(gets_out(15 * 33 + 15)) << round;
  }
}

TEST(Masks, AreCutToTheClipRectAndIgnoreTheTransform) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({5, 4}, format);
    const uint8_t bits[] = {0xFF, 0xFF, 0x00, 0x1A, 0xFF, 0xE5};
    const uint8_t coverage[3][5] = {{9, 9, 9, 9, 9}, {9, 255, 0, 255, 9}, {9, 0, 255, 255, 9}};
    host->ScaleTransform(5, 5);
    host->SetClipRect({0, 0, 4, 4});
    // The highest bit comes first. Bits 11 to 14 of rows 1 and 2 land on x 0..3: 0x1A gives WW.W
    // and 0xE5 gives ..W. The last bit of 0xE5 is set too, but the clip cuts it off at x = 4.
    EXPECT_TRUE(host->DrawMonochromeBitmap({-11, -1}, {16, 3}, bits, 2));
    host.use(red);
    host->SetClipRect({0, 2, 4, 4});
    // The 9s lie left of the framebuffer, above the clip or in the padding after the width of 4,
    // so any of them in the picture would mean a wrong offset or stride.
    EXPECT_TRUE(host->DrawCoverageBitmap({-1, 1}, {4, 3}, coverage[0], 5));
    // Position plus size exceeds an int here. The call still succeeds and paints nothing.
    EXPECT_TRUE(host->DrawCoverageBitmap({INT_MAX, INT_MAX}, {4, 3}, coverage[0], 5));
    EXPECT_EQ(host.picture(), "WW.W. ..W.. R.R.. .RR..");
  });

  Host tall({2, 700});  // More rows than are unpacked at a time.
  Bytes last_row_only(700);
  last_row_only.back() = 255;
  tall->SetCoverageLevels(3);
  tall->DrawMonochromeBitmap({0, 0}, {1, 700}, last_row_only.data(), 1);
  tall->DrawCoverageBitmap({1, 0}, {1, 700}, last_row_only.data(), 1);
  // A row takes 3 characters, so the first WW must be in row 699, the last, with both masks in it.
  EXPECT_EQ(tall.picture().find("WW"), 699u * 3);
}

TEST(Masks, CoverageTakesLevelsAndLinearLight) {
  Host host({3, 1});
  const uint8_t coverage = 100;
  host->DrawCoverageBitmap({0, 0}, {1, 1}, &coverage, 1);
  EXPECT_FALSE(host->SetCoverageLevels(2) || host->SetCoverageLevels(257));
  EXPECT_TRUE(host->SetCoverageLevels(3));
  host->DrawCoverageBitmap({1, 0}, {1, 1}, &coverage, 1);
  host->SetLinearBlending(true);
  host->DrawCoverageBitmap({2, 0}, {1, 1}, &coverage, 1);
  // Three levels are 0, 128 and 255, and 100 is nearest to 128. In linear light that half is
  // stored as 188.
  EXPECT_EQ((std::vector{host.at(0, 0)[0], host.at(1, 0)[0], host.at(2, 0)[0]}),
            (std::vector{100, 128, 188}));
  EXPECT_FALSE(Host({1, 1}, rgb16)->SetLinearBlending(true));
}

TEST(LinearLight, AnEdgeIsLighterAndHasNoDarkFringe) {
  Host plain({2, 1}, at_level(rgb8, 4)), linear({2, 1}, at_level(rgb8g, 4));
  for (Host* host : {&plain, &linear}) {
    host->fill({0, 0, 0.5, 1}, {255, 255, 255, 128});
    host->fill({1, 0, 2, 1}, green);
    host->fill({1, 0, 1.5, 1}, red);
  }
  // Half a pixel at alpha 128 is a quarter of white: 64 when mixed as stored, 137 when mixed in
  // linear light and then encoded.
  EXPECT_EQ(plain.at(0, 0), (Rgba{64, 64, 64, 255}));
  EXPECT_EQ(linear.at(0, 0), (Rgba{137, 137, 137, 255}));
  EXPECT_EQ(plain.at(1, 0), (Rgba{128, 128, 0, 255}));
  EXPECT_EQ(linear.at(1, 0), (Rgba{188, 188, 0, 255}));
}

}  // namespace
