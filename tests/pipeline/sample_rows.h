// Between plain rows, which hold every sample, and Samples.
#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "pipeline/samples.h"

// Only the pixels whose samples differ come out spread. row_at(y) gives sample row y.
template <class RowAt>
Samples samples_from(PixelLayout layout, PointI size, int n, RowAt row_at) {
  // The rows for y and for the first sample row of its pixel are used together, so row_at must not
  // reuse one buffer for both.
  const int pixel_size = layout.pixel_size();
  Samples samples;
  EXPECT_TRUE(samples.attach(size, pixel_size, n));
  BlendContext context;
  context.colorants = layout.colorants;
  const BlendForm copy = blend_for(layout, BlendOp::copy).stored;
  for (int y = 0; y < size.y * n; ++y) {
    const uint8_t *row = row_at(y), *first = row_at(y - y % n);
    const Stroke stroke{copy, &context, {row, pixel_size}};
    // The whole pixel row is filled from its first sample row before single samples are drawn,
    // since this fill would cover them. With n = 4, row 6 is compared with row 4.
    if (y % n == 0) samples.blend(RectI{0, y / n, size.x, y / n + 1}, stroke);
    for (int x = 0; x < size.x; ++x) {
      const Span sample{x, x + 1, y};
      if (std::memcmp(row + x * pixel_size, first + x * pixel_size, pixel_size) != 0)
        samples.blend(SpanRange{&sample, &sample + 1}, stroke);
    }
  }
  return samples;
}

inline void read_sample_row(uint8_t* row, const Samples& samples, int pixel_size, int width, int n,
                            int y) {
  // The plain pixels go in first, and the spread ones then replace theirs. A cell holds its n
  // samples one after another, so with n = 4, row 6 takes sample 2 of pixel row 1.
  std::memmove(row, samples.pixel(0, y / n), width * pixel_size);
  samples.for_each_spread({0, width, y / n}, [&](int x, const uint8_t* cell) {
    std::memcpy(row + x * pixel_size, cell + y % n * pixel_size, pixel_size);
  });
}
