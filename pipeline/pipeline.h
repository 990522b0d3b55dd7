// What happens to a run of pixels: it is tested against the clip and depth planes, paint is made
// for what passed, and the paint is blended in. `select` chooses the three stages; the five draw
// functions turn their records into runs.
#pragma once

#include <cstdint>

#include "pipeline/blend/blend.h"
#include "pipeline/paint_stage.h"
#include "pipeline/records.h"
#include "pipeline/runs.h"
#include "pipeline/setup.h"
#include "pipeline/test_stage.h"
#include "platform/memory.h"

// The samples that a pipeline draws into.
struct Surface {
  PixelLayout layout;
  const SubScanlineRow* rows = nullptr;
  int width = 0;
  int sub_scanline_count = 1;
};

class Pipeline {
 public:
  // Makes room for the surface's rows; nothing allocates afterwards. A failure changes nothing.
  // `select` must follow.
  [[nodiscard]] bool attach(const Surface& surface);

  // What the setup points to stays as it is until the next selection. Cheap enough to follow every
  // change of colour, and safe without a surface.
  void select(const PipelineSetup& setup);

  void draw_spans(const Span* spans, int count);
  void draw_interp_spans(const Span* spans, int count, const DepthSlope& slope);
  void draw_points(const PixelPoint* points, int count);
  void draw_bit_mask(const BitMaskBlock& mask);
  void draw_coverage_mask(const CoverageBlock& mask);

  // The first stage alone, with the setup's clip, depth mode and depth whatever its output: for
  // layers, which bring their own paint and blend. The runs last until the next call.
  SpanRange test_span(const Span& span);

  // Bounds, in columns and sample rows, of all depths and clip bits written since the last call.
  RectI take_dirty_box();

  // Samples of spans that passed into PipelineOutput::Count. It saturates.
  uint32_t pixel_count = 0;

 private:
  enum class Field { Spans, Points, BitMask, CoverageMask };

  // The paint and blend stages as they serve one field.
  struct Brush {
    BlendOp op;
    Blend blend;  // Null: no pixel is written.
    PaintRecipe recipe;
  };

  Brush brush_for(Field field) const;
  bool draws_nothing(const Brush& brush) const { return !brush.blend.solid && !test_.writes(); }

  void walk_spans(SpanRange spans, const DepthSlope* slope, const Brush& brush);
  void count_spans(SpanRange spans);
  const Span* paint_pixel_row(SpanRange spans, const DepthSlope* slope, const Brush& brush);
  void walk_mask_row(const uint8_t* coverage, int x0, int x1, int y, const Brush& brush);

  void test_and_blend(SpanRange spans, const DepthSlope* slope, const Brush& brush);
  Span* run_test(const TestStage& test, const Span& span, const DepthSlope* slope, Span* runs);
  void blend_runs(SpanRange runs, const Brush& brush);

  Surface surface_;
  PipelineSetup setup_;
  TestStage test_;
  PaintStage paint_;
  BlendContext context_;
  RectI dirty_box_;

  Buffer<Span> runs_;         // What passed the test.
  Buffer<uint8_t> mask_row_;  // One row of either mask, a byte for each column.
  Buffer<Span> mask_runs_;
};
