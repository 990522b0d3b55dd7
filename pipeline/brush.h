// The choice of paint and blend. It is made here, by format and operation, so that the walkers need
// know neither.
#pragma once

#include "pipeline/paint_stage.h"
#include "pipeline/setup.h"

enum class RecordKind { None, Spans, SlopingSpans, Points, BitMask, CoverageMask };

// Where a blend takes its paint from.
enum class PaintFrom : uint8_t {
  Color,   // It is the same for all pixels.
  Mask,    // The blend takes the mask itself.
  Recipe,  // The paint stage makes it, a pixel row at a time.
};

// The second and third stage, as they serve one kind of record.
struct Brush {
  BlendForm blend;      // Null: no pixel is written.
  BlendForm borrowing;  // May be null. Blends straight from the image that the source lends.
  PaintRecipe recipe;
  PaintFrom from = PaintFrom::Color;
  bool replaces = false;      // The result doesn't depend on what was there.
  bool bridges_gaps = false;  // It may go over the pixels that a mask doesn't cover.
};

Brush brush_for(RecordKind records, const PipelineSetup& setup, PixelLayout layout);
