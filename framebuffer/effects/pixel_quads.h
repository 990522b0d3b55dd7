// Walks rows four pixels at a time, for work that must tell channels apart. A register holds the
// same four bytes, a "word", of each pixel: all of an RGB8 pixel, part of any other.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "pipeline/pixel_layout.h"
#include "platform/lanes.h"

// Four neighbours of four bytes each.
struct PackedQuad {
  static constexpr size_t pixel_size = 4;
  size_t x;

  size_t column(int pixel) const { return x + pixel; }
  U32x4 read(const uint8_t* row) const { return load<U32x4>(row + x * pixel_size); }
  void write(uint8_t* row, U32x4 words) const { store(row + x * pixel_size, words); }
};

// Any four pixels, of any size from four bytes up.
struct ScatteredQuad {
  size_t pixel_size;
  size_t columns[4];

  // Columns x, x + step, ..., but none beyond `last`, which is repeated instead.
  ScatteredQuad(size_t size, size_t x, size_t step, size_t last)
      : pixel_size(size),
        columns{std::min(x, last), std::min(x + step, last), std::min(x + 2 * step, last),
                std::min(x + 3 * step, last)} {}

  size_t column(int pixel) const { return columns[pixel]; }
  U32x4 read(const uint8_t* row) const {
    return gather<U32x4>([&](int pixel) { return row + column(pixel) * pixel_size; });
  }
  void write(uint8_t* row, U32x4 words) const {
    scatter([&](int pixel) { return row + column(pixel) * pixel_size; }, words);
  }
};

template <class Step>
[[gnu::flatten]] void for_each_quad(size_t pixel_size, size_t count, Step step) {
  size_t x = 0;
  if (pixel_size == PackedQuad::pixel_size)
    for (; x + 4 <= count; x += 4) step(PackedQuad{x});
  for (; x < count; x += 4) step(ScatteredQuad(pixel_size, x, 1, count - 1));
}

// Where the word lies that ends with a pixel's alpha. It may overlap the one before.
template <class Quad>
size_t last_word(const Quad& quad) {
  return quad.pixel_size - 4;
}

// Writes `bytes_at(offset)` to each word of the quad.
template <class Quad, class BytesAt>
void write_words(const Quad& quad, uint8_t* row, BytesAt bytes_at) {
  const size_t last = last_word(quad);
  for (size_t word = 0; word < last; word += 4) quad.write(row + word, U32x4(bytes_at(word)));
  quad.write(row + last, U32x4(bytes_at(last)));
}

// Shows RGB8 and DeviceN8 pixels alike, as premultiplied paint.
class PaintBytes {
 public:
  explicit PaintBytes(PixelLayout layout) : complement_(U32x4{} - unsigned(layout.device_n())) {}

  template <class Quad>
  U8x16 read(const Quad& quad, const uint8_t* row, size_t word) const {
    return U8x16(quad.read(row + word) ^
                 (word == last_word(quad) ? complement_ >> 8 : complement_));
  }

  // Writes `paint_at(offset)` to each word; that may read the word which it replaces.
  template <bool limit_to_alpha, class Quad, class PaintAt>
  void write(const Quad& quad, uint8_t* row, PaintAt paint_at) const {
    const size_t last = last_word(quad);
    const U8x16 last_paint = paint_at(last);
    U32x4 alpha = U32x4(last_paint) >> 24;
    alpha |= alpha << 8;
    alpha |= alpha << 16;
    const auto limited = [&](U8x16 v) { return U32x4(limit_to_alpha ? min(v, U8x16(alpha)) : v); };
    write_words(quad, row, [&](size_t word) {
      return word == last ? limited(last_paint) ^ complement_ >> 8
                          : limited(paint_at(word)) ^ complement_;
    });
  }

 private:
  U32x4 complement_;
};
