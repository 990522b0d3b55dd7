// Fetches samples and takes them through the steps of a recipe.
#include "pipeline/paint_stage.h"

#include <algorithm>

namespace {

void fetch(const SourceUnit& unit, uint8_t* samples, const Span& span,
           std::optional<int> from = {}) {
  unit.fetch_span(unit.source, samples, {span.x0, span.y, span.x1 - span.x0, from});
}

uint8_t selector_of(const SourceUnit& unit) {
  // A single ink stays one, whatever number it has.
  const uint8_t named = std::min<uint8_t>(unit.format.selector, max_colorants);
  return unit.format.single_colorant() ? named : process_selector;
}

}  // namespace

bool PaintStage::attach(PixelLayout layout, int width) {
  const size_t size = size_t(width) * layout.paint_size() + paint_row_slack;
  const size_t sample_size = size_t(width) * layout.sample_size() + paint_row_slack;
  if (!paint_.reserve(size) || !source_.reserve(size) || !tint_.reserve(size) ||
      !samples_.reserve(sample_size)) {
    return false;
  }
  layout_ = layout;
  return true;
}

void PaintStage::make(const PipelineSetup& setup, const PaintRecipe& recipe, const Span& span,
                      const uint8_t* coverage) {
  const int count = span.x1 - span.x0;
  uint8_t* const out = paint_.data() + size_t(span.x0) * layout_.paint_size();
  if (recipe.combine == CombineMode::combine_none && !recipe.by_coverage) {
    return fetch_source(setup, out, span);
  }

  const PaintInput base{recipe.color ? recipe.color->bytes : source_.data(), bool(recipe.color)};
  if (!recipe.color) {
    fetch_source(setup, source_.data(), span);
    if (recipe.fade == Fade::AlphaDown) unpremultiply_paint(source_.data(), count);
  }
  if (recipe.by_coverage) {
    scale_by_coverage(layout_, out, base, coverage, recipe.fade, count);
  } else if (recipe.combine == CombineMode::combine_modulate) {
    fetch(setup.stage1_source, samples_.data(), span);
    scale_by_alpha(layout_, out, base, samples_.data(), recipe.fade, count);
  } else {
    fetch_tint(setup, tint_.data(), span);
    add_tint(layout_, out, base, tint_.data(), count);
  }
}

// The runs' extent is cut into at most 63 cells, and those that a run touches are painted. So the
// inside of a ring costs nothing, and neither does sorting.
void PaintStage::make_for_runs(const PipelineSetup& setup, const PaintRecipe& recipe,
                               SpanRange runs, int y, SpanRange anchors) {
  const auto make = [&](const PipelineSetup&, const PaintRecipe&, Span span) {
    for (const Span& anchor : anchors) {
      const int x0 = std::max(span.x0, anchor.x0), x1 = std::min(span.x1, anchor.x1);
      if (x0 >= x1) continue;
      if (span.x0 < x0) this->make(setup, recipe, {span.x0, x0, y});
      fetch_source(setup, paint_.data() + size_t(x0) * layout_.paint_size(), {x0, x1, y},
                   anchor.x0);
      span.x0 = x1;
    }
    if (span.x0 < span.x1) this->make(setup, recipe, span);
  };
  int x0 = runs.first->x0, x1 = runs.first->x1;
  if (runs.first + 1 == runs.last) return make(setup, recipe, {x0, x1, y});
  for (const Span& run : runs) {
    x0 = std::min(x0, run.x0);
    x1 = std::max(x1, run.x1);
  }
  int shift = 3;
  while ((x1 - x0) >> shift >= 63) ++shift;

  uint64_t cells = 0;
  for (const Span& run : runs) {
    cells |= (2ull << ((run.x1 - 1 - x0) >> shift)) - (1ull << ((run.x0 - x0) >> shift));
  }
  uint64_t edges = cells ^ cells << 1;
  const auto next_edge = [&] {
    const int64_t cell = __builtin_ctzll(edges);
    edges &= edges - 1;
    return int(std::min<int64_t>(x0 + (cell << shift), x1));
  };
  while (edges) make(setup, recipe, {next_edge(), next_edge(), y});
}

void PaintStage::fetch_source(const PipelineSetup& setup, uint8_t* out, const Span& span,
                              std::optional<int> from) {
  from ? fetch(setup.source, out, span, from)
       : fetch_paint(setup.source, selector_of(setup.source), out, span);
  if (setup.colorize_source && layout_.kind == PixelKind::RGB8) {
    const PaintInput color{setup.paint_premultiplied->bytes, true};
    scale_by_alpha(layout_, out, color, out, Fade::AllDown, span.x1 - span.x0);
  }
}

// A colour of one ink is tinted in that ink: by a texture's only one, or by the fourth of four.
void PaintStage::fetch_tint(const PipelineSetup& setup, uint8_t* out, const Span& span) {
  const bool spot = !setup.source.source && setup.paint_selector < process_selector;
  fetch_paint(setup.stage1_source, spot ? setup.paint_selector : selector_of(setup.stage1_source),
              out, span);
}

void PaintStage::fetch_paint(const SourceUnit& unit, uint8_t selector, uint8_t* out,
                             const Span& span) {
  if (!layout_.device_n() || (layout_.colorants == 4 && selector >= process_selector)) {
    return fetch(unit, out, span);
  }
  fetch(unit, samples_.data(), span);
  widen_samples(layout_, out, samples_.data(), selector, unit.straight, span.x1 - span.x0);
}
