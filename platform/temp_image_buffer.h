// A premultiplied copy of a part of a host's straight image.
#pragma once

#include "platform/color_conversion.h"
#include "platform/owned_image.h"

class TempImageBuffer {
 public:
  // False also for a format that has no colours of its own.
  [[nodiscard]] bool Alloc(enumPixelFormat type, PointI size) {
    premultiply_ = ColorValueEncodingConverter::premultiplier(type);
    pixel_size_ = GetSizeOfPixelInBytes(type);
    return premultiply_ && image_.alloc(size.x, size.y, pixel_size_);
  }

  // The rectangle has the size that was allocated.
  void Copy(const void* pixels, ptrdiff_t stride, const RectI& rect) {
    const uint8_t* corner =
        static_cast<const uint8_t*>(pixels) + rect.y0 * stride + rect.x0 * pixel_size_;
    premultiply_(image_.data(), image_.stride(), corner, stride, rect.width(), rect.height());
  }

  const bitmap_image_array& image() const { return image_; }

 private:
  OwnedImage image_;
  ColorValueEncodingConverter::PreMul* premultiply_ = nullptr;
  ptrdiff_t pixel_size_ = 0;
};
