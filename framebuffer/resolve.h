// From the samples of an anti-aliased surface to an image.
#pragma once

#include "include/rasterizer_types/geometry.h"
#include "include/rasterizer_types/image.h"
#include "pipeline/surface.h"

enum class Average {
  Values,  // Of each channel, halves rounded up.
  Light,   // Of the light that 8-bit RGB pixels stand for, taken as gamma-encoded.
  FirstSample,
};

// Gives each pixel of `rect` the average of its two or more samples. The rectangle is in pixels,
// inside both and not empty; nothing beside it is touched.
void resolve_rect(const bitmap_image_array& dst, const Surface& surface, const RectI& rect,
                  Average average);
