// Convex shapes are filled between two chains of sides, which lead from the top to the bottom.
#include "rasterizer/scan/convex.h"

#include <algorithm>

#include "rasterizer/scan/batch.h"
#include "rasterizer/scan/edge.h"

namespace {

// Either edge may be the left one.
inline void fill_between(const ScanTarget& target, SpanBatch& batch, Edge& one, Edge& other,
                         int row, int end_row) {
  const RectI clip = target.clip;
  for (; row < end_row; ++row) {
    // Both edges step in every row, even if no span comes of it, since an edge holds x for its
    // current row only.
    const int a = one.Step(target.sample_offsets[row]);
    const int b = other.Step(target.sample_offsets[row]);
    PushSpan(batch, clip, std::min(a, b), std::max(a, b), row);
  }
}

// One way round a polygon, from its top vertex.
class Chain {
 public:
  // Backwards is a stride of count - 1 round the ring: with 4 points, 1 + 3 = 4 wraps to 0. The
  // sum stays below twice the count, so one subtraction is enough.
  Chain(const PointD* points, size_t count, size_t top, bool forwards)
      : points_(points), count_(count), stride_(forwards ? 1 : count - 1), upper_(top) {}

  // Some vertex must lie below the row.
  Edge edge_from(int row, const RectI& clip) {
    // Passes over sides that end at or above the row, level ones among them. The upper vertex
    // stays put when an edge is returned, so a far side whose edge stops early is taken up again
    // at the next call.
    for (;;) {
      const size_t next = upper_ + stride_;
      const size_t lower = next < count_ ? next : next - count_;
      const int end_row = RowAt(points_[lower].y, clip);
      if (end_row > row) return SetupEdge(points_[upper_], points_[lower], row, end_row, clip);
      upper_ = lower;
    }
  }

 private:
  const PointD* points_;
  size_t count_, stride_, upper_;
};

}  // namespace

void FillTriangle(const ScanTarget& target, const PointD device[3]) {
  ScanConvexPolygon(target, device, 3);
}

void ScanConvexPolygon(const ScanTarget& target, const PointD* device, size_t count) {
  if (count < 3) return;
  RectD box{device->x, device->y, device->x, device->y};
  size_t top = 0;
  for (size_t i = 0; i < count; ++i) {
    const PointD p = device[i];
    if (!IsNumber(p)) return;
    top = p.y <= box.y0 ? i : top;
    box = {std::min(box.x0, p.x), std::min(box.y0, p.y), std::max(box.x1, p.x),
           std::max(box.y1, p.y)};
  }
  const RectI& clip = target.clip;
  // Above or below the clip rectangle no test is needed: RowAt clamps both ends to the same row,
  // and the loop doesn't run.
  if (box.x1 <= clip.x0 || box.x0 >= clip.x1) return;

  int row = RowAt(box.y0, clip);
  const int end_row = RowAt(box.y1, clip);
  Chain forwards(device, count, top, true), backwards(device, count, top, false);
  // Both edges start out as ended, so the first round fetches a real one from each chain.
  Edge one{0, 0, row}, other = one;
  SpanBatch::Room room;
  SpanBatch batch(target, room);
  while (row < end_row) {
    if (one.end_row == row) one = forwards.edge_from(row, clip);
    if (other.end_row == row) other = backwards.edge_from(row, clip);
    // With corners at y = 0, 4 and 10, all within the clip rectangle, rows 0 to 3 are filled
    // first. Then only the edge that ended at 4 is replaced; the other goes on from where its
    // steps have brought it.
    const int next_corner = std::min(one.end_row, other.end_row);
    fill_between(target, batch, one, other, row, next_corner);
    row = next_corner;
  }
}

void FillRectangle(const ScanTarget& target, const Affine& to_device, const RectD& user_rect) {
  const auto [x0, y0, x1, y1] = user_rect;
  if (!to_device.axis_aligned()) {
    const PointD corners[] = {to_device({x0, y0}), to_device({x1, y0}), to_device({x1, y1}),
                              to_device({x0, y1})};
    return ScanConvexPolygon(target, corners, 4);
  }
  // Each axis by itself: zero times an infinite side would not be a number.
  const Affine& m = to_device;
  const PointD p{m.a * x0 + m.c, m.e * y0 + m.f}, q{m.a * x1 + m.c, m.e * y1 + m.f};
  if (!IsNumber(p) || !IsNumber(q)) return;

  const RectI& clip = target.clip;
  // Clamping first makes even an infinite side fit fixed point.
  const auto visible = [&](double x) {
    return ToFixed(std::min<double>(std::max<double>(x, clip.x0), clip.x1));
  };
  const Fixed left = visible(std::min(p.x, q.x)), right = visible(std::max(p.x, q.x));
  const int first_row = RowAt(std::min(p.y, q.y), clip), end_row = RowAt(std::max(p.y, q.y), clip);
  // Must come before the offsets are read: below the clip rectangle first_row is clip.y1, which is
  // no row of it.
  if (first_row >= end_row) return;

  const uint32_t* const offsets = target.sample_offsets;
  const int n = target.sub_scanlines;
  RectI box{ColumnAt(left, offsets[first_row]), first_row, ColumnAt(right, offsets[first_row]),
            end_row};
  // Whole pixels need no spans.
  if (n == 1 || (uint32_t(left | right) == 0 && first_row % n == 0 && end_row % n == 0)) {
    // Sides without a fraction give the same column whatever the offset, as adding 32 bits can't
    // carry. With n = 4, sample rows 8 to 20 become pixel rows 2 to 5.
    if (n > 1) box.y0 /= n, box.y1 /= n;
    if (!box.empty()) target.sink.DrawRect(box);
    return;
  }

  SpanBatch::Room room;
  SpanBatch batch(target, room);
  for (int row = first_row; row < end_row; ++row) {
    // The sides are already clamped, so this can go round PushSpan.
    const Span span{ColumnAt(left, offsets[row]), ColumnAt(right, offsets[row]), row};
    batch.Push(span, span.x0 < span.x1);
  }
}
