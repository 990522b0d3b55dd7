// Records on their way to the sink, which is called once for many of them.
#pragma once

#include <iterator>

#include "rasterizer/scan/target.h"

// Hands its records over when it is full and when it ends.
template <class Record, void (RecordSink::*draw)(const Record*, int)>
class Batch {
 public:
  explicit Batch(RecordSink& sink) : sink_(sink) {}
  Batch(const Batch&) = delete;
  Batch& operator=(const Batch&) = delete;
  ~Batch() { flush(); }

  // Without a branch on `wanted`, which along a thin shape can't be predicted.
  void push(Record record, bool wanted = true) {
    *next_ = record;
    next_ += wanted;
    if (next_ == std::end(records_)) flush();
  }

 private:
  void flush() {
    if (next_ != records_) (sink_.*draw)(records_, int(next_ - records_));
    next_ = records_;
  }

  RecordSink& sink_;
  Record records_[256];
  Record* next_ = records_;
};

using SpanBatch = Batch<Span, &RecordSink::draw_spans>;
using PointBatch = Batch<PixelPoint, &RecordSink::draw_points>;

// Columns [x0, x1) of a row, as far as they lie between the clip rectangle's sides.
inline void PushSpan(SpanBatch& batch, const RectI& clip, int x0, int x1, int row) {
  const Span span{std::max(x0, clip.x0), std::min(x1, clip.x1), row};
  batch.push(span, span.x0 < span.x1);
}
