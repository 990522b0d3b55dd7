// Blending in linear light: the gamma-encoded format, and coverage masks over 8-bit RGB.
#pragma once

#include "pipeline/blend/blend.h"

// Color_scRGBA16 paint into Color_sRGBA8 pixels: copy to exclusion, and modulate to multiply_atop.
// All null for the other operations.
Blend linear_blend_for(BlendOp op);

// Between rows of Color_sRGBA8. Null beyond vivid_light.
BlendFn linear_layer_blend_for(BlendOp form);

// A row of straight Pixel_ARGB8 paint over premultiplied ones, mixed as light mixes.
void rgb8_blend_source_over_linear(BlendContext& context, void* dst, const void* paint, int count);
