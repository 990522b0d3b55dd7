// From what the host has set to what the pipeline is to do: pure functions.
#pragma once

#include "pipeline/pipeline.h"
#include "rasterizer/drawing_state.h"

// The operation as far as it differs from a plain copy: source_over of opaque paint doesn't.
BlendOp effective_op(const DrawingState& state, bool paint_opaque);

// All but the sources and the framebuffer's share.
PipelineSetup choose_pipeline(const DrawingState& state, BlendOp effective);
