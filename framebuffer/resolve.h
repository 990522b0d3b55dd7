// From the sample rows of an anti-aliased surface to an image.
#pragma once

#include "include/rasterizer_types/geometry.h"
#include "include/rasterizer_types/image.h"
#include "pipeline/pipeline.h"

// Gives each pixel of `rect` the average of its 2, 4, 6 or 10 samples, halves rounded up. The
// rectangle is in pixels, inside both and not empty; nothing beside it is touched. `linear_light`
// takes 8-bit RGB pixels as gamma-encoded and averages the light that they stand for.
void resolve_rect(const bitmap_image_array& dst, const Surface& surface, const RectI& rect,
                  bool linear_light);
