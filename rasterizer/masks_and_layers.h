// What lies on the pixel grid whatever the transform: masks and layers.
#pragma once

#include "rasterizer/canvas.h"

bool DrawMonochromeBitmap(Canvas& canvas, PointI position, PointI size, const uint8_t* bits,
                          ptrdiff_t stride);
bool DrawCoverageBitmap(Canvas& canvas, PointI position, PointI size, const uint8_t* coverage,
                        ptrdiff_t stride);

// Whether one framebuffer's pixels can be composed into the other.
bool IsLayerFor(const FrameBuffer& layer, const FrameBuffer& framebuffer);

// The corner of `source_rect` lands on `position`.
bool DrawLayer(Canvas& canvas, const FrameBuffer& layer, PointI position, const RectI& source_rect,
               BlendOp form, float opacity);
