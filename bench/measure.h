// An image to draw on, and rates as shares of memcpy. Machines are noisy and differ, so every
// figure is the best of several short runs and stands beside memcpy's from the same minute.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include <rasterizer.h>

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

// Bytes in a second.
inline double memcpy_rate(size_t size) {
  std::vector<uint8_t> from(size, 1), to(size);
  void* (*volatile copy)(void*, const void*, size_t) = std::memcpy;
  return size * rate_of([&] { copy(to.data(), from.data(), size); });
}

inline std::string share(double rate, double reference) {
  char text[16];
  if (rate * 3 > reference) {
    std::snprintf(text, sizeof text, "%.2f", rate / reference);
  } else {
    std::snprintf(text, sizeof text, "1/%.0f", reference / rate);
  }
  return text;
}

// Translucent pixels of random colours, premultiplied.
inline std::vector<uint8_t> noise(size_t count, int colorants, int channel_size, bool inks) {
  std::minstd_rand random;
  std::vector<uint8_t> bytes;
  for (size_t pixel = 0; pixel < count; ++pixel) {
    const int alpha = 128 + random() % 127;
    for (int i = 0; i < colorants; ++i)
      bytes.insert(bytes.end(), channel_size, uint8_t(random() % alpha ^ (inks ? 255 : 0)));
    bytes.insert(bytes.end(), channel_size, uint8_t(alpha));
  }
  return bytes;
}

// Unclipped, with a translucent foreground colour.
struct Target {
  Target(PointI size, const FrameBufferFormat& format) {
    const bool inks = format.color_model != ColorModel::RGB,
               wide = format.depth_kind == DepthKind::Bits16;
    pixels = noise(size.x * size.y, inks ? format.channel_count : 3, wide ? 2 : 1, inks);
    if (!rasterizer || !rasterizer->Attach(pixels.data(), size, format)) std::abort();
    rasterizer->SetDrawingMode(DrawingMode::ClipMaskMode);
    rasterizer->ResetClipMask(ClipReset::Everything);
    rasterizer->SetDrawingMode(DrawingMode::PaintMode);

    const Pixel_ARGB8 rgb8{40, 120, 220, 160};
    const Pixel_ARGB16 rgb16{10000, 30000, 56000, 41000};
    const DeviceNColor8 cmyk8{{40, 120, 220, 0}, 160, 255};
    const DeviceNColor16 cmyk16{{10000, 30000, 56000, 0}, 41000, 255};
    const void* const colors[2][2] = {{&rgb8, &rgb16}, {&cmyk8, &cmyk16}};
    rasterizer->SetForegroundColor(colors[inks][wide]);
  }

  Rasterizer* operator->() const { return rasterizer.get(); }

  std::vector<uint8_t> pixels;
  std::unique_ptr<Rasterizer> rasterizer{CreateRasterizer()};
};

// The tables.
void measure_operations(int span_width);
void measure_shapes();
