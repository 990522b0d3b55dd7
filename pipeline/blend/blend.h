// The third stage: paint meets the pixels that are there.
#pragma once

#include <cstdint>

#include "include/rasterizer_types/modes.h"
#include "pipeline/blend/linear/paint_cache.h"
#include "pipeline/pixel_layout.h"

// What a blend needs to know besides pixels.
struct BlendContext {
  int colorants = 3;
  uint32_t channel_mask = 0;  // The colorants that overprinting knocks out.
  LinearPaintCache linear_cache = {};
};

// Blends into count > 0 stored pixels, and touches no byte beside them or beside the paint.
using BlendFn = void (*)(BlendContext& context, void* dst, const void* paint, int count);

struct Blend {
  BlendFn solid = nullptr;  // The paint is one AnyPixel.
  BlendFn row = nullptr;    // The paint is count pixels, apart from the destination.
};

// Both null for `none` and for an operation that the kind lacks.
Blend blend_for(PixelKind kind, BlendOp op);

// Blends count > 0 stored pixels of a layer into as many others, at an opacity from 0 to 1. The
// rows are the same or lie apart.
using LayerBlendFn = void (*)(int colorants, void* dst, const void* src, int count, float opacity);

// For the layer blends that take their opacity in 16.16 fixed point.
constexpr int full_opacity = 1 << 16;
constexpr int fixed_opacity(float opacity) { return int(opacity * full_opacity + 0.5f); }

// For the operations up to vivid_light.
LayerBlendFn layer_blend_for(PixelKind kind, BlendOp form);
