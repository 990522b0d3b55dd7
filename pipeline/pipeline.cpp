// The walkers that take records through the three stages.
#include "pipeline/pipeline.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/lanes.h"

namespace {

// Sixteen bytes: 255 for each set bit of two bytes and 0 for each clear one, the highest first.
U8x16 expand_bits(uint32_t two_bytes) {
  constexpr U8x16 own_bit = {128, 64, 32, 16, 8, 4, 2, 1, 128, 64, 32, 16, 8, 4, 2, 1};
  const U8x16 two = U8x16(U32x4{two_bytes});
  const __m128i pairs = bits(interleave_low(two, two));
  return U8x16((U8x16(_mm_shuffle_epi32(_mm_shufflelo_epi16(pairs, 0x50), 0x50)) & own_bit) ==
               own_bit);
}

bool overlap(const LentImage& lent, const bitmap_image_array& image) {
  const uintptr_t top = uintptr_t(lent.first),
                  bottom = top + (lent.area.height() - 1) * lent.stride;
  const uintptr_t end = std::max(top, bottom) + size_t(lent.area.width()) * lent.pixel_size;
  return end > uintptr_t(image.data()) &&
         std::min(top, bottom) < uintptr_t(image.row(image.height()));
}

}  // namespace

bool Pipeline::attach(const Surface& surface) {
  const size_t row_runs = max_runs(surface.width);
  // The strip holds one row of any mask, or all rows of a glyph. It starts as zeros, because masks
  // are read a register at a time, also beyond what has been unpacked.
  const size_t strip_size = size_t(surface.width) + 4096;
  if (!runs_.reserve(row_runs * surface.sub_scanline_count) || !mask_runs_.reserve(row_runs) ||
      !mask_strip_.reserve_zeros(strip_size) || !paint_.attach(surface.layout, surface.width)) {
    return false;
  }
  surface_ = surface;
  context_.colorants = surface.layout.colorants;
  return true;
}

void Pipeline::select(const PipelineSetup& setup) {
  setup_ = setup;
  if (!setup.stage1_source.source) setup_.combine_mode = CombineMode::combine_none;
  if (surface_.layout.kind != PixelKind::RGB8) {
    setup_.colorize_source = false;
    setup_.coverage_levels = nullptr;
  }
  test_ = TestStage(setup, setup.output);
  context_.channel_mask = setup.channel_mask;
  context_.color = setup.paint_premultiplied;
  brush_serves_ = RecordKind::None;
}

inline const Brush& Pipeline::brush_for(RecordKind records) {
  if (std::exchange(brush_serves_, records) != records)
    brush_ = ::brush_for(records, setup_, surface_.layout);
  return brush_;
}

void Pipeline::draw_spans(const Span* spans, int count) {
  walk_spans({spans, spans + count}, nullptr, brush_for(RecordKind::Spans));
}

void Pipeline::draw_interp_spans(const Span* spans, int count, const DepthSlope& slope) {
  walk_spans({spans, spans + count}, &slope, brush_for(RecordKind::SlopingSpans));
}

void Pipeline::draw_rect(const RectI& pixels) {
  const Brush& brush = brush_for(RecordKind::Spans);
  if (brush.blend.run && test_.passes_all()) {
    const Stroke stroke = stroke_of(brush);
    if (!makes_paint(stroke)) return surface_.samples->blend(pixels, stroke);
  }
  const int n = surface_.sub_scanline_count;
  Span spans[60];
  const Span* const full = spans + unsigned(std::size(spans)) / n * n;  // Whole pixel rows only.
  for (int y = pixels.y0 * n, end = pixels.y1 * n; y < end;) {
    Span* last = spans;
    while (y < end && last != full) *last++ = {pixels.x0, pixels.x1, y++};
    walk_spans({spans, last}, nullptr, brush);
  }
}

void Pipeline::draw_points(const PixelPoint* points, int count) {
  if (setup_.output == PipelineOutput::Count) return;
  const Brush& brush = brush_for(RecordKind::Points);
  for (const PixelPoint* const end = points + count; points != end;) {
    Span spans[64];
    Span* last = spans;
    while (points != end && last != std::end(spans)) {
      // A flat line's neighbours make one span, in whichever direction it is drawn.
      Span span{points->x, points->x + 1, points->y};
      for (++points; points != end && points->y == span.y; ++points) {
        if (points->x != span.x1 && points->x != span.x0 - 1) break;
        span.x0 = std::min(span.x0, points->x);
        span.x1 = std::max(span.x1, points->x + 1);
      }
      *last++ = span;
    }
    walk_spans({spans, last}, nullptr, brush);
  }
}

void Pipeline::draw_bit_mask(const BitMaskBlock& mask) {
  const Brush& brush = brush_for(RecordKind::BitMask);
  if (draws_nothing(brush) || mask.area.empty()) return;
  const ptrdiff_t size = (mask.first_bit + mask.area.width() + 7) / 8;
  walk_mask_in_strips(mask.area, mask.first_bit, brush,
                      [&](uint8_t* strip, ptrdiff_t stride, int first_row, int rows) {
                        // Column by column: a glyph has only one or two.
                        for (ptrdiff_t at = 0, step = mask.stride; at < size; at += 2) {
                          const uint8_t* packed = mask.bits + first_row * step + at;
                          for (int row = 0; row < rows; ++row) {
                            const uint32_t two = at + 1 < size ? load<uint16_t>(packed + row * step)
                                                               : packed[row * step];
                            store(strip + row * stride + 8 * at, expand_bits(two));
                          }
                        }
                      });
}

void Pipeline::draw_coverage_mask(const CoverageBlock& mask) {
  const Brush& brush = brush_for(RecordKind::CoverageMask);
  if (setup_.output != PipelineOutput::Pixels || draws_nothing(brush) || mask.area.empty()) return;
  const uint8_t* const levels = setup_.coverage_levels;
  if (!levels && takes_whole_mask(brush)) return walk_mask(mask, brush);
  walk_mask_in_strips(mask.area, 0, brush,
                      [&](uint8_t* strip, ptrdiff_t stride, int first_row, int rows) {
                        for (int row = first_row; row < first_row + rows; ++row, strip += stride) {
                          const uint8_t* coverage = mask.coverage + row * mask.stride;
                          if (levels) {
                            std::transform(coverage, coverage + mask.area.width(), strip,
                                           [=](uint8_t c) { return levels[c]; });
                          } else {
                            std::memcpy(strip, coverage, mask.area.width());
                          }
                        }
                      });
}

void Pipeline::draw_layer(const RectI& pixels, const Stroke& stroke) {
  draw_area(pixels, TestStage(setup_, PipelineOutput::Pixels), stroke);
}

RectI Pipeline::take_dirty_box() { return std::exchange(dirty_box_, {}); }

inline Stroke Pipeline::stroke_of(const Brush& brush) {
  // An image in the surface's own memory must be fetched: drawing would change it under way.
  const LentImage* const lent = setup_.source.lent;
  if (brush.borrowing.run && !overlap(*lent, surface_.samples->image())) {
    const PaintMap image{
        lent->first, lent->pixel_size, lent->stride, {-lent->area.x0, -lent->area.y0}};
    return {brush.borrowing, &context_, image, brush.replaces};
  }
  const PaintMap color{brush.recipe.color ? brush.recipe.color->bytes : nullptr};
  return {brush.blend, &context_, brush.from == PaintFrom::Recipe ? paint_.row() : color,
          brush.replaces};
}

// Tests touch only the planes and blends only the pixels. So the spans of a pixel row can all be
// tested first, and then share one row of paint and one blend.
void Pipeline::walk_spans(SpanRange spans, const DepthSlope* slope, const Brush& brush) {
  if (setup_.output == PipelineOutput::Count) return count_spans(spans);
  if (draws_nothing(brush)) return;
  const Stroke stroke = stroke_of(brush);
  if (test_.passes_all() && !makes_paint(stroke)) return surface_.samples->blend(spans, stroke);

  const int n = surface_.sub_scanline_count;
  for (const Span* span = spans.first; span != spans.last;) {
    const int y = surface_.rows[span->y].pixel_row;
    SpanRange stepped{span, span};
    Span *const runs = runs_.data(), *last = runs;
    do {
      if (brush.recipe.stepped && span->y == y * n) stepped.last = span + 1;
      last = run_test(test_, *span, slope, last);
    } while (++span != spans.last && unsigned(span->y - y * n) < unsigned(n) &&
             size_t(last - runs) + max_runs(span->x1 - span->x0) <= runs_.capacity());

    if (last == runs || !stroke.blend.run) continue;
    if (makes_paint(stroke)) paint_.make_for_runs(setup_, brush.recipe, {runs, last}, y, stepped);
    surface_.samples->blend({runs, last}, stroke);
  }
}

void Pipeline::count_spans(SpanRange spans) {
  uint64_t count = pixel_count;
  for (const Span& span : spans) {
    const SpanRange runs{runs_.data(), run_test(test_, span, nullptr, runs_.data())};
    for (const Span& run : runs) count += run.x1 - run.x0;
  }
  pixel_count = uint32_t(std::min<uint64_t>(count, UINT32_MAX));
}

// unpack(strip, its stride, first row, row count) turns some rows of a mask into coverage, with
// `first_column` others before each row's own.
template <class Unpack>
void Pipeline::walk_mask_in_strips(const RectI& area, int first_column, const Brush& brush,
                                   Unpack unpack) {
  const unsigned stride = round_up(first_column + area.width(), register_size);
  const int most_rows = unsigned(mask_strip_.capacity() - register_size) / stride;
  uint8_t* const strip = mask_strip_.data();
  for (int y = area.y0, rows; y < area.y1; y += rows) {
    rows = std::min(area.y1 - y, most_rows);
    unpack(strip, stride, y - area.y0, rows);
    walk_mask({{area.x0, y, area.x1, y + rows}, strip + first_column, stride}, brush);
  }
}

// Unless the blend takes the whole mask, a register's worth may be read beyond each row.
void Pipeline::walk_mask(const CoverageBlock& mask, const Brush& brush) {
  const RectI area = mask.area;
  const PaintMap coverage{mask.coverage, 1, mask.stride, {-area.x0, -area.y0}};
  Stroke stroke = stroke_of(brush);
  if (brush.from == PaintFrom::Mask) stroke.paint = coverage;
  if (takes_whole_mask(brush)) return draw_area(area, test_, stroke);

  // A glyph's runs are so short that it is drawn sooner together with its gaps.
  const bool bridges_gaps = brush.bridges_gaps && !test_.writes();
  for (int y = area.y0; y < area.y1; ++y) {
    const auto covered = [&](int x, int count) {
      const unsigned block = (1u << count) - 1;
      const unsigned set = ~byte_mask(load<U8x16>(coverage.at(x, y)) == 0) & block;
      return bridges_gaps && set ? block : set;
    };
    const SpanRange runs{mask_runs_.data(),
                         find_runs({area.x0, area.x1, y}, mask_runs_.data(), covered)};
    if (brush.from == PaintFrom::Recipe) {
      for (const Span& run : runs) paint_.make(setup_, brush.recipe, run, coverage.at(run.x0, y));
    }
    draw_pixel_runs(runs, test_, stroke);
  }
}

// Tests and blends all samples of some pixels. The stroke's paint must be ready.
void Pipeline::draw_area(const RectI& area, const TestStage& test, const Stroke& stroke) {
  if (test.passes_all()) return surface_.samples->blend(area, stroke);
  for (int y = area.y0; y < area.y1; ++y) {
    const Span row{area.x0, area.x1, y};
    draw_pixel_runs({&row, &row + 1}, test, stroke);
  }
}

// The same for some runs of one pixel row.
void Pipeline::draw_pixel_runs(SpanRange runs, const TestStage& test, const Stroke& stroke) {
  if (test.passes_all()) return surface_.samples->blend_pixels(runs, stroke);
  const int n = surface_.sub_scanline_count;
  Span* last = runs_.data();
  for (int k = 0; k < n; ++k) {
    for (const auto [x0, x1, y] : runs) last = run_test(test, {x0, x1, y * n + k}, nullptr, last);
  }
  if (stroke.blend.run) surface_.samples->blend({runs_.data(), last}, stroke);
}

inline Span* Pipeline::run_test(const TestStage& test, const Span& span, const DepthSlope* slope,
                                Span* runs) {
  Span* const last = test.run(surface_, span, slope, runs);
  if (test.writes() && last != runs) {
    dirty_box_ = unite_rect(dirty_box_, {runs->x0, span.y, last[-1].x1, span.y + 1});
  }
  return last;
}
