// An image to draw on, and rates as shares of a plain loop's. Machines are noisy and differ, so
// every figure is the best of several short runs and stands beside the loop's from the same moment.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include <rasterizer.h>

constexpr struct Format {
  const char* name;
  FrameBufferFormat pixels;
  PixelFormat texels;

  int pixel_size() const { return GetSizeOfPixelInBytes(texels.type); }
} formats[] = {
    {"RGB8", {}, {enumPixelFormat::ARGB8}},
    {"RGB8g", {ColorModel::RGB, DepthKind::Gamma8}, {enumPixelFormat::sRGBA8}},
    {"RGB16", {ColorModel::RGB, DepthKind::Bits16}, {enumPixelFormat::ARGB16}},
    {"CMYK8", {ColorModel::DeviceNProcess, DepthKind::Bits8, 0, 4}, {enumPixelFormat::ACMYK8}},
    {"CMYK16", {ColorModel::DeviceNProcess, DepthKind::Bits16, 0, 4}, {enumPixelFormat::ACMYK16}},
};

// Runs of `work` in a second.
template <class Work>
double rate_of(Work work) {
  using Clock = std::chrono::steady_clock;
  double best = 0;
  for (int trial = 0; trial < 7; ++trial) {
    const Clock::time_point start = Clock::now();
    int runs = 0;
    std::chrono::duration<double> passed;
    do {
      work();
      ++runs;
    } while ((passed = Clock::now() - start) < std::chrono::milliseconds(1));
    best = std::max(best, runs / passed.count());
  }
  return best;
}

// Bytes in a second, of a plain SSE2 loop over `size` bytes of 8-bit RGB.
double plain_store_rate(size_t size);
double plain_copy_rate(size_t size);
double plain_source_over_rate(size_t size);

inline std::string share(double rate, double reference) {
  char text[16];
  if (rate * 3 > reference) {
    std::snprintf(text, sizeof text, "%.2f", rate / reference);
  } else {
    std::snprintf(text, sizeof text, "1/%.0f", reference / rate);
  }
  return text;
}

// Pixels of random colours, premultiplied. Without `alphas` all are translucent.
inline std::vector<uint8_t> noise(size_t count, const FrameBufferFormat& format,
                                  const uint8_t* alphas = nullptr) {
  const bool inks = format.color_model != ColorModel::RGB;
  const int colorants = inks ? format.channel_count : 3,
            channel_size = format.depth_kind == DepthKind::Bits16 ? 2 : 1;
  std::minstd_rand random;
  std::vector<uint8_t> bytes;
  for (size_t pixel = 0; pixel < count; ++pixel) {
    const int alpha = alphas ? alphas[pixel] : 128 + random() % 127;
    for (int i = 0; i < colorants; ++i) {
      const int value = alpha ? random() % alpha : 0;
      bytes.insert(bytes.end(), channel_size, uint8_t(inks ? 255 - value : value));
    }
    bytes.insert(bytes.end(), channel_size, uint8_t(alpha));
  }
  return bytes;
}

// The bytes of a colour's record in that format.
inline std::vector<uint8_t> color(const FrameBufferFormat& format, uint8_t alpha) {
  const std::vector<uint8_t> rgb{40, 120, 220, alpha}, inks{40, 120, 220, 0, alpha, 255};
  std::vector<uint8_t> bytes;
  for (uint8_t value : format.color_model == ColorModel::RGB ? rgb : inks)
    bytes.insert(bytes.end(), format.depth_kind == DepthKind::Bits16 ? 2 : 1, value);
  return bytes;
}

// Unclipped, with a translucent foreground colour.
struct Target {
  Target(PointI size, const FrameBufferFormat& format) : pixels(noise(size.x * size.y, format)) {
    attach(size, format);
    rasterizer->SetForegroundColor(color(format, 160).data());
  }

  void attach(PointI size, const FrameBufferFormat& format) {
    if (!rasterizer || !rasterizer->Attach(pixels.data(), size, format)) std::abort();
    rasterizer->SetDrawingMode(DrawingMode::ClipMaskMode);
    rasterizer->ResetClipMask(ClipReset::Everything);
    rasterizer->SetDrawingMode(DrawingMode::PaintMode);
  }

  Rasterizer* operator->() const { return rasterizer.get(); }

  std::vector<uint8_t> pixels;
  std::unique_ptr<Rasterizer> rasterizer{CreateRasterizer()};
};

// The tables.
void measure_operations(int span_width);
void measure_shapes();
void measure_pictures();
