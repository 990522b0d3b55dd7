// The blends that are exact in integer lanes. Nulls stand for all others.
#pragma once

#include "pipeline/blend/blend.h"

// In 8 bits every operation that neither divides nor takes roots; in 16 bits copy, and modulate to
// overprint. Nothing for RGB8g.
Blend integer_blend_for(PixelLayout layout, BlendOp op);

// Copy for the same kinds, and source_over for RGB8.
BlendFn integer_layer_blend_for(PixelKind kind, BlendOp form);
