// From what the host has set to what the pipeline is to do.
#pragma once

#include "pipeline/setup.h"
#include "rasterizer/drawing_state.h"

// The host's operation, or copy where that does the same: in clip drawing, and for source_over of
// opaque paint.
BlendOp EffectiveOp(const DrawingState& state, bool paint_opaque);

// Fills in all but the sources and the framebuffer's share.
void ChoosePipeline(PipelineSetup& setup, const DrawingState& state, BlendOp effective);
