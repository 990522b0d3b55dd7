// Discs and rings.
#include "rasterizer/scan/circle.h"
#include "tests/rasterizer/scan/sample_grid.h"

namespace scan_test {
namespace {

auto between_radii(PointD centre, double inner, double outer) {
  return [=](PointD sample) {
    const double distance = std::hypot(sample.x - centre.x, sample.y - centre.y);
    // The radii are rounded to float, so a sample this close to a rim may fall on either side.
    if (std::abs(distance - inner) < 1e-4 || std::abs(distance - outer) < 1e-4) {
      return Expected::Either;
    }
    return Expected(inner < distance && distance < outer);
  };
}

TEST(ScanCircle, DrawsTheSamplesInside) {
  Random random;
  for (int i = 0; i < 600; ++i) {
    const Affine user{0.5, 0.25, 3, -0.25, 1.25, 1};
    const PointD centre = random.point();
    const float radius = float(random.between(-2, 30)), width = float(random.between(0, 12));
    // The stroke lies half inside and half outside the radius. A small radius with a wide stroke
    // makes the inner radius negative, and the ring then has no hole.
    const double inner = radius - width / 2, outer = radius + width / 2;
    Canvas disc = random.canvas(), inside = disc, ring = disc;
    const Circle circle = SetUpCircle(user, disc.n, false, centre, radius, width);
    FillDisc(disc.target(), circle);
    FillInside(inside.target(), circle);
    FillRing(ring.target(), circle);
    // The transform moves the centre but leaves the radii unscaled. An inner limit of -1 is below
    // any distance, so these two shapes have no hole.
    ASSERT_TRUE(disc.shows(between_radii(user(centre), -1, outer))) << i;
    ASSERT_TRUE(inside.shows(between_radii(user(centre), -1, inner))) << i;
    ASSERT_TRUE(ring.shows(between_radii(user(centre), inner, outer))) << i;
    ASSERT_TRUE(ring.rows_in_order);
  }
}

// Whole radii around a pixel's centre put samples on both rims, also where a row just touches.
TEST(ScanCircle, InsideAndRingMakeTheDisc) {
  for (int level = 0; level < 5; ++level) {
    for (float outer = 0.5; outer < 16; outer += 0.5) {
      for (float inner = -0.5; inner <= outer; inner += 0.5) {
        Canvas disc(level), parts(level);
        // The centre is given in pixels across but in sample rows down, hence the factor n on y
        // alone.
        const Circle circle{{20.5, 20.5 * disc.n}, outer, inner};
        FillDisc(disc.target(), circle);
        FillInside(parts.target(), circle);
        FillRing(parts.target(), circle);
        // Equal counts mean that the inside and the ring share no sample and miss none. A rim
        // sample drawn by both would count twice.
        ASSERT_TRUE(parts.counts == disc.counts) << level << ": " << inner << " to " << outer;
      }
    }
  }
}

TEST(ScanCircle, OnlySmallDiscsIncludeTheirRim) {
  const struct {
    float outer;
    int inner;
    bool with_rim;
  } cases[] = {{6, 3, true}, {6, 6, true}, {9, 7, false}, {7, 6, false}, {7.5, 6, true}};
  // The outer radius matters too: an inner radius of 6 includes its rim when the outer one is 6 or
  // 7.5, but not when it is 7.
  for (const auto [outer, r, with_rim] : cases) {
    Canvas canvas;
    FillInside(canvas.target(), {{10.5, 10.5}, outer, float(r)});
    for (PointI rim : {PointI{-r, 0}, {r, 0}, {0, -r}, {0, r}}) {
      // Pixel 10 + r has its centre at 10.5 + r, exactly r from the centre of the disc.
      EXPECT_EQ(canvas.at(10 + rim.x, 10 + rim.y), with_rim) << outer << " " << r;
    }
  }
  Canvas small, large;
  FillDisc(small.target(), {{10.5, 10.5}, 6, 0});
  FillDisc(large.target(), {{10.5, 10.5}, 7, 0});
  EXPECT_EQ(small.at(4, 10), 1);
  EXPECT_EQ(large.at(3, 10), 0);
}

TEST(ScanCircle, SnapsToPixels) {
  // With one sample row per pixel, radii go to a whole number plus a half, so 5.3 + 0.8 = 6.1
  // becomes 6.5. With more rows they go to the nearest half, and 6.1 becomes 6.
  const struct {
    int n;
    float radius, width, outer, inner;
  } cases[] = {{1, 3.7f, 0, 3.5, 3.5},
               {4, 2.3f, 0, 2.5, 2.5},
               {4, 2.2f, 0, 2, 2},
               {1, 5.3f, 1.6f, 6.5, 4.5},
               {2, 5.3f, 1.6f, 6, 4.5}};
  for (const auto [n, radius, width, outer, inner] : cases) {
    const Circle circle = SetUpCircle({1, 0, -5, 0, 2, 0}, n, true, {2.9, 3.5}, radius, width);
    // The transform gives x = 2.9 - 5 = -2.1 and y = 2 * 3.5 = 7, and each moves to the centre of
    // its pixel.
    EXPECT_EQ(circle.centre, (PointD{-2.5, 7.5 * n}));
    EXPECT_EQ(circle.outer_radius, outer);
    EXPECT_EQ(circle.inner_radius, inner);
  }
}

TEST(ScanCircle, HugeCirclesDrawTheirVisiblePart) {
  for (int level : {0, 4}) {
    for (float radius : {1e6f, 3e9f, 1e14f, 1e30f}) {
      // At 1e30 a double cannot hold r + 17, so the rim is put at 0, where the centre is r itself.
      // Even the smallest radius bends the rim by only about 0.0002 over twenty pixels, so it is
      // checked as a straight line.
      const double r = radius, rim = radius < 1e15 ? 17 : 0;
      Canvas around(level), below(level), beside(level), hole(level);
      const double n = around.n;
      FillDisc(around.target(), {{5, 5}, radius, 0});
      FillDisc(below.target(), {{20, (rim + r) * n}, radius, 0});
      FillDisc(beside.target(), {{rim + r, 20}, radius, 0});
      // The inner rim passes through x = rim and the outer one lies a whole radius further on, so
      // what shows is everything right of the hole.
      FillRing(hole.target(), {{rim - r, 20}, 2 * radius, radius});
      EXPECT_TRUE(around.is_full()) << radius;
      EXPECT_TRUE(below.shows([&](PointD p) { return Expected(p.y > rim); })) << radius;
      EXPECT_TRUE(beside.shows([&](PointD p) { return Expected(p.x > rim); })) << radius;
      EXPECT_TRUE(hole.shows([&](PointD p) { return Expected(p.x > rim); })) << radius;
    }
  }
}

TEST(ScanCircle, SenselessNumbersAreHarmless) {
  Random random;
  for (int i = 0; i < 5000; ++i) {
    const PointD centre{random.senseless(), random.senseless()};
    const float radius = float(random.senseless()), width = float(random.senseless());
    Canvas canvas = random.canvas();
    const Circle circle =
        SetUpCircle(random.senseless_transform(), canvas.n, i % 2, centre, radius, width);
    FillInside(canvas.target(), circle);
    FillRing(canvas.target(), circle);
    // True if either number of a pair is NaN, and then nothing may be drawn. For other values,
    // however extreme, it is enough that the calls return.
    if (std::isunordered(centre.x, centre.y) || std::isunordered(radius, width)) {
      ASSERT_TRUE(canvas.is_blank()) << i;
    }
  }
}

}  // namespace
}  // namespace scan_test
