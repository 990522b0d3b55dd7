// The second stage: a row of paint, from the colour or a source and what scales or tints it.
#pragma once

#include <cstdint>

#include "pipeline/paint_rows.h"
#include "pipeline/runs.h"
#include "pipeline/samples.h"
#include "pipeline/setup.h"
#include "platform/memory.h"

// What one kind of record takes from a setup.
struct PaintRecipe {
  const AnyPixel* color = nullptr;  // Null: the source's samples.
  CombineMode combine = CombineMode::combine_none;
  bool by_coverage = false;
  Fade fade = Fade::AllDown;
  bool stepped = false;  // The source steps along the spans of each pixel row's first sample row.

  // Then the colour, or the source, is all the paint there is.
  bool plain() const { return combine == CombineMode::combine_none && !by_coverage; }
  bool solid() const { return color && plain(); }
};

class PaintStage {
 public:
  // A failure changes nothing.
  [[nodiscard]] bool attach(PixelLayout layout, int width);

  // Makes the paint of a span of a pixel row, and may spoil that of the columns to its right.
  // `coverage` is that of its first column on, if the recipe needs it.
  void make(const PipelineSetup& setup, const PaintRecipe& recipe, const Span& span,
            const uint8_t* coverage = nullptr);

  // The same for all columns of some runs of pixel row y, in any order, and each column once. The
  // columns of `stepped`, which is in order, are stepped from the start of their span.
  void make_for_runs(const PipelineSetup& setup, const PaintRecipe& recipe, SpanRange runs, int y,
                     SpanRange stepped);

  // Where `make` and `make_for_runs` leave the paint.
  PaintMap row() const { return {paint_.data(), layout_.paint_size()}; }

 private:
  uint8_t* column(int x) const { return paint_.data() + size_t(x) * layout_.paint_size(); }
  void make_stepped(const PipelineSetup& setup, const PaintRecipe& recipe, Span span,
                    SpanRange stepped);
  void fetch_source(const PipelineSetup& setup, uint8_t* out, const SampleRun& run);
  void fetch_tint(const PipelineSetup& setup, uint8_t* out, const SampleRun& run);
  void fetch_paint(const SourceUnit& unit, uint8_t selector, uint8_t* out, const SampleRun& run);

  PixelLayout layout_;
  Buffer<uint8_t> paint_;                    // By column.
  Buffer<uint8_t> samples_, source_, tint_;  // From the span's first column on.
};
