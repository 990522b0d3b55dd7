// Polygon sets, linear paths and segment paths.
#include "rasterizer/scan/path.h"
#include "rasterizer/scan/convex.h"
#include "tests/rasterizer/scan/sample_grid.h"

namespace scan_test {
namespace {

using Figures = std::vector<Polygon>;

// Runs the same figures through a linear path, a segment path or a polygon set, chosen by form, so
// that one oracle can judge all three. GoogleTest builds a new fixture for every test, so the
// filler and random sequence are shared within a test but not between tests.
class ScanPath : public testing::Test {
 protected:
  static constexpr int forms = 3;

  bool fill(int form, Canvas& canvas, const Figures& figures, bool non_zero) {
    std::vector<const PointD*> polygons;
    std::vector<uint32_t> counts;
    Corvane::LinearPath linear;
    Corvane::SegmentPath segments;
    // The even-odd case sets every bit except the winding one, so a fill that looked at other flag
    // bits or compared the whole value would pick the wrong rule.
    linear.flags = segments.flags =
        non_zero ? Corvane::non_zero_winding : ~Corvane::non_zero_winding;
    for (const Polygon& figure : figures) {
      polygons.push_back(figure.data());
      counts.push_back(uint32_t(figure.size()));
      linear.AddFigure(figure);
      // An empty figure has no first point to move to. The other two forms do receive it, with a
      // count of zero. Figures are not closed here, so that is left to the filler.
      if (!figure.empty()) segments.MoveTo(figure[0]);
      for (size_t i = 1; i < figure.size(); ++i) segments.LineTo(figure[i]);
    }
    if (form == 0) return filler_.FillLinearPath(canvas.target(), canvas.to_device(), linear);
    if (form == 1) return filler_.FillSegmentPath(canvas.target(), canvas.to_device(), segments);
    return filler_.FillPolyPolygon(canvas.target(), canvas.to_device(), polygons.data(),
                                   counts.data(), uint32_t(counts.size()), non_zero);
  }

  PathFiller filler_;  // One for all fills of a test: none may leave anything behind.
  Random random_;
};

TEST_F(ScanPath, DrawsTheSamplesInsideByEitherRule) {
  for (int i = 0; i < 900; ++i) {
    Figures figures(random_.below(4));
    // The first six rounds may have over a thousand points per figure. Six is also the number of
    // rounds in which i % forms and i % 2 go through every pairing of form and rule.
    for (Polygon& figure : figures) figure = random_.points(random_.below(i < 6 ? 1200 : 10));
    Canvas canvas = random_.canvas();
    ASSERT_TRUE(fill(i % forms, canvas, figures, i % 2));
    ASSERT_TRUE(canvas.shows(inside_of(figures, i % 2))) << i;
    ASSERT_TRUE(canvas.rows_in_order);
  }
}

TEST_F(ScanPath, RowsMayBeWiderThanAWordOfMarks) {
  struct : RecordSink {
    void DrawSpans(const Span* spans, int count) override {
      for (int i = 0; i < count; ++i) ends.insert(ends.end(), {spans[i].x0, spans[i].x1});
    }
    void DrawRect(const RectI&) override {}
    void DrawPoints(const PixelPoint*, int) override {}
    std::vector<int> ends;
  } sink;
  Corvane::LinearPath path;
  // PointD merely carries the left and right ends here. The figures are out of order, so the
  // filler has to sort them; several ends lie at or next to multiples of 64, and the outer two
  // figures reach past the clip.
  for (auto [x0, x1] : {PointD{500, 999}, {63, 64}, {127, 320}, {-9, 3}}) {
    path.AddFigure({{x0, 0}, {x1, 0}, {x1, 1}, {x0, 1}});
  }
  const uint32_t offset = 0x7FFFFFFF;
  // With one sample row this offset puts the sample at the pixel's centre. The clip runs from
  // column 1 to 512, so -9 becomes 1 and 999 becomes 512.
  ASSERT_TRUE(filler_.FillLinearPath({{1, 0, 512, 1}, 1, &offset, sink}, {}, path));
  EXPECT_EQ(sink.ends, (std::vector{1, 3, 63, 64, 127, 320, 500, 512}));
}

// So a path and a triangle that share a side fit, even where a sample lies on it.
TEST_F(ScanPath, TrianglesOfAnySizeGetTheSamplesOfTheConvexScan) {
  for (int i = 0; i < 3000; ++i) {
    Polygon triangle = random_.senseless_points(3);
    // Vertices on halves of a pixel put samples right on sides and corners, where both scans have
    // to break the tie alike.
    if (i % 4 == 0) {
      for (PointD& p : triangle) p = {random_.below(80) / 2.0, random_.below(80) / 2.0};
    }
    // The copy gives both canvases the same clip and sample rows. Their targets are made
    // afterwards, because a target points into the canvas it came from.
    Canvas path = random_.canvas(), convex = path;
    // The result is ignored: a triangle with a NaN may be refused, and then the convex scan must
    // have drawn nothing either.
    fill(i % forms, path, {triangle}, i % 2);
    FillTriangle(convex.target(), transformed(convex.to_device(), triangle).data());
    ASSERT_TRUE(path.counts == convex.counts) << i;
  }
}

TEST_F(ScanPath, NotANumberFailsWithNothingDrawn) {
  const Polygon good{{3, 3}, {30, 8}, {11, 35}};
  for (int form = 0; form < forms; ++form) {
    Canvas canvas;
    // The bad figure lies wholly above the image and comes after a good one. The fill must still
    // fail before anything of the good figure is drawn, and the same filler must then work
    // normally.
    EXPECT_FALSE(fill(form, canvas, {good, {{0, -9}, {not_a_number, -9}, {5, -7}}}, true));
    EXPECT_TRUE(canvas.is_blank());
    EXPECT_TRUE(fill(form, canvas, {good}, true));
    EXPECT_TRUE(canvas.shows(inside_of({good})));
  }
}

TEST_F(ScanPath, SegmentFiguresAreClosedWhateverEndsThem) {
  const Polygon first{{3, 3}, {18, 8}, {11, 35}}, second{{22, 30}, {38, 2}, {36, 37}};
  const Corvane::SegmentPath::Element ignored{{20, 20}, 2};
  Corvane::SegmentPath path;
  // The first figure is ended by the element that starts the second, and the second by the end of
  // the list. The ignored elements carry a point outside both triangles, so taking one as a vertex
  // would visibly change the shape.
  path.elements = {{first[0], 1},     {first[1], 0x21}, ignored,        {first[2], 1}, ignored,
                   {second[0], 0x48}, {second[1], 1},   {second[2], 1}, ignored};
  Canvas canvas(1);
  EXPECT_TRUE(filler_.FillSegmentPath(canvas.target(), canvas.to_device(), path));
  EXPECT_TRUE(canvas.shows(inside_of({first, second})));
}

}  // namespace
}  // namespace scan_test
