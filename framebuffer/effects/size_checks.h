// What the effects ask of their images' sizes. A failure is reported, and the effect left out.
#pragma once

#include "include/rasterizer_types/image.h"
#include "platform/assertion.h"

// The reports quote the conditions, spaces and all.
// clang-format off
inline bool verify_same_size(const bitmap_image_array& dst, const bitmap_image_array& src) {
  return VERIFY(dst.width () == src.width (), "") && VERIFY(dst.height() == src.height(), "");
}

inline bool verify_tmp_size(const bitmap_image_array& dst, const bitmap_image_array& tmp) {
  return VERIFY(dst.width () == tmp.width (), "") && VERIFY(dst.height() == tmp.height(), "");
}

inline bool verify_halved(const bitmap_image_array& dst, const bitmap_image_array& src) {
  return VERIFY(dst.width () == (src.width ()+1) >> 1, "") &&
         VERIFY(dst.height() == (src.height()+1) >> 1, "");
}

inline bool verify_doubled(const bitmap_image_array& dst, const bitmap_image_array& src) {
  return VERIFY(src.width () == (dst.width ()+1) >> 1, "") &&
         VERIFY(src.height() == (dst.height()+1) >> 1, "");
}
// clang-format on
