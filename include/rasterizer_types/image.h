// Rows of pixels in memory.
#pragma once

#include <cstddef>
#include <cstdint>

#include "geometry.h"

// A view of an image: it points to the pixels, and doesn't own them.
class bitmap_image_array {
 public:
  void assign(void* data, int width, int height, ptrdiff_t stride) {
    data_ = static_cast<uint8_t*>(data);
    size_ = {width, height};
    stride_ = stride;
  }

  // A view of a part of the same pixels.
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
};
