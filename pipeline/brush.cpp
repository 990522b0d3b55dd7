#include "pipeline/brush.h"

#include "pipeline/blend/linear/blends.h"

namespace {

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

}  // namespace

Brush brush_for(RecordKind records, const PipelineSetup& setup, PixelLayout layout) {
  Brush brush;
  if (setup.output != PipelineOutput::Pixels) return brush;
  const PixelKind kind = layout.kind;
  const SourceUnit& source = setup.source;
  const bool spans = records == RecordKind::Spans || records == RecordKind::SlopingSpans;
  const bool bits = records == RecordKind::BitMask;

  PaintRecipe& recipe = brush.recipe;
  BlendOp op = setup.op;
  if (!source.source)
    recipe.color = op == BlendOp::tint ? setup.paint_straight : setup.paint_premultiplied;
  if (spans) recipe.combine = setup.combine_mode;
  recipe.by_coverage = records == RecordKind::CoverageMask;
  recipe.fade = fade_for(op);
  recipe.stepped =
      source.steps && records == RecordKind::Spans && kind == PixelKind::RGB8 && recipe.plain();

  if (kind == PixelKind::RGB8g) op = gamma_stand_in(op, recipe.solid() || bits);
  if (op == BlendOp::copy && recipe.by_coverage) op = BlendOp::source_over;
  Blend blend = blend_for(layout, op);
  if (op == BlendOp::copy && bits && recipe.color && setup.paint_opaque) {
    blend.masked = blend_for(layout, BlendOp::source_over).masked;  // It comes to the same.
  }
  if (recipe.by_coverage && setup.linear_blending && kind == PixelKind::RGB8 &&
      (source.source ? setup.op : op) == BlendOp::source_over) {
    if (recipe.color) recipe.color = setup.paint_straight;
    recipe.fade = Fade::AlphaDown;
    blend.row = rgb8_blend_source_over_linear;
    blend.masked = {};
  }

  if (blend.masked.run && recipe.color && (bits || recipe.by_coverage)) {
    brush.blend = blend.masked;
    brush.from = PaintFrom::Mask;
    return brush;
  }
  if (!blend.row) return brush;
  brush.blend = {recipe.solid() ? blend.solid : blend.row};
  brush.from = recipe.solid() ? PaintFrom::Color : PaintFrom::Recipe;
  brush.replaces = op == BlendOp::copy;
  brush.bridges_gaps = blend.bridges_gaps && recipe.by_coverage;
  if (source.lent && source.lent->pixel_size == layout.pixel_size() && recipe.plain() &&
      !setup.colorize_source) {
    brush.borrowing = blend.stored;
  }
  return brush;
}
