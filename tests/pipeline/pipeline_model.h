// A pipeline that takes one sample at a time, to hold the real one against. It borrows the blends,
// which have tests of their own.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "pipeline/blend/linear/blends.h"
#include "pipeline/pipeline.h"
#include "platform/color_conversion.h"
#include "tests/pipeline/sample_rows.h"

namespace pipeline_model {

using Values = std::vector<int>;

// RGB8g is tested before the channel size because its paint is linear, up to 8192, whatever its
// stored channels take.
inline int full(PixelLayout layout) {
  return layout.kind == PixelKind::RGB8g ? 8192 : layout.channel_size() == 1 ? 255 : 65535;
}

// Of paint and samples.
inline int value_size(PixelLayout layout) { return full(layout) == 255 ? 1 : 2; }

// Copies the first bytes of each int, which are its low ones only on a little-endian machine. The
// values must fit in size bytes and together in an AnyPixel.
inline AnyPixel pack(const Values& values, int size) {
  AnyPixel pixel{};
  for (size_t i = 0; i < values.size(); ++i) std::memcpy(pixel.bytes + i * size, &values[i], size);
  return pixel;
}

// The vector starts at zero, so the upper bytes that aren't copied stay clear and no value is
// negative.
inline Values unpack(const uint8_t* bytes, int count, int size) {
  Values values(count);
  for (int i = 0; i < count; ++i) std::memcpy(&values[i], bytes + i * size, size);
  return values;
}

// Every sample of one or two pixel rows. Each row is a heap block of its own, no longer than
// promised.
struct Canvas {
  // The fields are initialized in the order they are declared, and the planes use width,
  // sub_scanlines and depth.size(), so that order must stay. Only the planes get padding; pixel
  // rows end exactly at the last pixel.
  Canvas(PixelLayout pixel_layout, int columns, int height, int sample_rows)
      : layout(pixel_layout),
        width(columns),
        sub_scanlines(sample_rows),
        depth(height * sub_scanlines, std::vector<uint16_t>(width + plane_row_padding)),
        clip(depth.size(), std::vector<uint8_t>(width + plane_row_padding)),
        pixels(depth.size(), std::vector<uint8_t>(width * layout.pixel_size())) {}

  // The horizontal offset of a sample within its pixel, used for sloping depth. Sample rows 0, 1
  // and 2 of a pixel lie at 0.3, 0.1 and -0.1.
  float sample_position(int y) const { return 0.3f - 0.2f * (y % sub_scanlines); }

  PixelLayout layout;
  int width, sub_scanlines;
  std::vector<std::vector<uint16_t>> depth;
  std::vector<std::vector<uint8_t>> clip, pixels;
};

// A canvas as the real pipeline sees it. The planes, and pixels of one sample, are the canvas's
// own.
class LiveCanvas {
 public:
  // Keeps pointers into the canvas's rows, so the canvas must outlive this object and its vectors
  // must not be resized.
  explicit LiveCanvas(Canvas& canvas) : canvas_(canvas) {
    const int n = canvas.sub_scanlines, height = int(canvas.pixels.size()) / n;
    for (int y = 0; y < height * n; ++y) {
      uint16_t* depth = canvas.depth[y].data();
      uint8_t* clip = canvas.clip[y].data();
      rows_.push_back({{depth, depth}, {clip, clip}, canvas.sample_position(y), y / n});
    }
    const auto row = [&](int y) { return canvas.pixels[y].data(); };
    if (n > 1) {
      samples = samples_from(canvas.layout, {canvas.width, height}, n, row);
    } else {
      bitmap_image_array image;
      // The rows are separate heap blocks, so the stride is the distance between their addresses
      // and may be negative. That describes two rows at most; a third needn't lie at the same
      // distance. The subtraction is on integers because pointers into different blocks can't be
      // subtracted.
      const ptrdiff_t stride =
          height > 1 ? intptr_t(row(1)) - intptr_t(row(0)) : canvas.pixels[0].size();
      image.assign(row(0), canvas.width, height, stride);
      samples.show(image, canvas.layout.pixel_size());
    }
  }

  // The surface points into this object, which must stay in place while it is in use.
  Surface surface() {
    return {canvas_.layout, &samples, rows_.data(), canvas_.width, canvas_.sub_scanlines};
  }

  // Has to run before the canvas's pixels are compared, as several samples per pixel are kept
  // apart from the canvas.
  void read_back() {
    for (int y = 0; y < int(canvas_.pixels.size()); ++y) {
      read_sample_row(canvas_.pixels[y].data(), samples, canvas_.layout.pixel_size(), canvas_.width,
                      canvas_.sub_scanlines, y);
    }
  }

  Samples samples;

 private:
  Canvas& canvas_;
  std::vector<SubScanlineRow> rows_;
};

// Samples that repeat along the row and shift from row to row, or with where stepping begins. It
// counts the fetches of each
// column.
struct FakeSource {
  // Records in the source itself whether it has a single colorant, so one source serves one unit
  // at a time. The unit points back here, so the source must not move.
  SourceUnit unit(PixelFormat format = {}, bool straight = false) {
    single = format.single_colorant();
    return {this, fetch, format, straight};
  }

  static void fetch(const void* source, void* out, const SampleRun& run) {
    const auto [x, y, count, stepped_from] = run;
    const auto& self = *static_cast<const FakeSource*>(source);
    const int size = self.layout.sample_size(), unit = value_size(self.layout);
    // For a single colorant the first three values of a sample are left unwritten, so a reader
    // that relied on them would get whatever was there.
    const int skipped = self.single ? 3 * unit : 0;
    for (int i = 0; i < count; ++i) {
      // A stepped run is shifted by where its stepping began, so starting it at another column
      // yields other samples.
      const int shift = run.stepped() ? stepped_from + 1 : 7 * y;
      const AnyPixel sample = pack(self.samples[(x + i + shift) % self.samples.size()], unit);
      std::memcpy(static_cast<uint8_t*>(out) + i * size + skipped, sample.bytes + skipped,
                  size - skipped);
      ++self.fetches.at(x + i);
    }
  }

  PixelLayout layout;
  std::vector<Values> samples;
  bool single = false;
  mutable std::vector<int> fetches = std::vector<int>(1000);
};

// Each draw function breaks its record into samples and hands them to draw. There passes settles
// depth and clip and updates those planes, then the paint is built and blended as a run of one.
// The canvas, the count and the dirty box carry over from call to call.
struct Model {
  enum Field { Spans, Points, BitMask, CoverageMask };

  void draw_spans(const Span* spans, int count, const DepthSlope* slope = nullptr) {
    // Other outputs test the flat depth_value even when a slope is given.
    const bool sloping = slope && setup.output == PipelineOutput::Pixels;
    for (const Span& span : SpanRange{spans, spans + count}) {
      for (int x = span.x0; x < span.x1; ++x) {
        draw(Spans, x, span.y, sloping ? depth_at(*slope, span, x) : setup.depth_value);
      }
    }
  }
  void draw_interp_spans(const Span* spans, int count, const DepthSlope& slope) {
    draw_spans(spans, count, &slope);
  }
  void draw_points(const PixelPoint* points, int count) {
    for (int i = 0; i < count; ++i) draw(Points, points[i].x, points[i].y, setup.depth_value);
  }
  void draw_bit_mask(const BitMaskBlock& mask) {
    draw_mask(BitMask, mask.area, [&](int i, int j) {
      // Bits run from the highest down. With first_bit 6 the pixel at i = 3 is bit 9: byte 1, mask
      // 128 >> 1 = 64.
      return mask.bits[j * mask.stride + (mask.first_bit + i) / 8] &
             128 >> (mask.first_bit + i) % 8;
    });
  }
  void draw_coverage_mask(const CoverageBlock& mask) {
    // Without pixel output a coverage mask has no effect at all, not even on depth or clip bits.
    if (setup.output != PipelineOutput::Pixels) return;
    draw_mask(CoverageMask, mask.area, [&](int i, int j) -> int {
      const int byte = mask.coverage[j * mask.stride + i];
      if (is(PixelKind::RGB8g)) return g_ConvertColorValue.alpha_to_linear[byte];
      if (is(PixelKind::RGB8) && setup.coverage_levels) return setup.coverage_levels[byte];
      // Widens the byte to the layout's full value: times 1 in 8 bits and times 257 in 16, so 128
      // becomes 32896.
      return byte * (top() / 255);
    });
  }

  // Here y counts sample rows. A sample that fails changes nothing; one that passes may change
  // depth, clip bits and the dirty box.
  bool passes(int x, int y, int z, PipelineOutput output) {
    uint8_t& clip = canvas.clip[y][x];
    uint16_t& stored = canvas.depth[y][x];
    // The mode is a comparison times two, plus one if depth is written. Comparison 0 passes all
    // depths, 1 needs a smaller z, 2 and 3 also accept an equal one. Mode 5 is thus comparison 2
    // with writing.
    const int comparison = int(setup.depth_mode) / 2;
    // Only active levels have to match: with 0x82 active and 0x80 expected, clip bits 0x81 are
    // inside, as they differ in bit 0x01 alone.
    const bool outside = (clip ^ setup.clip.expected_bits) & setup.clip.active_levels;
    if (outside && output != PipelineOutput::ClipBits) return false;
    if (comparison == 1 ? z >= stored : comparison > 1 && z > stored) return false;
    // Counting stops here, before either plane is written.
    if (output == PipelineOutput::Count) return true;

    const bool writes = int(setup.depth_mode) % 2;
    // Comparison 3 marks the clip bit even when pixels are drawn, and then by Xor, so drawing a
    // sample twice restores the bit.
    const bool marks = output == PipelineOutput::ClipBits || comparison == 3;
    const auto op = output == PipelineOutput::ClipBits ? setup.clip_write_op : ClipWriteOp::Xor;
    if (writes) stored = uint16_t(z);
    if (marks && op == ClipWriteOp::Or) clip |= setup.clip.clip_bit;
    if (marks && op == ClipWriteOp::AndNot) clip &= ~setup.clip.clip_bit;
    if (marks && op == ClipWriteOp::Xor) clip ^= setup.clip.clip_bit;
    // Grows only when depth or clip bits are written, not for pixels alone, and its y is in sample
    // rows.
    if (writes || marks) dirty_box = unite_rect(dirty_box, {x, y, x + 1, y + 1});
    return true;
  }

  Canvas canvas;
  PipelineSetup setup;
  uint32_t pixel_count = 0;
  RectI dirty_box{};
  BlendContext context{};

 private:
  bool is(PixelKind kind) const { return canvas.layout.kind == kind; }
  int top() const { return full(canvas.layout); }
  // A rounded product in units of the full value: in 8 bits 128 times 128 gives 64. The factors
  // are 64 bits wide because 65535 squared overflows an int.
  int times(int64_t x, int64_t y) const { return int((x * y + top() / 2) / top()); }

  int depth_at(const DepthSlope& slope, Span span, int x) const {
    const float z =
        (span.x0 + canvas.sample_position(span.y)) * slope.dz_dx + span.y * slope.dz_dy + slope.z0;
    // Depth has 12 fraction bits. NaN fails the comparison and becomes 0, and the upper limit
    // keeps infinity away from llrint. From there the steps are exact integers: a start of 409600
    // and a step of 2048 give (409600 + 4096) >> 12 = 101 two pixels on.
    const int64_t start = z > 0 ? std::llrint(std::min(z, 65535.0f * 4096)) : 0;
    return int(std::clamp<int64_t>((start + int64_t{slope.step} * (x - span.x0)) >> 12, 0, 65535));
  }

  template <class Coverage>
  void draw_mask(Field field, RectI area, Coverage coverage) {
    const int n = canvas.sub_scanlines;
    // A mask has one row per pixel row, so each is used for n sample rows. Zero coverage skips the
    // sample before its depth and clip tests.
    for (int y = area.y0 * n; y < area.y1 * n; ++y) {
      for (int x = area.x0; x < area.x1; ++x) {
        const int m = coverage(x - area.x0, y / n - area.y0);
        if (m) draw(field, x, y, setup.depth_value, m);
      }
    }
  }

  void draw(Field field, int x, int y, int z, int coverage = 0) {
    // Runs before the check for an operation, so depth and clip bits change even when nothing is
    // blended.
    if (!passes(x, y, z, setup.output)) return;
    if (setup.output == PipelineOutput::Count && field == Spans) ++pixel_count;
    if (setup.output != PipelineOutput::Pixels || setup.op == BlendOp::none) return;

    const int row = y / canvas.sub_scanlines;
    const bool sourced = setup.source.source;
    // This path blends straight paint, so it takes the straight colour or divides a source by its
    // alpha, and coverage then scales alpha only. Other paint is scaled as a whole.
    const bool linear =
        field == CoverageMask && setup.linear_blending && is(PixelKind::RGB8) &&
        (setup.op == BlendOp::source_over || (setup.op == BlendOp::copy && !sourced));
    const bool combines = field == Spans && setup.stage1_source.source &&
                          setup.combine_mode != CombineMode::combine_none;
    Values paint = sourced ? source_paint(x, row) : color(linear || setup.op == BlendOp::tint);
    if (combines) combine(paint, x, row);
    if (linear && sourced) unpremultiply(paint);
    if (linear) paint[3] = times(paint[3], coverage);
    if (!linear && field == CoverageMask) scale(paint, coverage);

    const BlendFn blend = linear ? rgb8_blend_source_over_linear
                                 : blend_for(canvas.layout, op_for(field, sourced, combines)).row;
    context.colorants = canvas.layout.colorants;
    context.channel_mask = setup.channel_mask;
    // The packed pixel is a temporary that lives until the call returns, so blend must not keep
    // the pointer.
    blend(context, &canvas.pixels[y][x * canvas.layout.pixel_size()],
          pack(paint, value_size(canvas.layout)).bytes, 1);
  }

  // Finds a replacement for operations 4 to 21, which RGB8g lacks. Operation 10, for instance,
  // becomes copy for sourced spans but source over for a sourced bit mask. Coverage turns
  // operation 0 into source over too, since a partly covered pixel has to keep some of its
  // destination.
  BlendOp op_for(Field field, bool sourced, bool combines) const {
    const int op = int(setup.op);
    const bool missing = is(PixelKind::RGB8g) && op >= 4 && op <= 21;
    if (field == CoverageMask && (op == 0 || missing)) return BlendOp::source_over;
    if (!missing) return setup.op;
    if (op >= 17 || combines || (sourced && field != BitMask)) return BlendOp::copy;
    return BlendOp::source_over;
  }

  Values color(bool straight) const {
    return unpack((straight ? setup.paint_straight : setup.paint_premultiplied)->bytes,
                  canvas.layout.channels(), value_size(canvas.layout));
  }

  // Widens a device_n sample to all the layout's channels. Those without ink get the alpha, or the
  // full value if the unit is straight. With 8 colorants, 10, 20, 30, 40 and alpha 200 become
  // those four, then 200 five times. An ink below process_selector puts the fourth value, 40, in
  // that channel alone.
  Values sample(const SourceUnit& unit, int x, int y, int ink = process_selector) const {
    const PixelLayout layout = canvas.layout;
    AnyPixel fetched{};
    unit.fetch_span(unit.source, fetched.bytes, {x, y, 1});
    const Values s = unpack(fetched.bytes, layout.device_n() ? 5 : 4, value_size(layout));
    if (!layout.device_n()) return s;

    const bool single = unit.format.single_colorant() || ink < process_selector;
    if (single && ink >= process_selector) ink = unit.format.selector;
    Values wide(layout.channels(), s[4]);
    for (int c = 0; c < layout.colorants; ++c) {
      const bool inked = single ? c == ink : c < 4;
      wide[c] = inked ? s[single ? 3 : c] : unit.straight ? top() : s[4];
    }
    return wide;
  }

  Values source_paint(int x, int y) const {
    const Values fetched = sample(setup.source, x, y);
    if (!setup.colorize_source || !is(PixelKind::RGB8)) return fetched;
    Values paint = color(false);
    // Only the source's alpha counts when colorizing; it scales the paint's colour and alpha.
    for (int& value : paint) value = times(value, fetched[3]);
    return paint;
  }

  static void unpremultiply(Values& p) {
    // The loop ends at once for zero alpha, which avoids the division. Colours above alpha are
    // limited to it, and 64 at alpha 128 becomes 128.
    for (int c = 0; c < 3 && p[3]; ++c) p[c] = int(std::min(p[c], p[3]) * (255.0f / p[3]) + 0.5f);
  }

  // Weakens paint towards having no effect. That is zero in most operations but the full value for
  // a factor, as in modulate: 100 at coverage 128 becomes 255 - 78 = 177. Tint and destination_in
  // raise only the alpha this way.
  void scale(Values& paint, int m) const {
    const bool alpha_up = setup.op == BlendOp::tint || setup.op == BlendOp::destination_in;
    for (int& v : paint) {
      // The last value is recognized by its address, so the loop must go by reference.
      const bool up = setup.op == BlendOp::modulate || (alpha_up && &v == &paint.back());
      v = up ? top() - times(top() - v, m) : times(v, m);
    }
  }

  void combine(Values& p, int x, int y) const {
    const int ink = setup.source.source ? process_selector : setup.paint_selector;
    const Values t = sample(setup.stage1_source, x, y, ink);
    if (setup.combine_mode == CombineMode::combine_modulate) return scale(p, t.back());
    for (int c = 0; c < canvas.layout.colorants; ++c) {
      // Each colour is multiplied by the other side's alpha. The alpha of p stays as it was, since
      // later colours need it.
      const int64_t sum = int64_t{p[c]} * t.back() + int64_t{t[c]} * p.back();
      const int apart = times(p[c], t.back()) + times(t[c], p.back());
      // The RGB8g sum isn't limited and can reach 16385. Rounding apart matters for device_n: two
      // products of 127 in 8 bits give 0 + 0, but 1 when added first.
      p[c] = is(PixelKind::RGB8g)
                 ? int(sum / 8192 + 1)
                 : std::min(canvas.layout.device_n() ? apart : times(sum, 1), top());
    }
  }
};

}  // namespace pipeline_model
