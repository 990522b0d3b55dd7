// An image in memory of its own.
#pragma once

#include "include/rasterizer_types/image.h"
#include "platform/memory.h"

class OwnedImage : public bitmap_image_array {
 public:
  // The contents are undefined, and rows start on cache lines. Memory that it has is used again
  // where it suffices; a failure changes nothing.
  [[nodiscard]] bool alloc(int width, int height, int pixel_size) {
    const size_t stride = round_up(size_t(width) * pixel_size, 64);
    if (!memory_.reserve(stride * height)) return false;
    assign(memory_.data(), width, height, stride);
    return true;
  }

 private:
  Buffer<uint8_t> memory_;
};
