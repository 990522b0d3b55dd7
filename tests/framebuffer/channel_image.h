// An image whose channels a test reads and writes as plain numbers. Its rows are packed like the
// host's, so that the address sanitizer sees any step beyond them.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "include/rasterizer_types/image.h"
#include "pipeline/pixel_layout.h"

struct ChannelImage {
  PixelLayout layout;
  int width, height;
  std::vector<uint8_t> bytes;

  ChannelImage(PixelLayout pixels, int w, int h)
      : layout(pixels), width(w), height(h), bytes(size_t(w) * h * pixels.pixel_size()) {}

  int top() const { return layout.channel_size() == 1 ? 255 : 65535; }
  uint8_t* row(int y) { return &bytes[offset(0, y, 0)]; }

  // As stored. The edges repeat outwards.
  int at(int x, int y, int c) const {
    const uint8_t* p = &bytes[offset(std::clamp(x, 0, width - 1), std::clamp(y, 0, height - 1), c)];
    return top() == 255 ? p[0] : p[0] | p[1] << 8;
  }
  void put(int x, int y, int c, int value) {
    std::memcpy(&bytes[offset(x, y, c)], &value, layout.channel_size());
  }

  // From a stored value to a paper value, or back; RGB and alpha stay.
  int flip(int c, int value) const {
    return layout.device_n() && c < layout.colorants ? top() - value : value;
  }
  int paint(int x, int y, int c) const { return flip(c, at(x, y, c)); }
  int alpha(int x, int y) const { return at(x, y, layout.colorants); }

  template <class ValueAt>
  static ChannelImage of(PixelLayout pixels, int w, int h, ValueAt value_at) {
    ChannelImage image(pixels, w, h);
    for (int y = 0; y < h; ++y)
      for (int x = 0; x < w; ++x)
        for (int c = 0; c < pixels.channels(); ++c) image.put(x, y, c, value_at(x, y, c));
    return image;
  }
  template <class ValueAt>
  ChannelImage alike(ValueAt value_at) const {
    return of(layout, width, height, value_at);
  }

  // Half of the values are the extremes. Colours exceed alpha unless `premultiplied`.
  static ChannelImage noise(PixelLayout pixels, int w, int h, bool premultiplied = false) {
    std::mt19937 random(w * 1000 + h);
    const int top = ChannelImage(pixels, 0, 0).top();
    const ChannelImage raw = of(pixels, w, h, [&](int, int, int) {
      return random() % 2 ? random() % 2 * top : random() % (top + 1);
    });
    if (!premultiplied) return raw;
    return raw.alike([&](int x, int y, int c) {
      return raw.flip(c, std::min(raw.at(x, y, c), raw.alpha(x, y)));
    });
  }

  bitmap_image_array view() {
    bitmap_image_array image;
    image.assign(bytes.data(), width, height, width * layout.pixel_size());
    return image;
  }

 private:
  size_t offset(int x, int y, int c) const {
    return ((size_t(y) * width + x) * layout.channels() + c) * layout.channel_size();
  }
};

inline testing::AssertionResult same_channels(const ChannelImage& got, const ChannelImage& want) {
  for (int y = 0; y < want.height; ++y)
    for (int x = 0; x < want.width; ++x)
      for (int c = 0; c < want.layout.channels(); ++c)
        if (got.at(x, y, c) != want.at(x, y, c))
          return testing::AssertionFailure()
                 << "kind " << int(want.layout.kind) << ", " << want.width << " x " << want.height
                 << ": channel " << c << " of " << want.layout.channels() << " at (" << x << ", "
                 << y << ") is " << got.at(x, y, c) << ", not " << want.at(x, y, c);
  return testing::AssertionSuccess();
}
