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

PaintRecipe recipe_for(RecordKind records, const PipelineSetup& setup, PixelKind kind) {
  PaintRecipe recipe;
  if (!setup.source.source)
    recipe.color = setup.op == BlendOp::tint ? setup.paint_straight : setup.paint_premultiplied;
  if (records == RecordKind::Spans || records == RecordKind::SlopingSpans)
    recipe.combine = setup.combine_mode;
  recipe.by_coverage = records == RecordKind::CoverageMask;
  recipe.fade = fade_for(setup.op);
  // Stepping can pick another texel than a pixel's own position would, so the result depends
  // on where it is used: for plain RGB8 spans, and nowhere else.
  recipe.stepped = setup.source.steps && records == RecordKind::Spans && kind == PixelKind::RGB8 &&
                   recipe.plain();
  return recipe;
}

}  // namespace

Brush brush_for(RecordKind records, const PipelineSetup& setup, PixelLayout layout) {
  Brush brush;
  if (setup.output != PipelineOutput::Pixels) return brush;
  PaintRecipe& recipe = brush.recipe = recipe_for(records, setup, layout.kind);
  const SourceUnit& source = setup.source;
  const bool bits = records == RecordKind::BitMask;

  BlendOp op = setup.op;
  if (layout.kind == PixelKind::RGB8g) op = gamma_stand_in(op, recipe.solid() || bits);
  if (op == BlendOp::copy && recipe.by_coverage) op = BlendOp::source_over;
  Blend blend = blend_for(layout, op);
  if (!blend.row) return brush;

  // copy has no masked form, but can use source_over's: a bit mask covers all of a pixel or none,
  // and there an opaque colour gives the same pixels either way.
  if (op == BlendOp::copy && bits && recipe.color && setup.paint_opaque) {
    blend.masked = blend_for(layout, BlendOp::source_over).masked;
  }
  // Linear blending mixes straight paint, so coverage scales only its alpha.
  if (recipe.by_coverage && setup.linear_blending && layout.kind == PixelKind::RGB8 &&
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
  brush.blend = {recipe.solid() ? blend.solid : blend.row};
  brush.from = recipe.solid() ? PaintFrom::Color : PaintFrom::Recipe;
  brush.replaces = op == BlendOp::copy;
  brush.bridges_gaps = blend.bridges_gaps && recipe.by_coverage;
  const bool lent_as_stored = source.lent && source.lent->pixel_size == layout.pixel_size();
  if (lent_as_stored && recipe.plain() && !setup.colorize_source) brush.borrowing = blend.stored;
  return brush;
}
