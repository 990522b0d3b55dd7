// Paint worked out by hand, and what the walkers promise about fetching.
#include "pipeline/pipeline.h"

#include <gtest/gtest.h>

#include "tests/pipeline/pipeline_model.h"

namespace {

using namespace pipeline_model;

// A pipeline that copies its paint onto one pixel row.
struct Easel {
  explicit Easel(PixelLayout layout, int width = 1, int sub_scanlines = 1)
      : canvas(layout, width, 1, sub_scanlines), source{layout, {}}, stage1{layout, {}} {
    setup.op = BlendOp::copy;
    // Both pointers lead to the easel's own colour, so set_color takes effect however late it
    // runs. A copied easel would still paint from the colour of the first.
    setup.paint_straight = setup.paint_premultiplied = &color;
  }

  void set_color(const Values& values) { color = pack(values, value_size(canvas.layout)); }

  template <class Draw>
  void with_pipeline(Draw draw) {
    LiveCanvas live(canvas);
    // A failed assertion returns from this function only: nothing is drawn or read back, and the
    // calling test carries on with its own checks.
    ASSERT_TRUE(pipeline.attach(live.surface()));
    pipeline.select(setup);
    draw();
    live.read_back();
  }
  void draw(const std::vector<Span>& spans) {
    with_pipeline([&] { pipeline.draw_spans(spans.data(), int(spans.size())); });
  }

  // In DeviceN, as paper values.
  Values first_pixel() const {
    const PixelLayout layout = canvas.layout;
    Values pixel = unpack(canvas.pixels[0].data(), layout.channels(), layout.channel_size());
    // XOR with the full value turns a channel round, so a stored 55 reads as 200 in eight bits.
    // Alpha, which follows the colorants, stays as it is.
    for (int c = 0; c < layout.colorants && layout.device_n(); ++c) pixel[c] ^= full(layout);
    return pixel;
  }

  Canvas canvas;
  FakeSource source, stage1;
  AnyPixel color{};
  PipelineSetup setup;
  Pipeline pipeline;
};

// The expected values are colour times tint alpha plus tint times colour alpha, capped at full,
// and the colour's alpha is kept. With five inks the first channel is 30000 * 60000 / 65535 +
// 50000 * 40000 / 65535 = 27466 + 30518 = 57984. The fifth ink is absent from the tint and counts
// as bare paper: 36622 + 40000 is capped at 65535.
TEST(Pipeline, TintsPaint) {
  const struct {
    PixelLayout layout;
    Values color, tint, expected;
    uint8_t paint_selector = process_selector;
    PixelFormat tint_format = {};
  } cases[] = {
      // The sum of two products is rounded once in RGB, and each of them in DeviceN.
      {{PixelKind::RGB8, 3}, {1, 128, 0, 128}, {1, 255, 0, 128}, {1, 192, 0, 128}},
      {{PixelKind::DeviceN8, 4}, {1, 128, 0, 0, 128}, {1, 255, 0, 0, 128}, {2, 192, 0, 0, 128}},
      {{PixelKind::RGB16, 3}, {65535, 1, 0, 65535}, {65535, 2, 0, 65535}, {65535, 3, 0, 65535}},
      {{PixelKind::DeviceN16, 5},
       {30000, 20000, 10000, 0, 40000, 40000},
       {50000, 25000, 0, 60000, 60000},
       {57984, 33570, 9155, 36622, 65535, 40000}},
      // A colour of one ink, and a tint of one ink.
      {{PixelKind::DeviceN8, 6},
       {100, 100, 100, 100, 100, 29, 100},
       {0, 0, 0, 0, 255},
       {200, 200, 200, 200, 200, 29, 100},
       5},
      {{PixelKind::DeviceN8, 4},
       {10, 20, 30, 40, 255},
       {0, 0, 0, 5, 255},
       {255, 25, 255, 255, 255},
       process_selector,
       {enumPixelFormat::AT8, 1}},
  };
  for (const auto& c : cases) {
    Easel easel(c.layout);
    easel.set_color(c.color);
    easel.stage1.samples = {c.tint};
    easel.setup.stage1_source = easel.stage1.unit(c.tint_format);
    easel.setup.combine_mode = CombineMode::combine_tint;
    easel.setup.paint_selector = c.paint_selector;
    easel.draw({{0, 1, 0}});
    EXPECT_EQ(easel.first_pixel(), c.expected);
  }
}

// Inks that a sample lacks are filled with bare paper, which is 255 in a straight sample but
// equals alpha, here 200, in a premultiplied one. The last case names ink 6 where the inks run
// from 0 to 5, so its value 40 appears nowhere.
TEST(Pipeline, WidensSamplesWithBarePaper) {
  const struct {
    PixelFormat format;
    bool straight;
    Values expected;
  } cases[] = {
      {{enumPixelFormat::ACMYK8, 0}, false, {10, 20, 30, 40, 200, 200, 200}},
      {{enumPixelFormat::ACMYK8, 0}, true, {10, 20, 30, 40, 255, 255, 200}},
      {{enumPixelFormat::AT8, 5}, false, {200, 200, 200, 200, 200, 40, 200}},
      {{enumPixelFormat::AT8, 6}, false, {200, 200, 200, 200, 200, 200, 200}},
  };
  for (const auto& c : cases) {
    Easel easel({PixelKind::DeviceN8, 6});
    easel.source.samples = {{10, 20, 30, 40, 200}};
    easel.setup.source = easel.source.unit(c.format, c.straight);
    easel.draw({{0, 1, 0}});
    EXPECT_EQ(easel.first_pixel(), c.expected);
  }
}

// For the tint case, coverage 64 first scales the paint to red 64 and alpha 32. Red becomes 50 *
// 223 / 255 + 64 * 200 / 255 = 44 + 50 = 94, and alpha stays 200. For destination_in the factor is
// (127 + 64) / 255, the uncovered part plus the covered part times the paint's alpha, so 100
// becomes 75.
TEST(Pipeline, FadesEachOperationOutWithCoverage) {
  const struct {
    BlendOp op;
    Values color;
    uint8_t coverage;
    Values before, after;
  } cases[] = {
      {BlendOp::copy, {0, 0, 0, 128}, 255, {255, 255, 255, 255}, {127, 127, 127, 255}},
      {BlendOp::modulate, {0, 0, 0, 255}, 128, {200, 100, 50, 255}, {100, 50, 25, 255}},
      {BlendOp::tint, {255, 0, 0, 128}, 64, {50, 100, 150, 200}, {94, 87, 131, 200}},
      {BlendOp::destination_in, {0, 0, 0, 128}, 128, {100, 50, 200, 255}, {75, 37, 150, 191}},
      {BlendOp::multiply_atop, {64, 64, 64, 128}, 128, {200, 200, 200, 255}, {175, 175, 175, 255}},
  };
  for (const auto& c : cases) {
    Easel easel({PixelKind::RGB8, 3});
    std::copy(c.before.begin(), c.before.end(), easel.canvas.pixels[0].begin());
    easel.set_color(c.color);
    easel.setup.op = c.op;
    easel.with_pipeline([&] { easel.pipeline.draw_coverage_mask({{0, 0, 1, 1}, &c.coverage, 1}); });
    EXPECT_EQ(easel.first_pixel(), c.after) << int(c.op);
  }
}

// Both sample rows belong to one pixel row, so overlapping spans such as 12 to 30 and 10 to 28
// must share one fetch of columns 10 to 29. Columns 30 to 59 and 770 to 799 are left unchecked,
// which allows a fetch to run somewhat past its spans.
TEST(Pipeline, FetchesAPixelRowOnceAndSkipsWideGaps) {
  Easel easel({PixelKind::RGB8, 3}, 900, 2);
  easel.source.samples = {{1, 2, 3, 4}};
  easel.setup.source = easel.source.unit();
  easel.draw({{12, 30, 0}, {800, 820, 0}, {10, 28, 1}, {803, 823, 1}});
  const auto fetched = [&](int x0, int x1, int times) {
    const auto first = easel.source.fetches.begin();
    return std::all_of(first + x0, first + x1, [&](int n) { return n == times; });
  };
  EXPECT_TRUE(fetched(10, 30, 1) && fetched(800, 823, 1));
  EXPECT_TRUE(fetched(0, 10, 0) && fetched(60, 770, 0) && fetched(823, 900, 0));
}

// The source shows a sample's column, plus one more than the column from which it was stepped.
TEST(Pipeline, StepsFromTheStartOfTheSpansOfTheFirstSampleRow) {
  const auto drawn = [](PixelKind kind, const DepthSlope* slope) {
    Easel easel({kind, 3}, 10, 2);
    for (int i = 0; i < 99; ++i) easel.source.samples.push_back({i, 0, 0, 0});
    easel.setup.source = easel.source.unit();
    easel.setup.source.steps = true;
    easel.setup.clip = {1, 0, 1};
    // Hides column 2 in the first sample row only. The span there still starts at 2, so the clip
    // must not move the column from which stepping begins.
    easel.canvas.clip[0][2] = 1;
    const Span spans[] = {{2, 5, 0}, {7, 9, 0}, {1, 10, 1}};
    easel.with_pipeline([&] {
      // Both calls get the same spans, and the depth slope decides which walker runs.
      slope ? easel.pipeline.draw_interp_spans(spans, 3, *slope)
            : easel.pipeline.draw_spans(spans, 3);
    });
    Values shown;
    for (const auto& row : easel.canvas.pixels) {
      for (int x = 0; x < 10; ++x) shown.push_back(row[x * easel.canvas.layout.pixel_size()]);
    }
    return shown;
  };
  // Column 3 lies in the span that starts at 2 and shows 3 + 2 + 1 = 6, while column 7 starts its
  // own span and shows 7 + 7 + 1 = 15. In the second row, columns 1, 5, 6 and 9 lie outside the
  // first row's spans and show their plain number.
  EXPECT_EQ(drawn(PixelKind::RGB8, nullptr), (Values{0, 0, 0, 6, 7, 0, 0, 15, 16, 0,  //
                                                     0, 1, 5, 6, 7, 5, 6, 15, 16, 9}));
  const Values unstepped{0, 0, 0, 3, 4, 0, 0, 7, 8, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
  const DepthSlope level{};
  // Drawing with depth, even on a level slope, and drawing in sixteen bits both leave the source
  // unstepped, although it offers steps.
  EXPECT_EQ(drawn(PixelKind::RGB8, &level), unstepped);
  EXPECT_EQ(drawn(PixelKind::RGB16, nullptr), unstepped);
}

// Each pixel takes its left neighbour's old value. Reading what was just written would smear the
// first pixel along the row. The second span makes it harder: its source, pixel 2, has already
// been overwritten by the first span, yet pixel 3 must still become 3.
TEST(Pipeline, SourceMayBeTheRowItIsDrawnInto) {
  Easel easel({PixelKind::RGB8, 3}, 4);
  std::vector<uint8_t>& row = easel.canvas.pixels[0];
  row = {1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4};
  // Reads one pixel to the left of the run, so a run must not start at column 0.
  const auto from_the_left = [](const void* pixels, void* out, const SampleRun& run) {
    std::memcpy(out, static_cast<const uint8_t*>(pixels) + 4 * (run.x - 1), 4 * run.count);
  };
  const LentImage lent{row.data(), 16, 4, {1, 0, 4, 1}};
  easel.setup.source = {row.data(), from_the_left, {}, false, false, &lent};
  easel.draw({{1, 3, 0}, {3, 4, 0}});
  EXPECT_EQ(row, (std::vector<uint8_t>{1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3}));
}

TEST(Pipeline, CountSaturates) {
  Easel easel({PixelKind::RGB8, 3}, 100);
  easel.setup.output = PipelineOutput::Count;
  // Only 15 below the limit, so the first span passes it, and the single pixel after that would
  // wrap a full counter to 0.
  easel.pipeline.pixel_count = 0xFFFFFFF0;
  easel.draw({{0, 100, 0}, {0, 1, 0}});
  EXPECT_EQ(easel.pipeline.pixel_count, 0xFFFFFFFF);
}

}  // namespace
