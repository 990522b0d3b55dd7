// The choice of stages, and the walkers that take records through them.
#include "pipeline/pipeline.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "pipeline/blend/linear/blends.h"
#include "platform/enum_range.h"
#include "platform/lanes.h"

namespace {

// Masks up to this width are taken for glyphs: short runs with short gaps.
constexpr int glyph_width = 24;

Fade fade_for(BlendOp op) {
  switch (op) {
    case BlendOp::modulate: return Fade::AllUp;
    case BlendOp::tint:
    case BlendOp::destination_in: return Fade::AlphaUp;
    default: return Fade::AllDown;
  }
}

// The gamma-encoded format lacks the operations from multiply to vivid_light.
BlendOp gamma_stand_in(BlendOp op, bool composites) {
  if (op < BlendOp::multiply || op > BlendOp::vivid_light) return op;
  return composites && op <= BlendOp::saturation ? BlendOp::source_over : BlendOp::copy;
}

// Whether an operation does with an RGB8 colour what source_over does.
bool acts_as_source_over(BlendOp op, const AnyPixel& color) {
  return op == BlendOp::source_over || (op == BlendOp::copy && color.bytes[3] == 255);
}

// 255 for each set bit and 0 for each clear one, the highest first.
void expand_bits(uint8_t* bytes, const uint8_t* packed, int count) {
  constexpr U8x16 own_bit = {128, 64, 32, 16, 8, 4, 2, 1, 128, 64, 32, 16, 8, 4, 2, 1};
  constexpr uint64_t each_byte = 0x0101010101010101;
  for (int i = 0; i < count; i += 16, packed += 2) {
    const uint64_t second = count - i > 8 ? packed[1] : 0;
    const U8x16 spread = U8x16(_mm_set_epi64x(second * each_byte, packed[0] * each_byte));
    store(bytes + i, (spread & own_bit) == own_bit);
  }
}

}  // namespace

bool Pipeline::attach(const Surface& surface) {
  const size_t row_runs = max_runs(surface.width);
  // A bit mask's row starts up to seven bytes in, and both masks' are handled in whole blocks.
  if (!runs_.reserve(row_runs * surface.sub_scanline_count) || !mask_runs_.reserve(row_runs) ||
      !mask_row_.reserve(size_t(surface.width) + 2 * block_columns) ||
      !paint_.attach(surface.layout, surface.width)) {
    return false;
  }
  std::memset(mask_row_.data(), 0, mask_row_.capacity());  // Its spare bytes may index a table.
  surface_ = surface;
  context_.colorants = surface.layout.colorants;
  return true;
}

void Pipeline::select(const PipelineSetup& setup) {
  setup_ = setup;
  if (!setup.stage1_source.source || !is_up_to(setup.combine_mode, CombineMode::combine_tint)) {
    setup_.combine_mode = CombineMode::combine_none;
  }
  test_ = TestStage(setup, setup.output);
  context_.channel_mask = setup.channel_mask;
}

Pipeline::Brush Pipeline::brush_for(Field field) const {
  if (setup_.output != PipelineOutput::Pixels) return {BlendOp::none, {}, {}};
  const PixelKind kind = surface_.layout.kind;
  const bool sourced = setup_.source.source;

  BlendOp op = setup_.op;
  PaintRecipe recipe;
  if (!sourced) {
    recipe.color = op == BlendOp::tint ? setup_.paint_straight : setup_.paint_premultiplied;
  }
  if (field == Field::Spans) recipe.combine = setup_.combine_mode;
  recipe.by_coverage = field == Field::CoverageMask;
  recipe.fade = fade_for(op);
  recipe.stepped = field == Field::Spans && kind == PixelKind::RGB8 && setup_.source.steps &&
                   recipe.combine == CombineMode::combine_none;

  if (kind == PixelKind::RGB8g) op = gamma_stand_in(op, recipe.solid() || field == Field::BitMask);
  if (recipe.by_coverage && op == BlendOp::copy) op = BlendOp::source_over;
  Blend blend = blend_for(kind, op);

  if (recipe.by_coverage && setup_.linear_blending && kind == PixelKind::RGB8 &&
      (sourced ? setup_.op : op) == BlendOp::source_over) {
    if (!sourced) recipe.color = setup_.paint_straight;
    recipe.fade = Fade::AlphaDown;
    blend.row = rgb8_blend_source_over_linear;
  }
  return {op, blend, recipe};
}

void Pipeline::draw_spans(const Span* spans, int count) {
  walk_spans({spans, spans + count}, nullptr, brush_for(Field::Spans));
}

void Pipeline::draw_interp_spans(const Span* spans, int count, const DepthSlope& slope) {
  walk_spans({spans, spans + count}, &slope, brush_for(Field::Spans));
}

void Pipeline::draw_points(const PixelPoint* points, int count) {
  if (setup_.output == PipelineOutput::Count) return;
  const Brush brush = brush_for(Field::Points);
  for (const PixelPoint* const end = points + count; points != end;) {
    Span spans[64];
    Span* last = spans;
    while (points != end && last != std::end(spans)) {
      // A flat line's neighbours make one span, in whichever direction it is drawn.
      Span span{points->x, points->x + 1, points->y};
      for (++points; points != end && points->y == span.y; ++points) {
        if (points->x != span.x1 && points->x != span.x0 - 1) break;
        span.x0 = std::min(span.x0, points->x);
        span.x1 = std::max(span.x1, points->x + 1);
      }
      *last++ = span;
    }
    walk_spans({spans, last}, nullptr, brush);
  }
}

void Pipeline::draw_bit_mask(const BitMaskBlock& mask) {
  Brush brush = brush_for(Field::BitMask);
  const RectI area = mask.area;
  if (draws_nothing(brush) || area.empty()) return;
  // A glyph's runs are so short that it is drawn sooner as coverage, where that comes to the same.
  if (area.width() <= glyph_width && surface_.layout.kind == PixelKind::RGB8 &&
      brush.recipe.solid() && !test_.writes() &&
      acts_as_source_over(brush.op, *brush.recipe.color)) {
    brush.op = BlendOp::source_over;
    brush.blend = blend_for(PixelKind::RGB8, brush.op);
    brush.recipe.by_coverage = true;
  }
  for (int y = area.y0; y < area.y1; ++y) {
    const uint8_t* packed = mask.bits + (y - area.y0) * mask.stride;
    expand_bits(mask_row_.data(), packed, mask.first_bit + area.width());
    walk_mask_row(mask_row_.data() + mask.first_bit, area.x0, area.x1, y, brush);
  }
}

void Pipeline::draw_coverage_mask(const CoverageBlock& mask) {
  const Brush brush = brush_for(Field::CoverageMask);
  const RectI area = mask.area;
  if (setup_.output != PipelineOutput::Pixels || draws_nothing(brush) || area.empty()) return;
  const bool quantizes = surface_.layout.kind == PixelKind::RGB8 && setup_.coverage_levels;
  uint8_t* const row = mask_row_.data();
  for (int y = area.y0; y < area.y1; ++y) {
    const uint8_t* coverage = mask.coverage + (y - area.y0) * mask.stride;
    if (quantizes) {
      std::transform(coverage, coverage + area.width(), row,
                     [levels = setup_.coverage_levels](uint8_t c) { return levels[c]; });
    } else {
      std::memcpy(row, coverage, area.width());
    }
    walk_mask_row(row, area.x0, area.x1, y, brush);
  }
}

SpanRange Pipeline::test_span(const Span& span) {
  const TestStage test(setup_, PipelineOutput::Pixels);
  return {runs_.data(), run_test(test, span, nullptr, runs_.data())};
}

RectI Pipeline::take_dirty_box() { return std::exchange(dirty_box_, {}); }

void Pipeline::walk_spans(SpanRange spans, const DepthSlope* slope, const Brush& brush) {
  if (setup_.output == PipelineOutput::Count) return count_spans(spans);
  if (draws_nothing(brush)) return;
  if (brush.blend.solid && !brush.recipe.solid()) {
    while (!spans.empty()) spans.first = paint_pixel_row(spans, slope, brush);
  } else {
    test_and_blend(spans, slope, brush);
  }
}

void Pipeline::count_spans(SpanRange spans) {
  uint64_t count = pixel_count;
  for (const Span& span : spans) {
    const SpanRange runs{runs_.data(), run_test(test_, span, nullptr, runs_.data())};
    for (const Span& run : runs) count += run.x1 - run.x0;
  }
  pixel_count = uint32_t(std::min<uint64_t>(count, UINT32_MAX));
}

// Draws the leading spans that lie in one pixel row, and returns their end. Tests touch only the
// planes and blends only the pixels, so all can be tested first and then share one row of paint.
const Span* Pipeline::paint_pixel_row(SpanRange spans, const DepthSlope* slope,
                                      const Brush& brush) {
  const int y = surface_.rows[spans.first->y].pixel_row;
  Span *const runs = runs_.data(), *last = runs;
  const Span* span = spans.first;
  do {
    last = run_test(test_, *span, slope, last);
  } while (++span != spans.last && surface_.rows[span->y].pixel_row == y &&
           size_t(last - runs) + max_runs(span->x1 - span->x0) <= runs_.capacity());

  if (last != runs) {
    SpanRange anchors{spans.first, spans.first};
    while (brush.recipe.stepped && !slope && anchors.last != span &&
           anchors.last->y == y * surface_.sub_scanline_count)
      ++anchors.last;
    paint_.make_for_runs(setup_, brush.recipe, {runs, last}, y, anchors);
    blend_runs({runs, last}, brush);
  }
  return span;
}

// `coverage` has a byte for each of the columns [x0, x1) of pixel row y, and a block to spare.
void Pipeline::walk_mask_row(const uint8_t* coverage, int x0, int x1, int y, const Brush& brush) {
  // Paint scaled to nothing goes over a pixel without a trace, so a glyph's gaps can be blended
  // along with its stems: one call for the row. DeviceN pixels cost more than the calls saved.
  const bool bridges_gaps = brush.recipe.by_coverage && brush.op == BlendOp::source_over &&
                            !test_.writes() && !surface_.layout.device_n();
  Span* const first = mask_runs_.data();
  Span* last = first;
  if (bridges_gaps && x1 - x0 <= glyph_width) {
    *last++ = {x0, x1, y};
  } else {
    last = find_runs({x0, x1, y}, first, [=](int x, int count) {
      const unsigned block = (1u << count) - 1;
      const unsigned covered = ~byte_mask(load<U8x16>(coverage + (x - x0)) == 0) & block;
      return bridges_gaps && covered ? block : covered;
    });
  }

  if (brush.blend.solid && !brush.recipe.solid()) {
    for (const Span& run : SpanRange{first, last}) {
      paint_.make(setup_, brush.recipe, run, coverage + (run.x0 - x0));
    }
  }
  for (int k = 0; k < surface_.sub_scanline_count; ++k) {
    for (Span* run = first; run != last; ++run) run->y = y * surface_.sub_scanline_count + k;
    test_and_blend({first, last}, nullptr, brush);
  }
}

// For spans whose paint is at hand.
void Pipeline::test_and_blend(SpanRange spans, const DepthSlope* slope, const Brush& brush) {
  if (test_.passes_all()) return blend_runs(spans, brush);
  for (const Span& span : spans) {
    blend_runs({runs_.data(), run_test(test_, span, slope, runs_.data())}, brush);
  }
}

inline Span* Pipeline::run_test(const TestStage& test, const Span& span, const DepthSlope* slope,
                                Span* runs) {
  Span* const last = test.run(surface_.rows[span.y], span, slope, runs);
  if (test.writes() && last != runs) {
    dirty_box_ = unite_rect(dirty_box_, {runs->x0, span.y, last[-1].x1, span.y + 1});
  }
  return last;
}

inline void Pipeline::blend_runs(SpanRange runs, const Brush& brush) {
  if (!brush.blend.solid) return;
  const bool solid = brush.recipe.solid();
  const BlendFn blend = solid ? brush.blend.solid : brush.blend.row;
  const uint8_t* const paint = solid ? brush.recipe.color->bytes : paint_.row();
  const size_t paint_step = solid ? 0 : surface_.layout.paint_size();
  const size_t pixel_size = surface_.layout.pixel_size();
  for (const Span& run : runs) {
    blend(context_, surface_.rows[run.y].pixels + run.x0 * pixel_size, paint + run.x0 * paint_step,
          run.x1 - run.x0);
  }
}
