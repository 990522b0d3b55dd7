// What a pipeline draws into: colours, and for each sample a depth and a byte of clip bits.
#pragma once

#include <algorithm>
#include <cstdint>

#include "pipeline/pixel_layout.h"
#include "pipeline/samples.h"

// So many values beyond a depth or clip row can be read and written back.
constexpr int plane_row_padding = 64;

// A row of the depth or the clip plane. Until it is first written it shows a blank row that all
// share, and its own memory stays untouched.
template <class Value>
class LazyRow {
 public:
  LazyRow(const Value* blank, Value* own) : values_(blank), own_(own) {}

  bool blank() const { return values_ != own_; }
  const Value* read() const { return values_; }
  Value* write(int width) {
    if (blank()) std::copy_n(values_, width + plane_row_padding, own_);
    values_ = own_;
    return own_;
  }

 private:
  const Value* values_;
  Value* own_;
};

// One row of samples. A pixel row has one of these, or with anti-aliasing up to ten.
struct SubScanlineRow {
  LazyRow<uint16_t> depth;
  LazyRow<uint8_t> clip;  // One bit for each clip level.
  float sample_position;  // The pixel's centre less where this row samples it.
  int pixel_row;
};

// It only points: the framebuffer owns all this.
struct Surface {
  PixelLayout layout;
  Samples* samples = nullptr;
  SubScanlineRow* rows = nullptr;
  int width = 0;
  int sub_scanline_count = 1;
};
