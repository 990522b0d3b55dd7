// Records on their way to the sink, which is called once for many of them. A batch hands its
// records over when it is full and when it ends.
#pragma once

#include <algorithm>
#include <iterator>

#include "rasterizer/scan/target.h"

constexpr int batch_capacity = 256;

// Never parts the spans of one pixel row: they share their paint, and what they all cover is
// blended once.
class SpanBatch {
 public:
  // Enough for shapes with a few spans in each sample row.
  using Room = Span[batch_capacity];

  // There must be room for more than the spans of any pixel row. It is kept outside, so that the
  // batch itself can live in registers.
  SpanBatch(const ScanTarget& target, Span* room, size_t capacity = batch_capacity)
      : target_(target), first_(room), next_(room), end_(room + capacity) {}
  SpanBatch(const SpanBatch&) = delete;
  SpanBatch& operator=(const SpanBatch&) = delete;
  ~SpanBatch() {
    if (next_ != first_) target_.sink.DrawSpans(first_, int(next_ - first_));
  }

  // Without a branch on `wanted`, which along a thin shape can't be predicted.
  void Push(Span span, bool wanted) {
    *next_ = span;
    next_ += wanted;
    if (next_ == end_) next_ = hand_over_whole_rows(target_, first_, end_);
  }

 private:
  // Draws all but the last pixel row, which may not be complete. Moves that to the front, and
  // returns its new end.
  static Span* hand_over_whole_rows(const ScanTarget& target, Span* first, Span* end) {
    const int top = end[-1].y - end[-1].y % target.sub_scanlines;
    Span* kept = end;
    while (kept[-1].y >= top) --kept;
    target.sink.DrawSpans(first, int(kept - first));
    return std::copy(kept, end, first);
  }

  const ScanTarget& target_;
  Span *first_, *next_, *end_;
};

class PointBatch {
 public:
  explicit PointBatch(RecordSink& sink) : sink_(sink) {}
  PointBatch(const PointBatch&) = delete;
  PointBatch& operator=(const PointBatch&) = delete;
  ~PointBatch() { flush(); }

  void Push(PixelPoint point) {
    *next_++ = point;
    if (next_ == std::end(points_)) flush();
  }

 private:
  void flush() {
    if (next_ != points_) sink_.DrawPoints(points_, int(next_ - points_));
    next_ = points_;
  }

  RecordSink& sink_;
  PixelPoint points_[batch_capacity];
  PixelPoint* next_ = points_;
};

// Columns [x0, x1) of a row, as far as they lie between the clip rectangle's sides.
inline void PushSpan(SpanBatch& batch, const RectI& clip, int x0, int x1, int row) {
  const Span span{std::max(x0, clip.x0), std::min(x1, clip.x1), row};
  batch.Push(span, span.x0 < span.x1);
}
