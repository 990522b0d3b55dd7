// Fetches samples and takes them through the steps of a recipe.
#include "pipeline/paint_stage.h"

#include <algorithm>

namespace {

void fetch(const SourceUnit& unit, uint8_t* samples, const SampleRun& run) {
  unit.fetch_span(unit.source, samples, run);
}

uint8_t selector_of(const SourceUnit& unit) {
  // Too high a number must name no ink, and not be taken for the process inks.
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
  const SampleRun run{span.x0, span.y, count};
  uint8_t* const out = column(span.x0);
  if (recipe.plain()) return fetch_source(setup, out, run);

  const PaintInput base{recipe.color ? recipe.color->bytes : source_.data(), bool(recipe.color)};
  if (!recipe.color) {
    fetch_source(setup, source_.data(), run);
    if (recipe.fade == Fade::AlphaDown) unpremultiply_paint(source_.data(), count);
  }
  if (recipe.by_coverage) {
    scale_by_coverage(layout_, out, base, coverage, recipe.fade, count);
  } else if (recipe.combine == CombineMode::combine_modulate) {
    fetch(setup.stage1_source, samples_.data(), run);
    scale_by_alpha(layout_, out, base, samples_.data(), recipe.fade, count);
  } else {
    fetch_tint(setup, tint_.data(), run);
    add_tint(layout_, out, base, tint_.data(), count);
  }
}

void PaintStage::make_stepped(const PipelineSetup& setup, const PaintRecipe& recipe, Span span,
                              SpanRange stepped) {
  for (const Span& along : stepped) {
    const int x0 = std::max(span.x0, along.x0), x1 = std::min(span.x1, along.x1);
    if (x0 >= x1) continue;
    if (span.x0 < x0) make(setup, recipe, {span.x0, x0, span.y});
    fetch_source(setup, column(x0), {x0, span.y, x1 - x0, along.x0});
    span.x0 = x1;
  }
  if (span.x0 < span.x1) make(setup, recipe, span);
}

// The runs' extent is cut into at most 63 parts, a bit for each, and those that a run touches are
// painted. So the inside of a ring is left out, and the runs need no sorting.
void PaintStage::make_for_runs(const PipelineSetup& setup, const PaintRecipe& recipe,
                               SpanRange runs, int y, SpanRange stepped) {
  int x0 = runs.first->x0, x1 = runs.first->x1;
  if (runs.first + 1 == runs.last) return make_stepped(setup, recipe, {x0, x1, y}, stepped);

  for (const Span& run : runs) {
    x0 = std::min(x0, run.x0);
    x1 = std::max(x1, run.x1);
  }
  int shift = 3;
  while ((x1 - x0) >> shift >= 63) ++shift;

  uint64_t parts = 0;
  for (const Span& run : runs) {
    parts |= (2ull << ((run.x1 - 1 - x0) >> shift)) - (1ull << ((run.x0 - x0) >> shift));
  }
  uint64_t edges = parts ^ parts << 1;
  const auto next_edge = [&] {
    const int64_t part = __builtin_ctzll(edges);
    edges &= edges - 1;
    return int(std::min<int64_t>(x0 + (part << shift), x1));
  };
  while (edges) make_stepped(setup, recipe, {next_edge(), next_edge(), y}, stepped);
}

void PaintStage::fetch_source(const PipelineSetup& setup, uint8_t* out, const SampleRun& run) {
  fetch_paint(setup.source, selector_of(setup.source), out, run);
  if (setup.colorize_source) {
    const PaintInput color{setup.paint_premultiplied->bytes, true};
    scale_by_alpha(layout_, out, color, out, Fade::AllDown, run.count);
  }
}

// A colour of one ink is tinted in that ink: by a texture's only one, or by the fourth of four.
void PaintStage::fetch_tint(const PipelineSetup& setup, uint8_t* out, const SampleRun& run) {
  const bool spot = !setup.source.source && setup.paint_selector < process_selector;
  fetch_paint(setup.stage1_source, spot ? setup.paint_selector : selector_of(setup.stage1_source),
              out, run);
}

void PaintStage::fetch_paint(const SourceUnit& unit, uint8_t selector, uint8_t* out,
                             const SampleRun& run) {
  if (!layout_.device_n() || (layout_.colorants == 4 && selector >= process_selector)) {
    return fetch(unit, out, run);
  }
  fetch(unit, samples_.data(), run);
  widen_samples(layout_, out, samples_.data(), selector, unit.straight, run.count);
}
