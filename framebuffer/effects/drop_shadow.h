// Drop shadow: an RGB8 or DeviceN8 image over a blurred, moved and coloured copy of its alpha.
#pragma once

#include "framebuffer/effects/blur.h"
#include "include/rasterizer_types/image.h"
#include "include/rasterizer_types/layer_effect.h"
#include "pipeline/pixel_layout.h"

// In place; `tmp` is overwritten. The colour is premultiplied paint.
void drop_shadow(PixelLayout layout, const bitmap_image_array& dst, const bitmap_image_array& tmp,
                 const LayerEffect& effect, const AnyPixel& color, const BlurBuffers& buffers);
