// Gaussian blur of images with 8-bit channels, however many a pixel has.
#pragma once

#include <cstdint>

#include "include/rasterizer_types/image.h"
#include "platform/memory.h"

// Below this, a pixel's neighbours weigh less than a byte can show.
constexpr bool is_gaussian_blur_valid(float sigma) { return sigma >= 0.3125f; }

// No pixel further away than this has any weight.
constexpr double blur_reach(float sigma) {
  return is_gaussian_blur_valid(sigma) ? 3.0 * sigma + 5 : 0;
}

// What a blur needs beside its two images.
struct BlurBuffers {
  Buffer<int32_t> column_sums;
  Buffer<uint8_t> strips[2];

  // Serves narrower images and smaller pixels too.
  [[nodiscard]] bool reserve(int width, int pixel_size);
};

// Blurs `dst` in place, its edges repeated outwards; `tmp` is overwritten.
void gaussian_blur(const bitmap_image_array& dst, const bitmap_image_array& tmp, int pixel_size,
                   float sigma, const BlurBuffers& buffers);
