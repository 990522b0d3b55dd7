// The first stage: a span is held against the clip and depth planes, which it may also change.
#pragma once

#include <cstdint>

#include "pipeline/records.h"
#include "pipeline/setup.h"
#include "pipeline/surface.h"

class TestStage {
 public:
  // Lets everything pass.
  TestStage() = default;
  TestStage(const PipelineSetup& setup, PipelineOutput output);

  bool writes() const { return writes_depth(mode_) || writes_clip(); }
  bool passes_all() const { return mode_ == DepthMode::depth_off && !reads_clip(); }

  // Appends the runs that pass, at most max_runs of the span's width, and returns their end.
  // Without a slope the span has the setup's depth.
  Span* run(const Surface& surface, const Span& span, const DepthSlope* slope, Span* runs) const {
    return (slope ? sloping_ : level_)(*this, surface, span, slope, runs);
  }

 private:
  using TestFn = Span*(const TestStage& test, const Surface& surface, const Span& span,
                       const DepthSlope* slope, Span* runs);

  template <DepthMode mode, class Depths>
  static TestFn test_span;
  static TestFn test_clip_alone;
  static TestFn pass_span;

  bool writes_clip() const { return cleared_bits_ | flipped_bits_; }
  bool reads_clip() const { return active_levels_ || writes_clip(); }

  TestFn *level_ = pass_span, *sloping_ = pass_span;
  DepthMode mode_ = DepthMode::depth_off;  // Never a toggling one: that is in flipped_bits_.
  uint16_t depth_ = 0;
  uint8_t active_levels_ = 0, expected_bits_ = 0;
  uint8_t cleared_bits_ = 0, flipped_bits_ = 0;  // In this order, where a sample passes.
};
