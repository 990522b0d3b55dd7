// The blends that are done in single precision: source_over to vivid_light of the 16-bit kinds and
// of layers (but for RGB8's source_over), and those of the 8-bit kinds that divide or take roots.
#pragma once

#include "pipeline/blend/blend.h"

// Nulls for all others.
Blend float_blend_for(PixelKind kind, BlendOp op);
BlendFn float_layer_blend_for(PixelKind kind, BlendOp form);
