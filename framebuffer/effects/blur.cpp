// A small sigma gets its exact kernel, a larger one three box blurs, whose cost doesn't depend on
// it. Both go down the columns first and then along the rows, sixteen channels at a time.
#include "framebuffer/effects/blur.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "framebuffer/effects/channel_floats.h"
#include "framebuffer/effects/size_checks.h"
#include "platform/byte_blocks.h"

namespace {

constexpr float max_exact_sigma = 2.125f;
constexpr int max_radius = 5;  // That of max_exact_sigma.

// Keeps a window's sum within 31 bits. So wide a window holds little but the repeated edges anyway.
constexpr float max_box_sigma = 4e6f;

struct GaussianKernel {
  int radius = 0;
  float weights[max_radius + 1] = {};  // By distance from the centre.
};

// It ends where a weight falls below 1/256.
GaussianKernel gaussian_kernel(float sigma) {
  const double variance = sigma * sigma, peak = 1 / std::sqrt(variance * 6.283185307179586);
  GaussianKernel kernel;
  double weights[max_radius + 1] = {peak}, side = 0;
  for (int i = 1; i <= max_radius; ++i) {
    weights[i] = std::exp(-(i * i) / (variance + variance)) * peak;
    if (weights[i] < 1.0 / 256) break;
    side += weights[i];
    kernel.radius = i;
  }
  const double scale = 1 / (peak + 2 * side);
  for (int i = 0; i <= kernel.radius; ++i) kernel.weights[i] = float(weights[i] * scale);
  return kernel;
}

// The weighted sum of the rows tap(-radius) to tap(radius). The centre's place in the sum decides
// the last bit.
template <bool centre_first, class Tap>
void convolve(uint8_t* dst, size_t size, const GaussianKernel& kernel, Tap tap) {
  const int radius = kernel.radius;
  const uint8_t *before[max_radius + 1], *after[max_radius + 1];
  F32x4 weights[max_radius + 1];
  for (int i = 0; i <= max_radius; ++i) {
    before[i] = tap(-std::min(i, radius));
    after[i] = tap(std::min(i, radius));
    weights[i] = splat(kernel.weights[i]);
  }
  for_each_byte_block(size, [&](ByteBlock block) {
    const auto centre = [&] { return to_channel_floats(block.read(after[0])) * weights[0]; };
    const auto pair = [&](int i) {
      const U8x16 x = block.read(before[i]), y = block.read(after[i]);
      return to_channel_floats(widen_low(x) + widen_low(y), widen_high(x) + widen_high(y)) *
             weights[i];
    };
    ChannelFloats sum = centre_first ? centre() + pair(1) : pair(1);
    for (int i = 2; i <= radius; ++i) sum = sum + pair(i);
    block.write(dst, round_to_bytes(centre_first ? sum : sum + centre()));
  });
}

// For a pixel whose kernel reaches beyond the row.
void convolve_edge_pixel(uint8_t* dst, const uint8_t* src, int x, int width, size_t pixel_size,
                         const GaussianKernel& kernel) {
  for (size_t channel = 0; channel < pixel_size; ++channel) {
    float sum = 0;
    for (int i = -kernel.radius; i <= kernel.radius; ++i)
      sum +=
          src[std::clamp(x + i, 0, width - 1) * pixel_size + channel] * kernel.weights[std::abs(i)];
    dst[x * pixel_size + channel] = uint8_t(round_to_int(splat(sum))[0]);
  }
}

void convolve_row(uint8_t* dst, const uint8_t* src, int width, size_t pixel_size,
                  const GaussianKernel& kernel) {
  const int r = kernel.radius;
  if (width > 2 * r)
    convolve<true>(dst + r * pixel_size, (width - 2 * r) * pixel_size, kernel,
                   [&](int i) { return src + (r + i) * pixel_size; });
  for (int x = 0; x < std::min(r, width); ++x) {
    convolve_edge_pixel(dst, src, x, width, pixel_size, kernel);
    convolve_edge_pixel(dst, src, width - 1 - x, width, pixel_size, kernel);
  }
}

void gaussian_blur_exact(const bitmap_image_array& dst, const bitmap_image_array& tmp,
                         size_t pixel_size, float sigma) {
  const GaussianKernel kernel = gaussian_kernel(sigma);
  const int height = dst.height();
  for (int y = 0; y < height; ++y)
    convolve<false>(tmp.row(y), dst.width() * pixel_size, kernel,
                    [&](int i) { return dst.row(std::clamp(y + i, 0, height - 1)); });
  for (int y = 0; y < height; ++y)
    convolve_row(dst.row(y), tmp.row(y), dst.width(), pixel_size, kernel);
}

// Position p becomes the average of p − before to p + after.
struct BoxWindow {
  int before, after;
};
using BoxWindows = std::array<BoxWindow, 3>;

// As SVG 1.1 has them for feGaussianBlur: 1.8799711 is 3·sqrt(2π) / 4.
BoxWindows box_windows(float sigma) {
  const int length = int(double(std::min(sigma, max_box_sigma) * 1.8799711f) + 0.5), h = length / 2;
  if (length % 2) return {{{h, h}, {h, h}, {h, h}}};
  return {{{h, h - 1}, {h - 1, h}, {h, h}}};
}

// Moves the window of a block's columns down a row, and gives their new sums.
ChannelFloats slide_window(int32_t* sums, U8x16 entering, U8x16 leaving) {
  const auto add = [sums](int at, U16x8 pairs) {
    const I16x8 signs = {1, -1, 1, -1, 1, -1, 1, -1};
    const I32x4 sum = load<I32x4>(sums + at) + multiply_add(I16x8(pairs), signs);
    store(sums + at, sum);
    return to_float(sum);
  };
  const U8x16 low = interleave_low(entering, leaving), high = interleave_high(entering, leaving);
  return {add(0, widen_low(low)), add(4, widen_high(low)), add(8, widen_low(high)),
          add(12, widen_high(high))};
}

// The sums of the window one row above the image. Repeated edge rows are counted, not walked.
void start_window(int32_t* sums, const bitmap_image_array& src, size_t size, BoxWindow window) {
  const int inside = std::min(window.after, src.height()), below = window.after - inside;
  const uint8_t *first = src.row(0), *last = src.row(src.height() - 1);
  for (size_t i = 0; i < size; ++i) sums[i] = first[i] * (window.before + 1) + last[i] * below;
  std::fill(sums + size, sums + round_up(size, ByteBlock::full_size), 0);
  for (int y = 0; y < inside; ++y)
    for_each_byte_block(size, [sums, row = src.row(y)](ByteBlock block) {
      slide_window(sums + block.offset, block.read(row), U8x16{});
    });
}

void box_blur_columns(const bitmap_image_array& dst, const bitmap_image_array& src,
                      size_t pixel_size, BoxWindow window, int32_t* sums) {
  const size_t size = src.width() * pixel_size;
  const F32x4 factor = splat(1 / float(window.before + 1 + window.after));
  start_window(sums, src, size, window);
  for (int y = 0; y < src.height(); ++y) {
    const uint8_t* entering = src.row(std::min(y + window.after, src.height() - 1));
    const uint8_t* leaving = src.row(std::max(y - window.before - 1, 0));
    for_each_byte_block(size, [=, out = dst.row(y)](ByteBlock block) {
      const ChannelFloats sum =
          slide_window(sums + block.offset, block.read(entering), block.read(leaving));
      block.write(out, round_to_bytes(sum * factor));
    });
  }
}

// The three passes, from `src` into `dst`; `src` is overwritten.
void box_blur_columns(const bitmap_image_array& dst, const bitmap_image_array& src,
                      size_t pixel_size, const BoxWindows& windows, int32_t* sums) {
  box_blur_columns(dst, src, pixel_size, windows[0], sums);
  box_blur_columns(src, dst, pixel_size, windows[1], sums);
  box_blur_columns(dst, src, pixel_size, windows[2], sums);
}

constexpr int strip_rows = ByteBlock::full_size;

// Hands the columns of a square of 16 × 16 bytes to `write`, as `read` gives its rows.
template <class Read, class Write>
void transpose(Read read, Write write) {
  U8x16 lines[strip_rows], mixed[strip_rows];
#pragma GCC unroll 16
  for (int i = 0; i < strip_rows; ++i) lines[i] = read(i);
#pragma GCC unroll 4
  for (int round = 0; round < 4; ++round) {
#pragma GCC unroll 8
    for (int i = 0; i < 8; ++i) {
      mixed[2 * i] = interleave_low(lines[i], lines[i + 8]);
      mixed[2 * i + 1] = interleave_high(lines[i], lines[i + 8]);
    }
#pragma GCC unroll 16
    for (int i = 0; i < strip_rows; ++i) lines[i] = mixed[i];
  }
#pragma GCC unroll 16
  for (int i = 0; i < strip_rows; ++i) write(i, lines[i]);
}

// A running sum can't be spread over lanes along a row. So sixteen rows at a time are turned into
// the columns of a strip, blurred as such, and turned back.
void box_blur_rows(const bitmap_image_array& dst, const bitmap_image_array& src, size_t pixel_size,
                   const BoxWindows& windows, const BlurBuffers& buffers) {
  bitmap_image_array strip, blurred;
  strip.assign(buffers.strips[0].data(), strip_rows, src.width(), strip_rows * pixel_size);
  blurred.assign(buffers.strips[1].data(), strip_rows, src.width(), strip_rows * pixel_size);
  const size_t size = src.width() * pixel_size;
  for (int top = 0; top < src.height(); top += strip_rows) {
    uint8_t *from[strip_rows], *to[strip_rows];
    for (int i = 0; i < strip_rows; ++i) {
      const int y = std::min(top + i, src.height() - 1);
      from[i] = src.row(y), to[i] = dst.row(y);
    }
    for_each_byte_block(size, [&from, lines = strip.data()](ByteBlock block) {
      transpose([&](int i) { return block.read(from[i]); },
                [&](int i, U8x16 line) { store(lines + (block.offset + i) * strip_rows, line); });
    });
    box_blur_columns(blurred, strip, pixel_size, windows, buffers.column_sums.data());
    for_each_byte_block(size, [&to, lines = blurred.data()](ByteBlock block) {
      transpose([&](int i) { return load<U8x16>(lines + (block.offset + i) * strip_rows); },
                [&](int i, U8x16 line) { block.write(to[i], line); });
    });
  }
}

}  // namespace

bool BlurBuffers::reserve(int width, int pixel_size) {
  const size_t row_size = round_up(width, strip_rows) * pixel_size;
  return column_sums.reserve(row_size) && strips[0].reserve(row_size * strip_rows) &&
         strips[1].reserve(row_size * strip_rows);
}

void gaussian_blur(const bitmap_image_array& dst, const bitmap_image_array& tmp, int pixel_size,
                   float sigma, const BlurBuffers& buffers) {
  // clang-format off
  if (!verify_tmp_size(dst, tmp) || !VERIFY(is_gaussian_blur_valid( sigma ), "")) return;
  // clang-format on
  if (sigma <= max_exact_sigma) return gaussian_blur_exact(dst, tmp, pixel_size, sigma);
  const BoxWindows windows = box_windows(sigma);
  box_blur_columns(tmp, dst, pixel_size, windows, buffers.column_sums.data());
  box_blur_rows(dst, tmp, pixel_size, windows, buffers);
}
