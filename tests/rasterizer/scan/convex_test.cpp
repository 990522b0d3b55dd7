// Triangles, convex polygons, rectangles and the host's triangle lists.
#include <algorithm>
#include <array>

#include "rasterizer/scan/convex.h"
#include "rasterizer/scan/triangles.h"
#include "tests/rasterizer/scan/sample_grid.h"

namespace scan_test {
namespace {

using Corvane::TriangleList;
using Kind = TriangleList::Kind;

// Takes points in pixels and scales them to the canvas's sample rows first. Three points go to the
// triangle routine and other counts to the polygon routine, so a test that wants a triangle
// scanned as a polygon has to call ScanConvexPolygon itself.
void fill(Canvas& canvas, const Polygon& pixels) {
  const Polygon device = transformed(canvas.to_device(), pixels);
  if (device.size() == 3) return FillTriangle(canvas.target(), device.data());
  ScanConvexPolygon(canvas.target(), device.data(), device.size());
}

// Sorting the angles makes the points go once round an ellipse, which is what keeps the polygon
// convex. A radius may be negative, which mirrors the ellipse, so both directions of travel occur.
// A count of 0 gives an empty polygon.
Polygon convex_polygon(Random& random, int count) {
  std::vector<double> angles(count);
  for (double& angle : angles) angle = random.between(0, 6.28);
  std::sort(angles.begin(), angles.end());
  const PointD centre = random.point(), radii{random.between(-40, 40), random.between(-40, 40)};
  Polygon points;
  for (double a : angles) points.push_back(centre + PointD{radii.x * cos(a), radii.y * sin(a)});
  return points;
}

TEST(ScanConvex, DrawsTheSamplesInside) {
  Random random;
  for (int i = 0; i < 1500; ++i) {
    Canvas canvas = random.canvas();
    // Odd rounds draw triangles. Even rounds draw 0 to 11 points, so empty, one-point and
    // two-point shapes are covered too and have to leave the canvas blank.
    const Polygon shape = i % 2 ? random.points(3) : convex_polygon(random, random.below(12));
    fill(canvas, shape);
    ASSERT_TRUE(canvas.shows(inside_of({shape}))) << i;
    ASSERT_TRUE(canvas.rows_in_order);
  }
}

TEST(ScanConvex, SamplesOnLeftAndUpperSidesAreInside) {
  Canvas polygon, rectangle, triangle;
  // With one sample row per pixel the samples lie at .5, so every side here runs through samples.
  // Columns 2.5 to 4.5 and rows 1.5 to 3.5 count as inside, while 5.5 and 4.5 do not, which leaves
  // three by three pixels.
  fill(polygon, {{2.5, 1.5}, {5.5, 1.5}, {5.5, 4.5}, {2.5, 4.5}});
  // The corners are given lower right first; the result has to match the polygon whichever corner
  // leads.
  FillRectangle(rectangle.target(), {}, {5.5, 4.5, 2.5, 1.5});
  fill(triangle, {{2.5, 1.5}, {5.5, 1.5}, {2.5, 4.5}});
  EXPECT_EQ(polygon.picture(6, 5), "...... ..111. ..111. ..111. ......");
  EXPECT_EQ(rectangle.counts, polygon.counts);
  // The sloping side is x + y = 7. In row 1.5 it meets the sample at 5.5, in row 2.5 the one at
  // 4.5 and in row 3.5 the one at 3.5. As a right side it excludes them, so the rows get 3, 2 and
  // 1 pixels.
  EXPECT_EQ(triangle.picture(6, 5), "...... ..111. ..11.. ..1... ......");
}

// Vertices on a grid of eighths put many samples exactly on sides.
TEST(ScanConvex, MeshesAreWatertight) {
  Random random;
  for (int i = 0; i < 200; ++i) {
    constexpr int cells = 7;
    PointD grid[cells + 1][cells + 1];
    for (int y = 0; y <= cells; ++y) {
      for (int x = 0; x <= cells; ++x) {
        // Vertices lie 8 pixels apart and move by at most 1.875, so cells stay convex. The first
        // column is at -6.125 or less and the last at 48 or more, so the mesh reaches past the
        // image on every side.
        grid[y][x] = {8 * x - 8 + random.below(16) / 8.0, 8 * y - 8 + random.below(16) / 8.0};
      }
    }
    Canvas canvas = random.canvas();
    for (int y = 0; y < cells; ++y) {
      for (int x = 0; x < cells; ++x) {
        const PointD a = grid[y][x], b = grid[y][x + 1], c = grid[y + 1][x + 1], d = grid[y + 1][x];
        if (random.below(3) == 0) {
          fill(canvas, {a, b, c, d});
        } else {
          fill(canvas, {a, b, c});
          // This half runs the opposite way round from the one above, so the shared diagonal a to
          // c has to give the same samples to triangles of either direction.
          fill(canvas, {a, d, c});
        }
      }
    }
    // Full means drawn exactly once: a gap between neighbours leaves a 0 and an overlap a 2, and
    // both fail.
    ASSERT_TRUE(canvas.is_full()) << i;
  }
}

TEST(ScanConvex, FansOfHugeTrianglesAreWatertight) {
  Random random;
  for (int i = 0; i < 300; ++i) {
    const PointD hub = random.point();
    Polygon rim;
    for (int k = 0; k < 7; ++k) {
      // Neighbouring rim points are less than 1.7 radians apart, and the last angle stays below
      // 6.2, short of a full turn. So the seven triangles go round the hub once, without
      // overlapping, and cover the image.
      const double angle = 0.9 * k + random.between(0, 0.8);
      // Distances in one fan may differ by hundreds of powers of ten, so a side can join a vertex
      // at 1e4 to one near 1e300.
      const double distance = std::pow(10, random.between(4, i % 2 ? 12 : 300));
      rim.push_back(PointD{cos(angle), sin(angle)} * distance);
    }
    Canvas canvas = random.canvas();
    for (int k = 0; k < 7; ++k) fill(canvas, {hub, rim[k], rim[(k + 1) % 7]});
    ASSERT_TRUE(canvas.is_full()) << i;
  }
}

TEST(ScanConvex, HugeTrianglesDrawTheirVisiblePart) {
  Random random;
  for (double size : {0x1p22, 0x1p31, 0x1p40, 0x1p70, 0x1p1000}) {
    for (int i = 0; i < 60; ++i) {
      // One side passes through the origin, with both ends far away.
      const PointD along{random.below(99) + 1.0, random.below(99) + 1.0};
      const Polygon half{along, along * -1, PointD{along.y, -along.x} * (i % 2 ? 1 : -1)};
      Canvas canvas = random.canvas();
      fill(canvas, transformed({size, 0, 0, 0, size, 0}, half));
      // Near the origin the triangle is a half plane whatever its size: at 999 its other two sides
      // are already at least 999 pixels from the origin. The oracle can therefore use that modest
      // size, where its own arithmetic stays accurate.
      ASSERT_TRUE(canvas.shows(inside_of({transformed({999, 0, 0, 0, 999, 0}, half)}))) << size;

      const PointD tip = random.point(), u = random.point() - tip, v = random.point() - tip;
      Canvas wedge = random.canvas();
      // At the larger sizes adding tip to u * size is lost to rounding, but over such a length
      // that hardly turns the side. The two sides at the tip keep their directions, so the same
      // wedge with sides scaled by 1e5 serves as the expected shape.
      fill(wedge, {tip, tip + u * size, tip + v * size});
      ASSERT_TRUE(wedge.shows(inside_of({{tip, tip + u * 1e5, tip + v * 1e5}}))) << size;
    }
    // This side crosses the whole image between two rows.
    Canvas canvas(4);
    // At x = 0 the first side is at y = 15, and even at the smallest size it rises by less than
    // 0.0002 across the image. With ten sample rows per pixel the nearest samples are at 14.95 and
    // 15.05, so a slight error in the side's position shows as a whole row. The lower side passes
    // near y = 515, far below the image.
    fill(canvas, {{-size, 0}, {size, 30}, {-size, 1000}});
    EXPECT_TRUE(canvas.shows([](PointD p) { return Expected(p.y > 15); })) << size;
  }
}

TEST(ScanConvex, RectanglesFollowTheTransform) {
  Random random;
  for (int i = 0; i < 400; ++i) {
    const double angle = i % 2 ? random.between(0, 6) : 0, scale = random.between(-1, 1);
    // Even rounds have no rotation and keep the sides parallel to the axes. In odd rounds,
    // rotation followed by a vertical scale from -1 to 1 yields a slanted parallelogram, mirrored
    // when the scale is negative.
    const Affine user{cos(angle), -sin(angle), 9, scale * sin(angle), scale * cos(angle), 20};
    const PointD p = random.point(), q = random.point();
    Canvas canvas = random.canvas();
    FillRectangle(canvas.target(), DeviceTransform(user, canvas.n), {p.x, p.y, q.x, q.y});
    ASSERT_TRUE(canvas.shows(inside_of({transformed(user, {p, {q.x, p.y}, q, {p.x, q.y}})}))) << i;
  }
  Canvas canvas(2);
  // Both pairs of corners are in reverse order, and the width of 2e300 is still a finite double.
  FillRectangle(canvas.target(), canvas.to_device(), {-1e300, 1e300, 1e300, -1e300});
  EXPECT_TRUE(canvas.is_full());
}

TEST(ScanConvex, NotANumberDrawsNothing) {
  for (int i = 0; i < 6; ++i) {
    double v[] = {1, 2, 30, 35, 4, 28};
    v[i] = not_a_number;
    Canvas canvas;
    const PointD triangle[] = {{v[0], v[1]}, {v[2], v[3]}, {v[4], v[5]}};
    FillTriangle(canvas.target(), triangle);
    // The rectangle reads just the first four numbers. For i of 4 or 5 it would contain no NaN and
    // would rightly be drawn, so it is left out.
    if (i < 4) FillRectangle(canvas.target(), {}, {v[0], v[1], v[2], v[3]});
    EXPECT_TRUE(canvas.is_blank()) << i;
  }
}

TEST(ScanConvex, ConcaveAndSenselessShapesStayInsideTheClip) {
  Random random;
  for (int i = 0; i < 5000; ++i) {
    Canvas canvas = random.canvas();
    // No picture is compared, because such shapes have no agreed inside for a convex scan. The
    // check is in Canvas::draw, which fails on an empty span or one outside the clip. At least
    // three points are made, since p[0] and p[1] are read below.
    const Polygon p = i % 4 ? random.senseless_points(3 + random.below(5)) : random.points(9);
    ScanConvexPolygon(canvas.target(), p.data(), p.size());
    FillRectangle(canvas.target(), random.senseless_transform(), {p[0].x, p[0].y, p[1].x, p[1].y});
  }
}

TEST(ScanTriangles, Topologies) {
  using Triangles = std::vector<std::array<uint32_t, 3>>;
  const auto triangles = [](Topology topology, uint32_t count) {
    Triangles all;
    // The callback takes the indices as a pack, and the braces turn them into one array, so the
    // order within a triangle is compared as well as the set of triangles.
    ForEachTriangle(topology, count, [&](auto... index) { all.push_back({index...}); });
    return all;
  };
  // Vertices 6 and 7 do not complete a third triangle and are dropped.
  EXPECT_EQ(triangles(Topology::List, 8), (Triangles{{0, 1, 2}, {3, 4, 5}}));
  EXPECT_EQ(triangles(Topology::Strip, 5), (Triangles{{0, 1, 2}, {1, 2, 3}, {2, 3, 4}}));
  // The fan's middle and last vertices swap places in every second triangle. That way a side
  // shared by two neighbours is listed in the same direction in both: 3, 2 and then 3, 4 both
  // start with 0 to 3.
  EXPECT_EQ(triangles(Topology::Fan, 6), (Triangles{{0, 1, 2}, {0, 3, 2}, {0, 3, 4}, {0, 5, 4}}));
  EXPECT_EQ(triangles(Topology::Fan, 2), Triangles{});
}

// The scratch size is passed in bytes with 15 to spare, which is too little for another point. The
// callee has to round down to whole points, because the buffer behind the pointer holds exactly
// scratch_points of them.
Canvas fill_list(const TriangleList& list, size_t scratch_points) {
  Canvas canvas(2);
  Polygon scratch(scratch_points);
  FillTriangleList(canvas.target(), canvas.to_device(), list, scratch.data(),
                   scratch_points * sizeof(PointD) + 15);
  return canvas;
}

TEST(ScanTriangleList, EveryKindOfPartDrawsItsShape) {
  const Polygon p{{9, 2}, {20, 1}, {31, 5}, {38, 19}, {33, 33}, {18, 39}, {5, 30}, {1, 14}};
  const std::pair<Kind, Polygon> parts[] = {
      {Kind::Fan, p},
      {Kind::ConvexPolygon, p},
      {Kind::Strip, {p[0], p[1], p[7], p[2], p[6], p[3], p[5], p[4]}},
      {Kind::Triangles,
       {p[0], p[1], p[2], p[2], p[3], p[4], p[4], p[5], p[6], p[6], p[7], p[0], p[0], p[2], p[4],
        p[4], p[6], p[0]}}};
  for (const auto& [kind, points] : parts) {
    // The shape has eight points, so 3, 4 and 7 force it to be drawn in pieces, 8 just fits and 9
    // leaves room. Wherever it is cut, a sample on the cut may be drawn once only.
    for (size_t scratch : {3, 4, 7, 8, 9}) {
      TriangleList list;
      list.AddPart(kind, points);
      EXPECT_TRUE(fill_list(list, scratch).shows(inside_of({p}))) << int(kind) << " " << scratch;
    }
  }
}

TEST(ScanTriangleList, PassesOverWhatMakesNoTriangle) {
  const Polygon triangle{{3, 3}, {30, 8}, {11, 35}};
  // Counts are in coordinates, two to a point: 5 is two and a half points and 9 is four and a
  // half. A count of 0 puts the next header directly after this one, and kind 77 can be passed
  // over by its count alone.
  const std::pair<Kind, uint32_t> parts[] = {{Kind::Triangles, 5},     {Kind::Fan, 5},
                                             {Kind::Strip, 3},         {Kind::Strip, 0},
                                             {Kind::ConvexPolygon, 9}, {Kind(77), 7}};
  for (const auto& [kind, count] : parts) {
    TriangleList list;
    list.elements.push_back({{kind, count}});
    // Read as a header, any of these would swallow the rest of the list.
    for (uint32_t i = 0; i < count; ++i) list.elements.emplace_back().coordinate = i * i + 0.1;
    list.AddPart(Kind::Triangles, triangle);
    list.AddPart(kind, triangle);
    // Removing the last coordinate leaves a final part whose header promises more than the list
    // still holds. It must be dropped without reading past the end.
    list.elements.pop_back();
    // Two points of scratch cannot hold a triangle, yet the valid one in the middle of the list
    // still has to appear.
    EXPECT_TRUE(fill_list(list, 2).shows(inside_of({triangle}))) << int(kind);
  }
}

}  // namespace
}  // namespace scan_test
