// A sink that counts how often each sample is drawn, and what the scan tests hold it against.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "rasterizer/scan/target.h"

namespace scan_test {

// Width and height in pixels. A canvas has n times as many sample rows as pixel rows, but no extra
// columns.
constexpr int image_size = 40;
constexpr RectI whole_image{0, 0, image_size, image_size};
constexpr double not_a_number = std::numeric_limits<double>::quiet_NaN();
constexpr double infinity = std::numeric_limits<double>::infinity();

using Polygon = std::vector<PointD>;

// Too near the boundary for rounding to be told from a fault, a sample may be either.
enum class Expected { Outside, Inside, Either };

// Stands in for the real output: a scan draws into target(), the private callbacks count every
// sample, and shows() compares the counts with an oracle. Spans are in sample rows while
// rectangles are in pixel rows. Drawing twice without a reset adds up, which is how overlaps are
// found.
class Canvas final : RecordSink {
 public:
  explicit Canvas(int level = 0, RectI pixel_clip = whole_image) {
    // In halves of 1/n of a pixel.
    const std::vector<uint64_t> positions[] = {
        {1}, {1, 3}, {3, 7, 1, 5}, {7, 3, 11, 5, 9, 1}, {11, 17, 3, 9, 19, 13, 7, 1, 15, 5}};
    n = int(positions[level].size());
    for (int row = 0; row < image_size * n; ++row) {
      // A larger offset moves the sample left. With two rows per pixel, positions 1 and 3 give
      // offsets of 2^30 - 1 and 3 * 2^30 - 1, which shows() turns back into 0.75 and 0.25 of a
      // pixel.
      offsets_.push_back(uint32_t(((positions[level][row % n] << 32) - 1) / (2 * n)));
    }
    clip_ = {pixel_clip.x0, pixel_clip.y0 * n, pixel_clip.x1, pixel_clip.y1 * n};
    counts.resize(offsets_.size() * image_size);
  }

  // The target points to this canvas and its offsets, so it must not outlive the canvas or be used
  // for a copy of it.
  ScanTarget target() { return {clip_, n, offsets_.data(), *this}; }
  Affine to_device() const { return DeviceTransform({}, n); }
  int at(int x, int row) const { return counts[row * image_size + x]; }

  // The top left corner: a dot for a sample never drawn, else how often it was.
  std::string picture(int width, int height) const {
    std::string text;
    for (int row = 0; row < height; ++row) {
      if (row) text += ' ';
      for (int x = 0; x < width; ++x) text += at(x, row) ? char('0' + at(x, row)) : '.';
    }
    return text;
  }

  // The oracle is given each sample's position in pixels.
  template <class Oracle>
  testing::AssertionResult shows(Oracle oracle) const {
    // Looking within the clip is enough, because draw() refuses to count anything outside it.
    for (int row = clip_.y0; row < clip_.y1; ++row) {
      for (int x = clip_.x0; x < clip_.x1; ++x) {
        const PointD sample{x + 1 - (offsets_[row] + 1.0) / 0x1p32, (row + 0.5) / n};
        const Expected expected = oracle(sample);
        // Even a sample that may go either way must not be drawn twice.
        if (expected == Expected::Either ? at(x, row) <= 1 : at(x, row) == int(expected)) continue;
        return testing::AssertionFailure() << "(" << sample.x << ", " << sample.y << ") was drawn "
                                           << at(x, row) << " times, with " << n << " sample rows";
      }
    }
    return testing::AssertionSuccess();
  }
  testing::AssertionResult is_blank() const {
    return shows([](PointD) { return Expected::Outside; });
  }
  testing::AssertionResult is_full() const {
    return shows([](PointD) { return Expected::Inside; });
  }

  int n;
  std::vector<int> counts;
  bool rows_in_order = true;  // And no pixel row was parted between two calls.

 private:
  void DrawSpans(const Span* spans, int count) override {
    EXPECT_GT(count, 0);
    // A new call has to begin in a later pixel row than the last one ended in. With n = 4, a call
    // ending in sample row 6 may be followed by row 8 but not by row 7, since both 6 and 7 belong
    // to pixel row 1.
    rows_in_order &= last_row_ < 0 || spans[0].y / n > last_row_ / n;
    for (int i = 0; i < count; ++i) {
      rows_in_order &= spans[i].y >= last_row_;
      last_row_ = spans[i].y;
      draw(spans[i]);
    }
  }
  void DrawRect(const RectI& pixels) override {
    EXPECT_FALSE(pixels.empty());
    // A rectangle covers whole pixel rows, so it counts for all n sample rows in each of them.
    for (int y = pixels.y0 * n; y < pixels.y1 * n; ++y) draw({pixels.x0, pixels.x1, y});
  }
  void DrawPoints(const PixelPoint* points, int count) override {
    // Points stand for whole pixels, which makes sense only where a pixel has one sample row.
    EXPECT_EQ(n, 1);
    for (int i = 0; i < count; ++i) draw({points[i].x, points[i].x + 1, points[i].y});
  }
  void draw(Span span) {
    const auto [x0, x1, y] = span;
    // The assertion leaves this function on failure, so a bad span is reported without writing
    // outside counts.
    ASSERT_TRUE(clip_.x0 <= x0 && x0 < x1 && x1 <= clip_.x1 && clip_.y0 <= y && y < clip_.y1)
        << "columns " << x0 << " to " << x1 << " of row " << y;
    for (int x = x0; x < x1; ++x) ++counts[y * image_size + x];
  }

  RectI clip_;
  std::vector<uint32_t> offsets_;
  int last_row_ = -1;
};

// By the winding number along a ray downwards, since the scan looks along rows.
inline auto inside_of(std::vector<Polygon> figures, bool non_zero = true) {
  return [=](PointD sample) {
    int winding = 0;
    for (const Polygon& figure : figures) {
      for (size_t i = 0; i < figure.size(); ++i) {
        const PointD p = figure[i] - sample, q = figure[(i + 1) % figure.size()] - sample;
        // Zero counts as the right-hand side, so a ray through a vertex shared by two sides is
        // counted for one crossing or for none or both on a turn, never half.
        if ((p.x < 0) == (q.x < 0)) continue;
        const double y = (p.y * q.x - q.y * p.x) / (q.x - p.x);
        // The margin grows with the slope, since on a steep side a tiny sideways error shifts the
        // crossing far up or down.
        if (std::abs(y) < 1e-6 * (1 + std::abs((q.y - p.y) / (q.x - p.x)))) return Expected::Either;
        if (y > 0) winding += p.x < 0 ? 1 : -1;
      }
    }
    // A negative odd winding leaves -1 as its remainder, so the test is against 0 and not 1.
    return Expected(non_zero ? winding != 0 : winding % 2 != 0);
  };
}

inline Polygon transformed(const Affine& transform, Polygon points) {
  for (PointD& point : points) point = transform(point);
  return points;
}

// The engine starts from its default seed, so each new Random repeats the same sequence and a
// failing round can be reproduced by its index.
class Random {
 public:
  // The end is excluded and must be above 0, as it is the divisor.
  int below(int end) { return int(engine_() % end); }
  double between(double low, double high) { return low + (high - low) * (engine_() / 0x1p32); }

  // In and around the image.
  PointD point() { return {between(-15, image_size + 15), between(-15, image_size + 15)}; }
  Polygon points(int count) {
    Polygon result(count);
    for (PointD& p : result) p = point();
    return result;
  }

  // At any level, clipped to any rectangle, now and then an empty one.
  Canvas canvas() { return canvas(below(5)); }
  Canvas canvas(int level) {
    if (below(3) == 0) return Canvas(level);
    const int x = below(image_size / 2), y = below(image_size / 2);
    // Width and height may be 0, and the far edges stop at the image's. With x = 19, for example,
    // the right edge lies between 19 and 40.
    return Canvas(level, {x, y, x + below(image_size - x + 1), y + below(image_size - y + 1)});
  }

  double senseless() {
    const double sizes[] = {0,      5e-324, 1e-300, 1e-30, 0.5,     20,       image_size,  0x1p24,
                            0x1p31, 0x1p32, 0x1p63, 3e38,  1.7e308, infinity, not_a_number};
    // Half of the numbers are ordinary, so that extreme values meet sensible ones in the same
    // shape.
    if (below(2)) return between(-5, image_size + 5);
    const double size = below(4) ? sizes[below(std::size(sizes))] : std::pow(10, between(0, 300));
    return below(2) ? size : -size;
  }
  Polygon senseless_points(int count) {
    Polygon result(count);
    for (PointD& p : result) p = {senseless(), senseless()};
    return result;
  }
  Affine senseless_transform() {
    // Three times in four the default transform is kept; otherwise the odd coordinates would
    // seldom be tested by themselves.
    if (below(4)) return {};
    return {senseless(), senseless(), senseless(), senseless(), senseless(), senseless()};
  }

 private:
  std::mt19937 engine_;
};

}  // namespace scan_test
