// RGB8 and DeviceN8 images at half their size, and at 2, 4, 8 or 16 times.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rasterizer_types/image.h"
#include "pipeline/pixel_layout.h"

// Each pixel is the average of four; an odd last row or column counts twice.
void downsample_bitmap_x2(PixelLayout layout, const bitmap_image_array& dst,
                          const bitmap_image_array& src);

// The values of working room that upsampling needs for a source of this width.
constexpr size_t upsampler_room(int width, int pixel_size) {
  return (size_t(width) + 2) * pixel_size + 16;
}

// The first `count` pixels of row `y` of `src` enlarged 2^scale_pow2 times: bilinear between the
// pixels' centres, with the edges repeated.
void upsample_row(PixelLayout layout, uint8_t* dst, int count, int y, const bitmap_image_array& src,
                  int scale_pow2, uint16_t* room);

void upsample_bitmap_x2(PixelLayout layout, const bitmap_image_array& dst,
                        const bitmap_image_array& src, uint16_t* room);
