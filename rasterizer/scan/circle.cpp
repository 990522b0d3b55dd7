// Circles are scanned from their equation, with one square root for each row.
#include "rasterizer/scan/circle.h"

#include <algorithm>
#include <cmath>

#include "platform/rounding.h"
#include "rasterizer/scan/batch.h"
#include "rasterizer/scan/edge.h"

namespace {

// Up to this radius a sample on the circle counts as inside.
constexpr float small_radius = 6;

// Beyond this radius single precision would misplace the rim.
constexpr float far_radius = 65536;

// From 2⁵² on a double has no fraction.
double toward_zero(double value) {
  return std::abs(value) < 0x1p52 ? double(int64_t(value)) : value;
}

double pixel_centre(double value) {
  const double whole = toward_zero(value);
  return whole > value ? whole - 0.5 : whole + 0.5;
}

// The samples of a disc, row by row.
class Disc {
 public:
  Disc(const ScanTarget& target, PointD centre, float radius, bool with_rim)
      : target_(target), centre_(centre), radius_(radius), with_rim_(with_rim) {
    const RectI& clip = target.clip;
    const int n = target.sub_scanlines;
    row_scale_ = 1 / float(n * n);
    const double half_height = radius > far_radius ? n * double(radius) : n * radius;
    top_ = centre.y - half_height;
    bottom_ = centre.y + half_height;
    if (centre.x - radius < clip.x1 && centre.x + radius > clip.x0 && top_ < clip.y1 &&
        bottom_ > clip.y0) {
      first_row = RowAt(top_, clip);
      end_row = int(FloorToInt64(std::min(bottom_ + 0.5, double(clip.y1))));
    }
  }

  // Not yet clipped, and maybe empty or even reversed.
  Span span(int row) const {
    double left, right;
    if (radius_ > far_radius) {
      const double y = row + 0.5, n = target_.sub_scanlines;
      const double half_width = std::sqrt(std::abs((y - top_) / n * ((bottom_ - y) / n)));
      left = std::max(centre_.x - half_width, -1.0);
      right = std::min(centre_.x + half_width, double(target_.clip.x1));
      if (!(left <= right)) return {0, 0, row};
    } else {
      const float dy = (float(row) + 0.5f) - float(centre_.y);
      const float half_width = std::sqrt(std::abs(radius_ * radius_ - dy * row_scale_ * dy));
      left = centre_.x - half_width;
      right = centre_.x + half_width;
    }
    // The smallest step to the right takes a boundary past a sample that lies on it.
    const uint32_t offset = target_.sample_offsets[row];
    return {ColumnAt(ToFixed(left) + !with_rim_, offset),
            ColumnAt(ToFixed(right) + with_rim_, offset), row};
  }

  int first_row = 0, end_row = 0;  // Of those that are visible.

 private:
  const ScanTarget& target_;
  PointD centre_;
  float radius_;
  bool with_rim_;
  float row_scale_;
  double top_, bottom_;
};

Disc outer_disc(const ScanTarget& target, const Circle& circle) {
  return {target, circle.centre, circle.outer_radius, circle.outer_radius <= small_radius};
}

// A small inside leaves its rim to a ring that is large and thin, which would break up without it.
Disc inner_disc(const ScanTarget& target, const Circle& circle) {
  const float outer = circle.outer_radius, inner = circle.inner_radius;
  const bool with_rim = outer <= small_radius || (inner <= small_radius && outer - inner > 1);
  return {target, circle.centre, inner, with_rim};
}

void fill(const ScanTarget& target, const Disc disc) {
  SpanBatch::Room room;
  SpanBatch batch(target, room);
  for (int row = disc.first_row; row < disc.end_row; ++row) {
    const Span span = disc.span(row);
    PushSpan(batch, target.clip, span.x0, span.x1, row);
  }
}

}  // namespace

Circle SetUpCircle(const Affine& user_transform, int sub_scanlines, bool snap_to_pixel,
                   PointD centre, float radius, float width) {
  const float outer = width * 0.5f + radius;
  if (!snap_to_pixel) {
    return {DeviceTransform(user_transform, sub_scanlines)(centre), outer, radius - width * 0.5f};
  }

  // Without anti-aliasing the diameter becomes odd and the width whole; with it, the diameter
  // becomes whole and the width a multiple of a half.
  const PointD pixel = user_transform(centre);
  const bool smooth = sub_scanlines > 1;
  const float snapped_outer =
      to_single(smooth ? toward_zero(2 * outer + 0.5f) * 0.5 : toward_zero(outer) + 0.5);
  const float snapped_width =
      smooth ? toward_zero(2 * width + 0.5) * 0.5 : toward_zero(width + 0.5);
  return {{pixel_centre(pixel.x), sub_scanlines * pixel_centre(pixel.y)},
          snapped_outer,
          snapped_outer - snapped_width};
}

void FillDisc(const ScanTarget& target, const Circle& circle) {
  fill(target, outer_disc(target, circle));
}

void FillInside(const ScanTarget& target, const Circle& circle) {
  if (circle.inner_radius > 0) fill(target, inner_disc(target, circle));
}

void FillRing(const ScanTarget& target, const Circle& circle) {
  if (!(circle.inner_radius > 0)) return FillDisc(target, circle);

  const Disc outer = outer_disc(target, circle), inner = inner_disc(target, circle);
  SpanBatch::Room room;
  SpanBatch batch(target, room);
  for (int row = outer.first_row; row < outer.end_row; ++row) {
    Span span = outer.span(row);
    const Span hole = row >= inner.first_row && row < inner.end_row ? inner.span(row) : Span{};
    if (hole.x0 < hole.x1) {
      PushSpan(batch, target.clip, span.x0, hole.x0, row);
      span.x0 = hole.x1;
    }
    PushSpan(batch, target.clip, span.x0, span.x1, row);
  }
}
