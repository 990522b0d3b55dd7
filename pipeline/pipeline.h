// What happens to a run of pixels: it is tested against the clip and depth planes, paint is made
// for what passed, and the paint is blended in. `select` chooses the three stages; the draw
// functions turn their records into runs.
#pragma once

#include <cstdint>

#include "pipeline/brush.h"
#include "pipeline/paint_stage.h"
#include "pipeline/records.h"
#include "pipeline/runs.h"
#include "pipeline/setup.h"
#include "pipeline/surface.h"
#include "pipeline/test_stage.h"
#include "platform/memory.h"

class Pipeline {
 public:
  // Makes room for the surface's rows; nothing allocates afterwards. A failure changes nothing.
  // `select` must follow.
  [[nodiscard]] bool attach(const Surface& surface);

  // If the setup's colours change, it must be called again before the next record; what its sources
  // show may change freely. Cheap enough for every change of colour, and safe without a surface.
  void select(const PipelineSetup& setup);

  void draw_spans(const Span* spans, int count);
  void draw_interp_spans(const Span* spans, int count, const DepthSlope& slope);
  void draw_rect(const RectI& pixels);  // As the spans of all its sample rows. Not empty.
  void draw_points(const PixelPoint* points, int count);
  void draw_bit_mask(const BitMaskBlock& mask);
  void draw_coverage_mask(const CoverageBlock& mask);

  // For layers, which bring their own paint and blend: all samples of some pixels, through the
  // setup's clip, depth mode and depth whatever its output.
  void draw_layer(const RectI& pixels, const Stroke& stroke);

  // Bounds, in columns and sample rows, of all depths and clip bits written since the last call.
  RectI take_dirty_box();

  // Samples of spans that passed into PipelineOutput::Count. It saturates.
  uint32_t pixel_count = 0;

 private:
  const Brush& brush_for(RecordKind records);
  bool draws_nothing(const Brush& brush) const { return !brush.blend.run && !test_.writes(); }
  // Whether the pixels that a mask doesn't cover can go through the test and the blend as well.
  bool takes_whole_mask(const Brush& brush) const {
    return brush.from == PaintFrom::Mask && !test_.writes();
  }
  Stroke stroke_of(const Brush& brush);
  bool makes_paint(const Stroke& stroke) const { return stroke.paint.first == paint_.row().first; }

  void walk_spans(SpanRange spans, const DepthSlope* slope, const Brush& brush);
  void count_spans(SpanRange spans);
  template <class Unpack>
  void walk_mask_in_strips(const RectI& area, int first_column, const Brush& brush, Unpack unpack);
  void walk_mask(const CoverageBlock& mask, const Brush& brush);
  void draw_area(const RectI& area, const TestStage& test, const Stroke& stroke);
  void draw_pixel_runs(SpanRange runs, const TestStage& test, const Stroke& stroke);
  Span* run_test(const TestStage& test, const Span& span, const DepthSlope* slope, Span* runs);

  Surface surface_;
  PipelineSetup setup_;
  TestStage test_;
  PaintStage paint_;
  BlendContext context_;
  Brush brush_;
  RecordKind brush_serves_ = RecordKind::None;
  RectI dirty_box_;

  Buffer<Span> runs_;           // What passed the test.
  Buffer<uint8_t> mask_strip_;  // Some rows of either mask, a byte for each column.
  Buffer<Span> mask_runs_;      // What one row of a mask covers, before the test.
};
