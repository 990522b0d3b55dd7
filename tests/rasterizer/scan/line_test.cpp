// Thin and wide lines.
#include "rasterizer/scan/line.h"
#include "tests/rasterizer/scan/sample_grid.h"

namespace scan_test {
namespace {

constexpr LineStyle thin{false, false, {}}, wide{true, false, {}}, wide_capped{true, true, {}};

// Consecutive pairs of points are separate lines. The canvas is taken by value and returned, so a
// caller can supply its own clip and sample level and gets back the copy that was drawn on.
Canvas lines(const LineStyle& style, const Polygon& points, Canvas canvas = Canvas()) {
  DrawLines(canvas.target(), {}, style, points.data(), uint32_t(points.size()));
  return canvas;
}

Canvas polyline(const LineStyle& style, const Polygon& points, bool closed) {
  Canvas canvas;
  DrawPolyline(canvas.target(), {}, style, points.data(), uint32_t(points.size()), closed);
  return canvas;
}

TEST(ScanLine, ThinEndPixels) {
  // Columns have their centres at .5. From 2.5 to 6.5 both end centres count, giving five pixels;
  // from 2 to 6 the centres 2.5 to 5.5 lie between the ends, giving four, in either direction.
  EXPECT_EQ(lines(thin, {{2.5, 0.5}, {6.5, 0.5}}).picture(8, 1), "..11111.");
  EXPECT_EQ(lines(thin, {{2, 0.5}, {6, 0.5}}).picture(8, 1), "..1111..");
  EXPECT_EQ(lines(thin, {{6, 0.5}, {2, 0.5}}).picture(8, 1), "..1111..");
  EXPECT_EQ(lines(thin, {{0.5, 1.2}, {0.5, 4.8}}).picture(1, 6), ". 1 1 1 1 .");
  // The line from 0.2 to 0.8 passes the centre 0.5 and gets its pixel. The one from 1.6 to 1.9
  // passes no centre and draws nothing.
  EXPECT_EQ(lines(thin, {{0.2, 0.5}, {0.8, 0.5}, {1.6, 0.5}, {1.9, 0.5}}).picture(2, 1), "1.");
  EXPECT_TRUE(lines(thin, {{2.5, 2.5}, {2.5, 2.5}}).is_blank());

  // The line is in the next row at the centre of its first column, and likewise at its other end.
  EXPECT_EQ(lines(thin, {{0.1, 0.9}, {2.9, 2.1}}).picture(3, 3), "... 111 ...");
}

TEST(ScanLine, PolylinesHaveCapsWhereSegmentsJoin) {
  const Polygon corner{{2, 0.5}, {6, 0.5}, {6, 0.5}, {6, 3}};
  // A 2 marks a pixel drawn by both segments. The first ends at x = 6, and its cap at the join
  // carries it to 6.5, the centre of column 6. The repeated point has no length and must not cost
  // the join its cap.
  EXPECT_EQ(polyline(thin, corner, false).picture(7, 4), "..11112 ......1 ......1 .......");

  const Polygon square{{0.5, 0.5}, {3.5, 0.5}, {3.5, 2.5}, {0.5, 2.5}};
  Polygon repeated = square;
  repeated.push_back(square[0]);
  for (const LineStyle& style : {thin, wide_capped}) {
    EXPECT_EQ(polyline(style, square, false).picture(4, 3), "1112 ...1 1112");
    EXPECT_EQ(polyline(style, square, true).picture(4, 3), "2112 1..1 2112");
    // Repeating the first point at the end must not add a closing segment or lose the caps there,
    // so the result equals that of the plain closed square.
    EXPECT_EQ(polyline(style, repeated, true).picture(4, 3), "2112 1..1 2112");
    // Closing a single segment does not draw it a second time on the way back, or these would be
    // 2s.
    EXPECT_EQ(polyline(style, {square[0], square[1]}, true).picture(5, 1), "1111.");
  }
  EXPECT_EQ(polyline(wide, square, false).picture(4, 3), "1112 ...1 1112");
  // Free ends of an uncapped line stay bare. A cap at the start would reach x = 0.5 and fill
  // column 0, and one at the end would reach y = 2.5 and fill row 2. At the corner both segments
  // are extended, hence the 2.
  EXPECT_EQ(polyline(wide, {{1, 0.5}, {3.5, 0.5}, {3.5, 2}}, false).picture(4, 3),
            ".112 ...1 ....");
}

// Along its longer axis a line has one pixel at each step: the one it passes through.
TEST(ScanLine, ThinLinesFollowTheSegment) {
  Random random;
  for (int i = 0; i < 3000; ++i) {
    const PointD p = random.point(), q = random.point();
    Canvas canvas = lines(thin, {p, q}, random.canvas(0));
    const RectI clip = canvas.target().clip;
    const bool flat = std::abs(q.x - p.x) > std::abs(q.y - p.y);
    ASSERT_TRUE(canvas.shows([&](PointD centre) {
      // Here t tells how far along the line this pixel's column or row lies, measured on the
      // longer axis. The offset from the centre is then zero on that axis apart from rounding, so
      // adding its two parts gives the distance across.
      const double t = flat ? (centre.x - p.x) / (q.x - p.x) : (centre.y - p.y) / (q.y - p.y);
      const PointD off = p + (q - p) * t - centre;
      const double distance = std::abs(off.x + off.y);
      const auto holds = [&](PointD end) {
        return std::abs(end.x - centre.x) < 0.5 && std::abs(end.y - centre.y) < 0.5;
      };
      const bool at_border = centre.x < clip.x0 + 1 || centre.x > clip.x1 - 1 ||
                             centre.y < clip.y0 + 1 || centre.y > clip.y1 - 1;
      // The pixels that hold an end depend on the finer end rules, and next to the clip border a
      // line may be moved by a pixel, so neither is held to an exact answer. Drawing such a pixel
      // twice still fails.
      if (holds(p) || holds(q) || (at_border && distance < 1)) return Expected::Either;
      return Expected(t > 0 && t < 1 && distance < 0.5);
    })) << i;
  }
}

// These slope by less than the walk's smallest step, which rounded takes them over the border.
TEST(ScanLine, ThinLinesAlongTheClipBorderStayInside) {
  const double start = 3 - 2e-10, end = 3 - 1e-15;
  const Polygon points{{0, start}, {1, end}, {start, 0}, {end, 1}};
  // The right pixels are in the last row and the last column. A step over the border would reach
  // row or column 3, which Canvas::draw rejects.
  EXPECT_EQ(lines(thin, points, Canvas(0, {0, 0, 3, 3})).picture(3, 3), "..1 ... 1..");
}

TEST(ScanLine, WideLinesAreOnePixelWideUnderAnyTransform) {
  Random random;
  for (int i = 0; i < 400; ++i) {
    const Affine user{2, 0.5, -20, 0, 0.5, 8};
    const Polygon ends = random.points(2);
    Canvas canvas = random.canvas();
    // The wide flag is set only with one sample row per pixel. With more rows a thin style has to
    // give the same band, so the expected shape below does not depend on that flag.
    const LineStyle style{canvas.n == 1, i % 2 == 1, {}};
    // Unlike the fills, this takes the transform to pixels and not one scaled to sample rows.
    DrawLines(canvas.target(), user, style, ends.data(), 2);

    const PointD p = user(ends[0]), d = user(ends[1]) - p;
    const double length = std::hypot(d.x, d.y), cap = style.cap_ends ? 0.5 : 0;
    const Affine along{d.x / length, -d.y / length, p.x, d.y / length, d.x / length, p.y};
    // The band is built in pixels after the transform, half a pixel to either side, so the
    // stretching and slanting in user must not change its width. Caps add half a pixel at both
    // ends.
    const Polygon band{{-cap, -0.5}, {length + cap, -0.5}, {length + cap, 0.5}, {-cap, 0.5}};
    ASSERT_TRUE(canvas.shows(inside_of({transformed(along, band)}))) << i;
  }
}

TEST(ScanLine, HugeLinesDrawTheirVisiblePart) {
  for (double size : {0x1p24, 0x1p33, 0x1p70, 0x1p1000}) {
    for (const LineStyle& style : {thin, wide}) {
      const auto cross = [&](double s) {
        // Scaling moves the far ends but leaves the visible part alone: a line through the origin,
        // a vertical one at x = 7.3, and one that starts inside the image. At 64 the far ends are
        // already outside the image, which makes that size the reference.
        return lines(style, {{-8 * s, -3 * s},
                             {8 * s, 3 * s},
                             {7.3, s},
                             {7.3, -s},
                             {5.25, 30.25},
                             {5.25 + 8 * s, 30.25 - s}})
            .counts;
      };
      EXPECT_TRUE(cross(size) == cross(64)) << size;
    }
  }
}

TEST(ScanLine, SenselessNumbersAreHarmless) {
  Random random;
  for (int i = 0; i < 5000; ++i) {
    Canvas canvas = random.canvas(i % 3 ? 0 : 4);
    const Polygon points = random.senseless_points(random.below(9));
    // There is no expected picture; what can fail is the clip check in Canvas::draw. The polyline
    // is closed and may have from 0 to 8 points.
    DrawPolyline(canvas.target(), random.senseless_transform(), i % 2 ? thin : wide_capped,
                 points.data(), uint32_t(points.size()), true);
  }
  for (const LineStyle& style : {thin, wide}) {
    // Both lines have one good end and one with a NaN, and neither may draw a part starting from
    // the good end.
    EXPECT_TRUE(lines(style, {{3, 3}, {not_a_number, 9}, {3, not_a_number}, {9, 9}}).is_blank());
  }
}

}  // namespace
}  // namespace scan_test
