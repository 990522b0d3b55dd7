#include "pipeline/samples.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/column_marks.h"

namespace {

// Copies whole registers, so up to 15 bytes more than `size`.
void copy_registers(uint8_t* to, const uint8_t* from, int size) {
  for (int at = 0; at < size; at += register_size) store(to + at, load<U8x16>(from + at));
}

// Writes a value n times, and maybe more often to fill the last register.
inline void repeat(uint8_t* to, const uint8_t* value, int size, int n) {
  const auto fill = [&](auto lanes) {
    for (int at = 0; at < n * size; at += register_size) store(to + at, lanes);
  };
  if (size == 4) return fill(U32x4{} + load<uint32_t>(value));
  if (size == 8) return fill(U64x2{} + load<uint64_t>(value));
  if (size == 1) return fill(U8x16{} + *value);
  for (int at = 0; at < size; at += register_size) {
    const int part = std::min(size - at, register_size);
    const U8x16 bytes = load_bytes<U8x16>(value + at, part);
    for (int k = 0; k < n; ++k) store_bytes(to + k * size + at, part, bytes);
  }
}

}  // namespace

void Stroke::paint_from(const Samples& samples, PointI shift) {
  paint = {samples.image_.data(), samples.pixel_size_, samples.image_.stride(), shift};
  layer = samples.n_ > 1 ? &samples : nullptr;
}

void Samples::show(const bitmap_image_array& image, int pixel_size) {
  image_.assign(image.data(), image.width(), image.height(), image.stride());
  pixel_size_ = pixel_size;
  n_ = 1;
}

bool Samples::attach(PointI size, int pixel_size, int n) {
  pixel_size_ = pixel_size;
  n_ = n;
  // The spare pixels keep rows from competing for one cache set when the width is a power of two.
  if (!image_.alloc(size.x + 16, size.y, pixel_size)) return false;
  if (n > 1) {
    marks_per_row_ = size.x / 64 + 1;
    cell_size_ = int(round_up(n * pixel_size, register_size));
    cells_in_use_ = cells_touched_ = 0;
    first_free_ = no_cell;
    const size_t gathered = cells_per_call * round_up(n * max_pixel_size, register_size);
    if (!pool_.reserve(size_t(size.x) * size.y * cell_size_ + register_size) ||
        !waiting_.reserve(size.x + cells_per_call) || !gathered_cells_.reserve(gathered) ||
        !gathered_paint_.reserve(gathered) || !sample_of_byte_.reserve_zeros(cell_size_) ||
        !toggles_.reserve_zeros(size.x + 1) || !toggled_.reserve_zeros(marks_per_row_) ||
        !marks_.reserve_zeros(marks_per_row_ * size.y)) {
      return false;
    }
    waiting_end_ = waiting_.data();
    for (int k = 0; k < n; ++k) std::fill_n(&sample_of_byte_[k * pixel_size], pixel_size, 1 << k);
  }
  std::memset(image_.data(), 0, image_.stride() * size.y);
  return true;
}

uint32_t Samples::take_cell(int x, int y) {
  const uint32_t number = first_free_ == no_cell
                              ? cells_touched_++
                              : std::exchange(first_free_, load<uint32_t>(cell(first_free_)));
  ++cells_in_use_;
  repeat(cell(number), pixel(x, y), pixel_size_, n_);
  store(pixel(x, y), number);
  marks(y)[unsigned(x) / 64] |= uint64_t{1} << unsigned(x) % 64;
  return number;
}

// Gives back the cells of these pixels. What they showed is lost: the caller paints them anew.
void Samples::make_equal(const Span& pixels) {
  for_each_marked(pixels, [&](int x) {
    const uint32_t number = cell_number(x, pixels.y);
    store(cell(number), std::exchange(first_free_, number));
    --cells_in_use_;
    marks(pixels.y)[x / 64] &= ~(uint64_t{1} << x % 64);
  });
  // With all cells free the list is dropped, so that the next picture takes them in memory order.
  if (cells_in_use_ == 0) cells_touched_ = 0, first_free_ = no_cell;
}

void Samples::blend(const RectI& area, const Stroke& stroke) {
  if (n_ == 1 && stroke.blend.rows) {
    return stroke.blend.rows(*stroke.context,
                             {pixel(area.x0, area.y0), stroke.paint.at(area.x0, area.y0),
                              image_.stride(), stroke.paint.stride, area.width(), area.height()});
  }
  for (int y = area.y0; y < area.y1; ++y) blend_pixels({area.x0, area.x1, y}, stroke);
}

void Samples::blend_pixels(SpanRange runs, const Stroke& stroke) {
  for (const Span& run : runs) blend_pixels(run, stroke);
}

inline void Samples::blend_pixels(const Span& run, const Stroke& stroke) {
  if (n_ == 1) return blend_image(run, stroke);
  blend_whole_pixels(run, stroke);
  if (waiting_count()) blend_waiting(stroke);
}

inline void Samples::blend_image(const Span& run, const Stroke& stroke) const {
  stroke.blend.run(*stroke.context, pixel(run.x0, run.y), stroke.paint.at(run.x0, run.y),
                   run.x1 - run.x0);
}

void Samples::blend(SpanRange runs, const Stroke& stroke) {
  if (n_ == 1) {
    for (const Span& run : runs) blend_image(run, stroke);
    return;
  }
  // Spread pixels wait, over several rows, until there are enough for a call. None may wait twice,
  // so they are also blended before a row that doesn't lie further down.
  while (!runs.empty()) {
    const int y = runs.first->y / n_;
    runs.first = blend_pixel_row(runs, y, stroke);
    if (waiting_count() >= cells_per_call || runs.empty() || runs.first->y < (y + 1) * n_)
      blend_waiting(stroke);
  }
}

// Takes the leading runs that lie in one pixel row and in order, and returns their end. Between the
// columns where one of them begins or ends, all pixels have the same samples covered.
inline const Span* Samples::blend_pixel_row(SpanRange runs, int y, const Stroke& stroke) {
  const int top = y * n_, bottom = top + n_;
  uint16_t* const toggles = toggles_.data();
  ColumnMarks toggled(toggled_.data(), runs.first->x0);
  const Span* run = runs.first;
  do {
    const unsigned x0 = run->x0, x1 = run->x1, sample = 1 << (run->y - top);
    toggles[x0] ^= sample;
    toggles[x1] ^= sample;
    toggled.mark(x0, x1);
    ++run;
  } while (run != runs.last && run->y < bottom &&
           (run->y > run[-1].y || (run->y == run[-1].y && run->x0 >= run[-1].x1)));

  const uint32_t all = (1 << n_) - 1;
  uint32_t covered = 0;
  int x = 0;
  toggled.drain([&](int end) {
    if (covered == all) {
      blend_whole_pixels({x, end, y}, stroke);
    } else if (covered) {
      for (; x < end; ++x) wait({x, y, spread(x, y), covered});
    }
    covered ^= std::exchange(toggles[end], 0);
    x = end;
  });
  return run;
}

// For pixels of which all samples are covered. The image's row is blended in one go, which spoils
// the cell numbers of the spread pixels: these are put back afterwards, and their cells wait.
inline void Samples::blend_whole_pixels(const Span& pixels, const Stroke& stroke) {
  const auto [x0, x1, y] = pixels;
  if (stroke.replaces) make_equal(pixels);
  if (stroke.layer) {
    const PointI shift = stroke.paint.shift;
    stroke.layer->for_each_marked({x0 + shift.x, x1 + shift.x, y + shift.y},
                                  [&](int x) { spread(x - shift.x, pixels.y); });
  }
  const Waiting* const first = waiting_end_;
  for_each_marked(pixels, [&](int x) { wait({x, pixels.y, cell_number(x, pixels.y), ~0u}); });
  const Waiting* const last = waiting_end_;

  blend_image(pixels, stroke);
  for (const Waiting* waiting = first; waiting != last; ++waiting)
    store(pixel(waiting->x, y), waiting->cell);
}

void Samples::blend_waiting(const Stroke& stroke) {
  for (int done = 0, count = waiting_count(); done < count; done += cells_per_call)
    blend_cells(&waiting_[done], std::min(count - done, cells_per_call), stroke);
  waiting_end_ = waiting_.data();
}

// To a blend, cells laid end to end are a row like any other. Only the covered samples go back.
void Samples::blend_cells(const Waiting* first, int count, const Stroke& stroke) {
  const int n = n_, size = n * pixel_size_, step = int(stroke.paint.step);
  uint8_t *const cells = gathered_cells_.data(), *const paint = gathered_paint_.data();
  for (int i = 0; i < count; ++i) copy_registers(cells + i * size, cell(first[i].cell), size);

  for (int i = 0; step && i < count; ++i) {
    const PointI at = PointI{first[i].x, first[i].y} + stroke.paint.shift;
    if (stroke.layer && stroke.layer->is_spread(at.x, at.y)) {
      copy_registers(paint + i * size, stroke.layer->cell(stroke.layer->cell_number(at.x, at.y)),
                     size);
    } else {
      repeat(paint + i * n * step, stroke.paint.at(first[i].x, first[i].y), step, n);
    }
  }

  stroke.blend.run(*stroke.context, cells, step ? paint : stroke.paint.first, count * n);

  const uint16_t* const sample_of_byte = sample_of_byte_.data();
  for (int i = 0; i < count; ++i) {
    uint8_t* const samples = cell(first[i].cell);
    const U16x8 covered = U16x8{} + uint16_t(first[i].covered);
    for (int at = 0; at < size; at += register_size) {
      const U8x16 stays = U8x16(narrow(load<U16x8>(sample_of_byte + at) & covered,
                                       load<U16x8>(sample_of_byte + at + 8) & covered) == 0);
      store(samples + at,
            (load<U8x16>(samples + at) & stays) | (load<U8x16>(cells + i * size + at) & ~stays));
    }
  }
}
