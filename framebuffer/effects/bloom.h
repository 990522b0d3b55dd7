// Bloom: the bright parts of an RGB8 or DeviceN8 image glow. They are halved five times, each level
// is blurred, and a mix of the levels is added to the image.
#pragma once

#include <cstdint>

#include "framebuffer/effects/blur.h"
#include "include/rasterizer_types/layer_effect.h"
#include "pipeline/pixel_layout.h"
#include "platform/memory.h"
#include "platform/owned_image.h"

struct BloomBuffers {
  static constexpr int level_count = 5;

  OwnedImage levels[level_count];
  OwnedImage rows;  // One row of each later level, brought to the width of the first.
  Buffer<uint16_t> upsampler_row;

  // For images of just this size.
  [[nodiscard]] bool alloc(PointI size, int pixel_size);
};

// In place; `tmp` is overwritten.
void bloom(PixelLayout layout, const bitmap_image_array& dst, const bitmap_image_array& tmp,
           const LayerEffect& effect, const BloomBuffers& buffers, const BlurBuffers& blur_buffers);
