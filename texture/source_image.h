// A caller's pixels, or indices into a palette of such.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rasterizer_types/geometry.h"
#include "include/rasterizer_types/pixel_format.h"

struct SourceImage {
  const void* pixels = nullptr;
  ptrdiff_t stride = 0;
  PixelFormat format;         // Of the colours; its type must be the texture's.
  PixelFormat source_format;  // Of the pixels: `format`, an indexed one, or None for `format`.
  const void* palette = nullptr;
  int palette_count = 0;  // Indices from here on are transparent.
  int first_bit = 0;      // Index1: of the first column, counted from the highest bit.

  PixelFormat format_of_pixels() const {
    return source_format.type == enumPixelFormat::None ? format : source_format;
  }

  bool lacks_palette() const {
    return format_of_pixels().indexed() && (!palette || palette_count <= 0);
  }

  // The same image, with `corner` as its first pixel.
  SourceImage starting_at(PointI corner) const {
    const enumPixelFormat type = format_of_pixels().type;
    const int pixel_bits = type == enumPixelFormat::Index1 ? 1 : 8 * GetSizeOfPixelInBytes(type);
    const int64_t bit = first_bit + int64_t{corner.x} * pixel_bits;
    SourceImage moved = *this;
    moved.pixels = static_cast<const uint8_t*>(pixels) + corner.y * stride + (bit >> 3);
    moved.first_bit = bit & 7;
    return moved;
  }
};
