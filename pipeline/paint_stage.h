// The second stage: a row of paint, from the colour or a source and what scales or tints it.
#pragma once

#include <cstdint>

#include "pipeline/paint_rows.h"
#include "pipeline/runs.h"
#include "pipeline/setup.h"
#include "platform/memory.h"

// What one kind of record takes from a setup.
struct PaintRecipe {
  const AnyPixel* color = nullptr;  // Null: the source's samples.
  CombineMode combine = CombineMode::combine_none;
  bool by_coverage = false;
  Fade fade = Fade::AllDown;
  bool stepped = false;

  // Then the colour is all the paint there is, and no row need be made.
  bool solid() const { return color && combine == CombineMode::combine_none && !by_coverage; }
};

class PaintStage {
 public:
  // A failure changes nothing.
  [[nodiscard]] bool attach(PixelLayout layout, int width);

  // Makes the paint of a span of a pixel row, and may spoil that of the columns to its right.
  // `coverage` is that of its first column on, if the recipe needs it.
  void make(const PipelineSetup& setup, const PaintRecipe& recipe, const Span& span,
            const uint8_t* coverage = nullptr);

  // The same for all columns of some runs of pixel row y, in any order, and each column once.
  void make_for_runs(const PipelineSetup& setup, const PaintRecipe& recipe, SpanRange runs, int y,
                     SpanRange anchors);

  const uint8_t* row() const { return paint_.data(); }

 private:
  void fetch_source(const PipelineSetup& setup, uint8_t* out, const Span& span,
                    std::optional<int> from = {});
  void fetch_tint(const PipelineSetup& setup, uint8_t* out, const Span& span);
  void fetch_paint(const SourceUnit& unit, uint8_t selector, uint8_t* out, const Span& span);

  PixelLayout layout_;
  Buffer<uint8_t> paint_;                    // By column.
  Buffer<uint8_t> samples_, source_, tint_;  // From the span's first column on.
};
