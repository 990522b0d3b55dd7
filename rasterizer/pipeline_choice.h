// From what the host has set to what the pipeline is to do.
#pragma once

#include "pipeline/pipeline.h"
#include "rasterizer/drawing_state.h"

// The operation as far as it differs from a plain copy: source_over of opaque paint doesn't.
BlendOp EffectiveOp(const DrawingState& state, bool paint_opaque);

// Fills in all but the sources and the framebuffer's share.
void ChoosePipeline(PipelineSetup& setup, const DrawingState& state, BlendOp effective);
