// Rows of pixels in memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/geometry.h"
#include "platform/memory.h"

// An image, over somebody else's memory or its own.
class bitmap_image_array {
 public:
  // Shows memory that stays the caller's.
  void assign(void* data, int width, int height, ptrdiff_t stride) {
    data_ = static_cast<uint8_t*>(data);
    size_ = {width, height};
    stride_ = stride;
  }

  // Takes memory of its own, with undefined contents and rows that start on cache lines. Memory
  // that it has is used again where it suffices; a failure changes nothing.
  [[nodiscard]] bool alloc(int width, int height, int pixel_size) {
    const size_t stride = round_up(size_t(width) * pixel_size, 64);
    if (!storage_.reserve(stride * height)) return false;
    assign(storage_.data(), width, height, stride);
    return true;
  }

  // Shows a part of this image, for as long as its memory stays.
  bitmap_image_array part(const RectI& rect, int pixel_size) const {
    bitmap_image_array view;
    view.assign(row(rect.y0) + ptrdiff_t{rect.x0} * pixel_size, rect.width(), rect.height(),
                stride_);
    return view;
  }

  uint8_t* data() const { return data_; }
  uint8_t* row(int y) const { return data_ + y * stride_; }
  ptrdiff_t stride() const { return stride_; }
  int width() const { return size_.x; }
  int height() const { return size_.y; }
  PointI size() const { return size_; }

 private:
  uint8_t* data_ = nullptr;
  ptrdiff_t stride_ = 0;
  PointI size_;
  Buffer<uint8_t> storage_;
};
