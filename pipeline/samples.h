// The colours of all samples. Whoever reads or writes one goes through here.
//
// Away from edges a pixel's samples are equal, so they are kept once, and blended once, in an
// ordinary image. A pixel that an edge, the clip or the depth test cuts is *spread*: it gets a cell
// from a pool, with all its samples side by side, and a mark. Its place in the image then holds the
// cell's number. Paint that replaces the whole pixel gives the cell back.
//
// The pool has room for every pixel, so drawing never allocates, but it is used from its start:
// only as much of it is ever touched as there are pixels on edges.
#pragma once

#include <cstdint>

#include "pipeline/blend/blend.h"
#include "pipeline/runs.h"
#include "platform/lanes.h"
#include "platform/owned_image.h"

class Samples;

// Where a blend finds the paint of each pixel. With steps of 0, all have the same.
struct PaintMap {
  const uint8_t* first = nullptr;
  ptrdiff_t step = 0, stride = 0;  // In bytes, to the next column and the next pixel row.
  PointI shift{};                  // Pixel p takes the paint at p + shift.

  const uint8_t* at(int x, int y) const {
    return first + (x + shift.x) * step + (y + shift.y) * stride;
  }
};

// A blend with its paint.
struct Stroke {
  BlendForm blend;
  BlendContext* context = nullptr;
  PaintMap paint;
  bool replaces = false;           // The result doesn't depend on what was there.
  const Samples* layer = nullptr;  // If `paint` is a layer's image: its spread pixels are here.

  // Takes a layer as the paint. It has one sample for each pixel, or as many as the destination.
  void paint_from(const Samples& samples, PointI shift);
};

class Samples {
 public:
  // Takes memory for n samples of each pixel, all zero. A pixel has four bytes at least. After a
  // failure only `attach` may follow.
  [[nodiscard]] bool attach(PointI size, int pixel_size, int n);
  // In place of `attach`: uses somebody else's image, with one sample for each pixel.
  void show(const bitmap_image_array& image, int pixel_size);

  // These blend into all samples of some pixels; the runs' rows are pixel rows.
  void blend(const RectI& area, const Stroke& stroke);
  void blend_pixels(SpanRange runs, const Stroke& stroke);
  // Blends into runs of sample rows, in their order. Those of a pixel row that come from the top
  // and from the left, as a shape's do, are done together.
  void blend(SpanRange runs, const Stroke& stroke);

  // Holds each pixel's colour, but for a spread pixel the number of its cell.
  const bitmap_image_array& image() const { return image_; }
  uint8_t* pixel(int x, int y) const { return image_.row(y) + ptrdiff_t{x} * pixel_size_; }

  // Calls visit(x, its samples) for the spread pixels among some of pixel row y. A register's worth
  // of bytes can be read from any sample on.
  template <class Visit>
  void for_each_spread(const Span& pixels, Visit visit) const {
    for_each_marked(pixels, [&](int x) { visit(x, cell(cell_number(x, pixels.y))); });
  }

  // Makes row y, from its first column on, a copy of some pixels of another row with as many
  // samples. convert(dst, src, count) does the copying.
  template <class Convert>
  void copy_row(int y, const Samples& other, const Span& pixels, Convert convert) {
    make_equal({0, pixels.x1 - pixels.x0, y});
    convert(pixel(0, y), other.pixel(pixels.x0, pixels.y), pixels.x1 - pixels.x0);
    other.for_each_spread(pixels, [&](int x, const uint8_t* samples) {
      convert(cell(spread(x - pixels.x0, y)), samples, n_);
    });
  }

 private:
  friend Stroke;

  // A spread pixel that waits to be blended; `covered` has a bit for each sample that is to change.
  struct Waiting {
    int x, y;
    uint32_t cell, covered;
  };
  // So many of them are blended in one call.
  static constexpr int cells_per_call = 32;
  static constexpr uint32_t no_cell = UINT32_MAX;

  uint64_t* marks(int y) const { return &marks_[y * marks_per_row_]; }
  bool is_spread(int x, int y) const { return marks(y)[unsigned(x) / 64] >> unsigned(x) % 64 & 1; }
  uint32_t cell_number(int x, int y) const { return load<uint32_t>(pixel(x, y)); }
  uint8_t* cell(uint32_t number) const { return &pool_[size_t{number} * cell_size_]; }

  template <class Visit>
  void for_each_marked(const Span& pixels, Visit visit) const {
    if (n_ == 1) return;
    const uint64_t* words = marks(pixels.y);
    const unsigned first = pixels.x0, last = pixels.x1 - 1;
    uint64_t wanted = ~0ull << first % 64;
    for (unsigned word = first / 64; word <= last / 64; ++word, wanted = ~0ull) {
      if (word == last / 64) wanted &= ~0ull >> (63 - last % 64);
      for (uint64_t set = words[word] & wanted; set; set &= set - 1)
        visit(int(word * 64 + __builtin_ctzll(set)));
    }
  }

  // Spreads the pixel unless it is spread already, and gives its cell's number. No sample changes.
  uint32_t spread(int x, int y) { return is_spread(x, y) ? cell_number(x, y) : take_cell(x, y); }
  uint32_t take_cell(int x, int y);
  void make_equal(const Span& pixels);
  void blend_pixels(const Span& run, const Stroke& stroke);
  void blend_image(const Span& run, const Stroke& stroke) const;
  const Span* blend_pixel_row(SpanRange runs, int y, const Stroke& stroke);
  void blend_whole_pixels(const Span& pixels, const Stroke& stroke);
  void wait(const Waiting& pixel) {
    __builtin_prefetch(cell(pixel.cell));
    __builtin_prefetch(cell(pixel.cell) + cell_size_ - 1);
    *waiting_end_++ = pixel;
  }
  int waiting_count() const { return int(waiting_end_ - waiting_.data()); }
  void blend_waiting(const Stroke& stroke);
  void blend_cells(const Waiting* first, int count, const Stroke& stroke);

  OwnedImage image_;
  int pixel_size_ = 0, n_ = 1;
  Buffer<uint64_t> marks_;  // A bit for each pixel: it is spread.
  size_t marks_per_row_ = 0;

  Buffer<uint8_t> pool_;
  int cell_size_ = 0;  // Whole registers.
  uint32_t cells_in_use_ = 0, cells_touched_ = 0;
  uint32_t first_free_ = no_cell;    // A free cell begins with the number of the next one.
  Buffer<uint16_t> sample_of_byte_;  // For each byte of a cell, the bit of its sample.

  // Room for blending a pixel row. `toggles_` has for each column the samples whose runs begin or
  // end there, and `toggled_` a bit for each column where any do. Both are all zero between rows.
  Buffer<uint16_t> toggles_;
  Buffer<uint64_t> toggled_;
  Buffer<Waiting> waiting_;
  Waiting* waiting_end_ = nullptr;
  Buffer<uint8_t> gathered_cells_, gathered_paint_;
};
