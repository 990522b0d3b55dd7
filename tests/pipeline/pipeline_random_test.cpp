// The walkers against the model, over random planes, setups and records.
#include <gtest/gtest.h>

#include <climits>
#include <random>
#include <utility>

#include "tests/pipeline/pipeline_model.h"

namespace {

using namespace pipeline_model;

// A random canvas and setup, and random records drawn by both the pipeline and the model.
class Trial {
 public:
  // The model copies canvas_, so both sides start out equal. Members are initialized in
  // declaration order: live_ and model_ need a finished canvas_, and random_setup fills the
  // paints, levels_ and sources_, which must therefore be declared before model_. The setup points
  // at these members, so a Trial must not be moved.
  Trial(PixelLayout layout, BlendOp op, unsigned seed)
      : random_(seed),
        layout_(layout),
        canvas_(random_canvas()),
        model_{canvas_, random_setup(op)} {}

  testing::AssertionResult run() {
    if (!pipeline_.attach(live_.surface())) return testing::AssertionFailure() << "no memory";
    pipeline_.select(model_.setup);
    // All steps share one setup and build on each other's planes and pixels. Comparing after each
    // one names the first kind of record that went wrong. The shape comes again at the end, to
    // draw after a layer.
    const std::pair<const char*, void (Trial::*)()> steps[] = {
        {"spans", &Trial::spans},
        {"shape", &Trial::shape},
        {"sloping spans", &Trial::sloping_spans},
        {"points", &Trial::points},
        {"bit mask", &Trial::bit_mask},
        {"rect", &Trial::rect},
        {"coverage", &Trial::coverage},
        {"layer", &Trial::layer},
        {"second shape", &Trial::shape}};
    for (const auto& [name, step] : steps) {
      (this->*step)();
      if (const char* what = difference())
        return testing::AssertionFailure() << name << ": " << what;
    }
    return testing::AssertionSuccess();
  }

 private:
  static constexpr int height = 2;

  // The limit must be above zero, as it is a divisor.
  int below(int limit) { return int(random_() % limit); }
  template <class T>
  T one_of(std::initializer_list<T> choices) {
    return choices.begin()[below(int(choices.size()))];
  }

  // Stretches of one value, so that there are long runs as well as short ones.
  template <class T, class Pick>
  void fill(std::vector<T>& row, Pick pick) {
    // A stretch of 1 picks each value anew, while 4 and 40 repeat the previous one 3 times in 4
    // and 39 times in 40. The first element has no previous one and is picked.
    const int stretch = one_of({1, 4, 40});
    for (size_t i = 0; i < row.size(); ++i) row[i] = i && below(stretch) ? row[i - 1] : T(pick());
  }

  int random_depth() { return one_of({0, 32767, 32768, 40000, 65535, below(65536)}); }

  Values random_values(int count) {
    Values values(count);
    // The full value is listed because below can't return it. Colours are independent of alpha and
    // may exceed it.
    for (int& v : values)
      v = one_of({0, full(layout_), below(full(layout_)), below(full(layout_))});
    return values;
  }

  Canvas random_canvas() {
    // One canvas in 30 is 700 wide, the others 1 to 70.
    return random_canvas(below(30) ? 1 + below(70) : 700, one_of({1, 1, 1, 2, 4, 6, 10}));
  }

  // In stretches, a pixel's samples are equal, and so are their depths and clip bits.
  Canvas random_canvas(int width, int n) {
    Canvas canvas(layout_, width, height, n);
    for (auto& row : canvas.depth) fill(row, [&] { return random_depth(); });
    for (auto& row : canvas.clip) fill(row, [&] { return below(256); });
    for (auto& row : canvas.pixels) fill(row, [&] { return one_of({0, 255, below(256)}); });
    std::vector<bool> equal(height * width);
    // Two picks in three mark a pixel whose sample rows then repeat its first one.
    fill(equal, [&] { return below(3); });
    for (int y = 0; y < height * n; ++y) {
      for (int x = 0, top = y - y % n, size = layout_.pixel_size(); x < width; ++x) {
        if (!equal[y / n * width + x]) continue;
        canvas.depth[y][x] = canvas.depth[top][x];
        canvas.clip[y][x] = canvas.clip[top][x];
        // In a pixel's first sample row, source and target are the same bytes, which memcpy
        // doesn't allow.
        std::memmove(&canvas.pixels[y][x * size], &canvas.pixels[top][x * size], size);
      }
    }
    return canvas;
  }

  // Appends to the source's samples, so it is called once for each source.
  SourceUnit random_source(FakeSource& source) {
    source.layout = layout_;
    for (int i = 0; i < 23; ++i)
      source.samples.push_back(random_values(layout_.device_n() ? 5 : 4));
    if (!layout_.device_n() || below(2)) return source.unit({}, below(2));
    const auto type = layout_.channel_size() == 1 ? enumPixelFormat::AT8 : enumPixelFormat::AT16;
    // The last two choices match no channel in Model::sample, so a sample without any ink is tried
    // too.
    const int selector = one_of({below(layout_.colorants), 3, layout_.colorants, 255});
    return source.unit({type, uint8_t(selector)}, below(2));
  }

  PipelineSetup random_setup(BlendOp op) {
    // The two paints are drawn independently, so using one in place of the other changes the
    // result.
    straight_ = pack(random_values(layout_.channels()), value_size(layout_));
    premultiplied_ = pack(random_values(layout_.channels()), value_size(layout_));
    // Five coarse steps of 63 that still reach the top: 52 gives 63, 254 gives 252, and 255 gives
    // 252 + 3 = 255. The table thus differs from plain coverage.
    for (int i = 0; i < 256; ++i) levels_[i] = uint8_t(i / 52 * 63 + i / 255 * 3);

    PipelineSetup setup;
    setup.output = below(5) ? PipelineOutput::Pixels : PipelineOutput(1 + below(2));
    setup.clip_write_op = ClipWriteOp(below(3));
    setup.clip = {one_of<uint8_t>({0, 0, 1, 0x82}), uint8_t(below(256)),
                  one_of<uint8_t>({1, 0x80})};
    setup.depth_mode = DepthMode(below(4) ? below(8) : 0);
    setup.depth_value = uint16_t(random_depth());
    setup.paint_straight = &straight_;
    setup.paint_premultiplied = &premultiplied_;
    // Must agree with the alpha of the premultiplied paint, so it is read back from there and not
    // chosen at random.
    setup.paint_opaque =
        unpack(premultiplied_.bytes, layout_.channels(), value_size(layout_)).back() ==
        full(layout_);
    if (layout_.device_n() && below(2)) setup.paint_selector = uint8_t(below(layout_.colorants));
    if (below(2)) setup.source = random_source(sources_[0]);
    if (below(8)) setup.stage1_source = random_source(sources_[1]);
    setup.combine_mode = CombineMode(below(3));
    setup.colorize_source = below(3) == 0;
    setup.coverage_levels = below(2) ? levels_ : nullptr;
    setup.op = op;
    setup.linear_blending = below(2);
    setup.channel_mask = uint32_t(random_());
    return setup;
  }

  Span random_span(int y) {
    // x0 stays below the width, so room is at least 1 and no span is empty or passes the right
    // edge. The lengths are all of the room, any part of it, or 9 at most.
    const int x0 = below(3) ? below(canvas_.width) : 0, room = canvas_.width - x0;
    return {x0, x0 + one_of({room, 1 + below(room), 1 + below(std::min(room, 9))}), y};
  }

  // They overlap, and stay in one row for a while.
  std::vector<Span> random_spans() {
    // The list may be empty, so a count of zero is drawn as well.
    std::vector<Span> spans(below(12));
    int y = 0;
    for (Span& span : spans) {
      if (below(3) == 0) y = below(height * canvas_.sub_scanlines);
      span = random_span(y);
    }
    return spans;
  }

  RectI random_area() {
    const Span span = random_span(below(height));
    // Areas reach down to the last pixel row, so they are one or two rows high and never empty.
    return {span.x0, span.y, span.x1, height};
  }

  void spans() {
    const std::vector<Span> list = random_spans();
    pipeline_.draw_spans(list.data(), int(list.size()));
    model_.draw_spans(list.data(), int(list.size()));
  }

  // In the order of scan conversion: two bands whose sides lean.
  void shape() {
    std::vector<Span> list;
    int sides[4];
    for (int& x : sides) x = below(canvas_.width + 1);
    for (int y = below(2); y < height * canvas_.sub_scanlines; ++y) {
      for (int& x : sides) x = std::clamp(x + one_of({0, 0, 0, 1, -1, 9}), 0, canvas_.width);
      // Sides may cross as they move. Sorting keeps the two bands apart and in order from left to
      // right, and a band whose sides meet gives no span in that row.
      std::sort(sides, sides + 4);
      for (int i : {0, 2}) {
        if (sides[i] < sides[i + 1]) list.push_back({sides[i], sides[i + 1], y});
      }
    }
    pipeline_.draw_spans(list.data(), int(list.size()));
    model_.draw_spans(list.data(), int(list.size()));
  }

  void rect() {
    const RectI area = random_area();
    pipeline_.draw_rect(area);
    // The pipeline gets the area in pixel rows; the model draws the same area as one span for each
    // sample row.
    for (int y = area.y0 * canvas_.sub_scanlines; y < area.y1 * canvas_.sub_scanlines; ++y) {
      const Span span{area.x0, area.x1, y};
      model_.draw_spans(&span, 1);
    }
  }

  void sloping_spans() {
    const std::vector<Span> list = random_spans();
    // With 12 fraction bits, the first choice steps by up to 2048 depths per pixel and the second
    // by about one. The extremes run far past the depth range within a few pixels, where a 32-bit
    // sum would overflow.
    const int step = one_of(
        {below(1 << 24) - (1 << 23), below(9000) - 4500, 1 << 27, -(1 << 26), INT_MAX, INT_MIN});
    // One slope in eight is not finite or is enormous, so that the start of the span must be
    // limited before it becomes an integer.
    const float wild = one_of({NAN, INFINITY, -INFINITY, 1e30f});
    const DepthSlope slope{below(8) ? float(step) : wild, float(below(1 << 22)),
                           random_depth() * 4096.0f, step};
    pipeline_.draw_interp_spans(list.data(), int(list.size()), slope);
    model_.draw_interp_spans(list.data(), int(list.size()), slope);
  }

  void points() {
    // Points are drawn only where a pixel has one sample.
    if (canvas_.sub_scanlines > 1) return;
    std::vector<PixelPoint> list(below(150));
    int x = below(canvas_.width), y = 0;
    for (PixelPoint& point : list) {
      // Moves by at most two pixels, so points repeat, touch or leave small gaps, in both
      // directions.
      x = std::clamp(x + below(5) - 2, 0, canvas_.width - 1);
      if (below(4) == 0) y = below(height);
      point = {x, y};
    }
    pipeline_.draw_points(list.data(), int(list.size()));
    model_.draw_points(list.data(), int(list.size()));
  }

  // Rows that fill their heap block exactly, running up or down.
  std::pair<const uint8_t*, ptrdiff_t> random_mask(int row_size, int rows) {
    // Replaces the mask that the previous call returned, so pointers from that call are no longer
    // valid.
    mask_ = std::vector<uint8_t>(row_size * rows);
    fill(mask_, [&] { return one_of({0, 255, below(256), below(256)}); });
    if (below(2)) return {mask_.data(), row_size};
    // Running up, the pointer starts at the last row in memory and the stride is negative.
    return {mask_.data() + row_size * (rows - 1), -row_size};
  }

  void bit_mask() {
    const RectI area = random_area();
    const int first_bit = below(8);
    // Rounds up to whole bytes, counting the skipped bits: first_bit 6 and a width of 3 make 9
    // bits, hence 2 bytes.
    const auto [bits, stride] = random_mask((first_bit + area.width() + 7) / 8, area.height());
    pipeline_.draw_bit_mask({area, bits, first_bit, stride});
    model_.draw_bit_mask({area, bits, first_bit, stride});
  }

  void coverage() {
    const RectI area = random_area();
    const auto [bytes, stride] = random_mask(area.width(), area.height());
    pipeline_.draw_coverage_mask({area, bytes, stride});
    model_.draw_coverage_mask({area, bytes, stride});
  }

  // The layer has as many samples, or one, and lies to the right.
  void layer() {
    const int n = canvas_.sub_scanlines, shift = below(9), size = layout_.pixel_size();
    Canvas layer = random_canvas(canvas_.width + shift, one_of({1, n}));
    const LiveCanvas live_layer(layer);
    const BlendOp form = one_of({BlendOp::copy, BlendOp::source_over, BlendOp::difference});
    BlendContext context{layout_.colorants, 0, one_of({1.0f, 0.6f})};
    Stroke stroke{{layer_blend_for(layout_.kind, form)}, &context, {}, form == BlendOp::copy};
    // Pixel x of the canvas takes column x + shift of the layer, which is why the layer is wider
    // by shift.
    stroke.paint_from(live_layer.samples, {shift, 0});
    const RectI area = random_area();
    pipeline_.draw_layer(area, stroke);
    for (int y = area.y0 * n; y < area.y1 * n; ++y) {
      for (int x = area.x0; x < area.x1; ++x) {
        // A layer is tested as pixel output whatever the setup's output is.
        if (!model_.passes(x, y, model_.setup.depth_value, PipelineOutput::Pixels)) continue;
        stroke.blend.run(context, &model_.canvas.pixels[y][x * size],
                         &layer.pixels[y * layer.sub_scanlines / n][(x + shift) * size], 1);
      }
    }
  }

  const char* difference() {
    // Must come first, or the pixels of several samples would be compared as they were before the
    // step.
    live_.read_back();
    // The planes are compared with their padding, so a write past the last column also shows.
    if (canvas_.depth != model_.canvas.depth) return "depths";
    if (canvas_.clip != model_.canvas.clip) return "clip bits";
    if (canvas_.pixels != model_.canvas.pixels) return "pixels";
    if (pipeline_.pixel_count != model_.pixel_count) return "count";
    // Taking the box and resetting the model's makes each step compare only its own changes, while
    // pixel_count keeps adding up.
    if (!(pipeline_.take_dirty_box() == std::exchange(model_.dirty_box, {}))) return "dirty box";
    return nullptr;
  }

  std::mt19937 random_;
  PixelLayout layout_;
  AnyPixel straight_, premultiplied_;
  uint8_t levels_[256];
  FakeSource sources_[2];
  std::vector<uint8_t> mask_;
  Canvas canvas_;
  LiveCanvas live_{canvas_};
  Model model_;
  Pipeline pipeline_;
};

TEST(Pipeline, DrawsWhatOneSampleAtATimeWould) {
  using K = PixelKind;
  const PixelLayout layouts[] = {{K::RGB8, 3},      {K::RGB8g, 3},     {K::RGB16, 3},
                                 {K::DeviceN8, 4},  {K::DeviceN8, 8},  {K::DeviceN8, 31},
                                 {K::DeviceN16, 4}, {K::DeviceN16, 7}, {K::DeviceN16, 31}};
  unsigned seed = 0;
  for (const PixelLayout layout : layouts) {
    for (int op = 0; op <= int(layout.device_n() ? BlendOp::overprint : BlendOp::none); ++op) {
      const bool own_paint_rules = op <= 1 || op == 22 || op == 24 || op == 25;
      // These operations get 120 trials and the rest 15, or 40 and 5 for each device_n layout. The
      // seed runs on through all of them; to repeat a trial, its layout and operation are needed
      // as well.
      for (int i = (own_paint_rules ? 120 : 15) / (layout.device_n() ? 3 : 1); i > 0; --i) {
        ASSERT_TRUE(Trial(layout, BlendOp(op), ++seed).run())
            << "kind " << int(layout.kind) << " of " << layout.colorants << ", operation " << op
            << ", seed " << seed;
      }
    }
  }
}

}  // namespace
