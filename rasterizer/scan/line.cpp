// Lines are worked out in pixels, not in sample rows, so that they are equally wide all round.
#include "rasterizer/scan/line.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "platform/lanes.h"
#include "platform/rounding.h"
#include "rasterizer/scan/batch.h"
#include "rasterizer/scan/convex.h"
#include "rasterizer/scan/edge.h"

namespace {

enum Beyond { beyond_left = 1, beyond_right = 2, beyond_top = 4, beyond_bottom = 8 };

int sides_beyond(PointD p, const RectD& box) {
  return (p.x < box.x0) * beyond_left | (p.x > box.x1) * beyond_right |
         (p.y < box.y0) * beyond_top | (p.y > box.y1) * beyond_bottom;
}

// The line through two points, wherever they have been moved to.
struct NearLine {
  const PointD &p, &q;

  double x_at(double y) const { return p.x + (y - p.y) * (q.x - p.x) / (q.y - p.y); }
  double y_at(double x) const { return p.y + (x - p.x) * (q.y - p.y) / (q.x - p.x); }
};

// Moves the ends along the line into the box, which includes all its sides. False if they miss it.
template <class Line>
bool ClipLineSegment(PointD& p, PointD& q, const RectD& box, const Line& line) {
  // Two moves for each end are enough, but at a corner rounding may send one to and fro for ever.
  for (int moves = 0; moves < 8; ++moves) {
    const int p_beyond = sides_beyond(p, box), q_beyond = sides_beyond(q, box);
    if (p_beyond & q_beyond) return false;
    const int beyond = p_beyond ? p_beyond : q_beyond;
    if (!beyond) return true;
    PointD& end = p_beyond ? p : q;
    if (beyond & (beyond_left | beyond_right)) {
      const double x = beyond & beyond_left ? box.x0 : box.x1;
      end = {x, line.y_at(x)};
    } else {
      const double y = beyond & beyond_top ? box.y0 : box.y1;
      end = {line.x_at(y), y};
    }
  }
  return false;
}

// The largest double below a positive number.
double just_below(int value) {
  const double exact = value;
  const uint64_t pattern = load<uint64_t>(&exact) - 1;
  return load<double>(&pattern);
}

// Whether the pixel that holds an end is drawn: if its centre lies beside the segment, or beyond a
// capped end and close to it. `outwards` leads half a pixel on from the end.
bool draws_end_pixel(PointD end, T_Vector2D<float> outwards, bool cap) {
  const PointD to_centre = PointD{int(end.x) + 0.5, int(end.y) + 0.5} - end;
  const auto [x, y] = to_centre;
  const float reach = std::max(std::abs(outwards.x), std::abs(outwards.y));
  if (x * outwards.x + y * outwards.y > 0) return cap && reach * reach >= x * x + y * y;
  return std::abs(y * outwards.x - x * outwards.y) <= reach;
}

// Calls plot(x, y) once for each column of a segment that is no higher than wide. No coordinate is
// negative.
template <class Plot>
void walk_columns(PointD p, PointD q, bool draw_start, bool draw_end, Plot plot) {
  const PointI first{int(p.x), int(p.y)}, last{int(q.x), int(q.y)};
  if (first.x == last.x) {
    if (draw_start && draw_end) plot(first.x, first.y);
    return;
  }
  const PointD delta = q - p;
  const int step_x = std::signbit(delta.x) ? -1 : 1, step_y = std::signbit(delta.y) ? -1 : 1;
  const Fixed dy = ToFixed(delta.y / delta.x * step_x);
  const double to_centre = float(int64_t(dy)) * step_x * (first.x + 0.5 - p.x);
  Fixed y = FloorToInt64(to_centre + 0.5) + int64_t(p.y * 0x1p32);

  // At the centre of an end's column the line may be in the next row, which then gets the pixel.
  const bool starts_in_next_row = WholePart(y) == first.y + step_y;
  const int row = starts_in_next_row ? WholePart(y) : first.y;
  if (starts_in_next_row || draw_start) plot(first.x, row);

  // Once in its last row it stays there, whatever rounding says.
  const bool level = row == last.y;
  for (int x = first.x + step_x; x != last.x; x += step_x) {
    plot(x, level ? row : WholePart(y += dy));
  }

  const bool ends_in_row_before = WholePart(y + dy) == last.y - step_y;
  if (ends_in_row_before || draw_end) plot(last.x, ends_in_row_before ? last.y - step_y : last.y);
}

// The pixels of thin segments. At a joint both segments may turn down the pixel that holds it; it
// is drawn all the same where the line would break without it.
class Trail {
 public:
  explicit Trail(RecordSink& sink) : batch_(sink) {}

  void plot(PixelPoint pixel) {
    lead_to(pixel);
    if (!first_) first_ = pixel;
    batch_.Push(last_ = pixel);
  }

  void pass_joint(PointD joint, const RectI& clip) {
    if (!(joint.x >= clip.x0 && joint.x < clip.x1 && joint.y >= clip.y0 && joint.y < clip.y1))
      return joint_.reset();
    const PixelPoint pixel{int(joint.x), int(joint.y)};
    lead_to(pixel);
    if (first_) joint_ = pixel;
  }

  void close() {
    if (first_) lead_to(*first_);
  }

 private:
  void lead_to(PixelPoint next) {
    if (!joint_) return;
    if (std::abs(next.x - last_.x) > 1 || std::abs(next.y - last_.y) > 1)
      batch_.Push(last_ = *joint_);
    joint_.reset();
  }

  PointBatch batch_;
  std::optional<PixelPoint> first_, joint_;
  PixelPoint last_{};
};

void StepLine(Trail& trail, const RectI clip, PointD p, PointD q, bool cap_start, bool cap_end) {
  const RectD box{double(clip.x0), double(clip.y0), just_below(clip.x1), just_below(clip.y1)};
  if (!ClipLineSegment(p, q, box, NearLine{p, q}) || p == q) return;

  const PointD delta = q - p;
  const float to_half = to_single(0.5 / std::sqrt(delta.x * delta.x + delta.y * delta.y));
  const T_Vector2D<float> ahead{to_single(to_half * delta.x), to_single(to_half * delta.y)};
  const bool draw_start = draws_end_pixel(p, ahead * -1, cap_start);
  const bool draw_end = draws_end_pixel(q, ahead, cap_end);

  // Rounding can take the walk a hair beyond an end's row, and so out of the clip rectangle.
  if (std::abs(delta.x) > std::abs(delta.y)) {
    walk_columns(p, q, draw_start, draw_end, [&](int x, int y) {
      trail.plot({x, std::clamp(y, clip.y0, clip.y1 - 1)});
    });
  } else {
    walk_columns({p.y, p.x}, {q.y, q.x}, draw_start, draw_end, [&](int y, int x) {
      trail.plot({std::clamp(x, clip.x0, clip.x1 - 1), y});
    });
  }
}

// Draws the segments of one call.
class Pen {
 public:
  Pen(const ScanTarget& target, const Affine& user_transform, const LineStyle& style)
      : target_(target), transform_(user_transform), style_(style), trail_(target.sink) {}

  // An end is joined if another segment goes on from it.
  void draw(PointD from, bool start_joined, PointD to, bool end_joined) {
    PointD ends[] = {transform_(from), transform_(to)};
    if (target_.clip.empty() || !IsNumber(ends[0]) || !IsNumber(ends[1])) return;
    if (IsFar(ends[0], ends[1]) && !bring_near(ends[0], ends[1])) return;

    const bool cap_start = start_joined || style_.cap_ends, cap_end = end_joined || style_.cap_ends;
    if (style_.wide || target_.sub_scanlines > 1) {
      PointD corners[4];
      if (!style_.processor.MakeRect(corners, ends[0], cap_start, ends[1], cap_end)) return;
      for (PointD& corner : corners) corner.y *= target_.sub_scanlines;
      ScanConvexPolygon(target_, corners, 4);
    } else if (style_.processor.AdjustCaps(ends, cap_start, cap_end)) {
      StepLine(trail_, target_.clip, ends[0], ends[1], start_joined, end_joined);
      if (end_joined) trail_.pass_joint(ends[1], target_.clip);
    }
  }

  void close(PointD last, PointD first) {
    draw(last, true, first, true);
    trail_.close();
  }

 private:
  // Far away a pixel's width is lost in rounding. The margin keeps the new ends out of sight.
  bool bring_near(PointD& p, PointD& q) const {
    constexpr double margin = 2;
    const RectD box{-margin, -margin, target_.clip.x1 + margin, target_.clip.y1 + margin};
    return ClipLineSegment(p, q, box, FarLine(p, q));
  }

  const ScanTarget& target_;
  const Affine& transform_;
  const LineStyle& style_;
  Trail trail_;
};

}  // namespace

void DrawLines(const ScanTarget& target, const Affine& user_transform, const LineStyle& style,
               const PointD* points, uint32_t count) {
  Pen pen(target, user_transform, style);
  for (uint32_t i = 1; i < count; i += 2) pen.draw(points[i - 1], false, points[i], false);
}

void DrawPolyline(const ScanTarget& target, const Affine& user_transform, const LineStyle& style,
                  const PointD* points, uint32_t count, bool closed) {
  const bool loop = closed && count > 2;
  Pen pen(target, user_transform, style);
  for (uint32_t i = 1; i < count; ++i) {
    pen.draw(points[i - 1], loop || i > 1, points[i], loop || i < count - 1);
  }
  if (loop) pen.close(points[count - 1], points[0]);
}
