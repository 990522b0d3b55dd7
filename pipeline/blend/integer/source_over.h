// source_over is most of what hosts draw. So for the 8-bit pixels of which several fit a register
// it has every form of a Blend, and loops of its own.
#pragma once

#include "pipeline/blend/blend.h"

namespace integer_blend {

extern const Blend rgb8_source_over, cmyk8_source_over;

void rgb8_layer_source_over(BlendContext& context, void* dst, const void* src, int count);

}  // namespace integer_blend
