// Finds the blend for a kind of pixel and an operation in the arithmetic that serves it.
#include "pipeline/blend/blend.h"

#include "pipeline/blend/float/blends.h"
#include "pipeline/blend/integer/blends.h"
#include "pipeline/blend/linear/blends.h"

Blend blend_for(PixelLayout layout, BlendOp op) {
  if (layout.kind == PixelKind::RGB8g) return linear_blend_for(op);
  const Blend blend = integer_blend_for(layout, op);
  return blend.row ? blend : float_blend_for(layout.kind, op);
}

BlendFn layer_blend_for(PixelKind kind, BlendOp form) {
  if (kind == PixelKind::RGB8g) return linear_layer_blend_for(form);
  const BlendFn blend = integer_layer_blend_for(kind, form);
  return blend ? blend : float_layer_blend_for(kind, form);
}
