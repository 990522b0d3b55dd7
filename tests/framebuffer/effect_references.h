// The image effects, slowly and obviously: one channel of one pixel at a time.
#pragma once

#include <cmath>

#include "tests/framebuffer/channel_image.h"

namespace effect_references {

// Works out what each image effect must give, so that a test can compare whole images with it
// exactly. Every function takes an image and returns a new one, and reads beyond the edges repeat
// the edge pixel. `bloomed` chains `bright_parts`, `halved`, `blur` and `enlarged`, and `shadow`
// calls `blur` too. Sums are in float and end in a rounding to whole numbers, so even the order of
// additions and multiplications is part of the expected result.
inline int to_byte(float v) { return int(std::nearbyint(std::clamp(v, 0.0f, 255.0f))); }

inline ChannelImage exact_blur(const ChannelImage& src, float sigma) {
  const double s2 = sigma * sigma;
  const auto bell = [&](int i) {
    return std::exp(-i * i / (2 * s2)) / std::sqrt(s2 * 6.283185307179586);
  };
  // The kernel reaches as far as its weights are at least 1/256. For sigma 1 they are 0.399,
  // 0.242, 0.054 and 0.0044, and the next, 0.0001, is left out, so r is 3. Dividing by `total`
  // makes up for the cut tail.
  int r = 0;
  double total = bell(0);
  while (bell(r + 1) >= 1.0 / 256) total += 2 * bell(++r);
  std::vector<float> w;
  for (int i = 0; i <= r; ++i) w.push_back(float(bell(i) / total));

  const ChannelImage tmp = src.alike([&](int x, int y, int c) {
    float sum = 0;
    for (int i = 1; i <= r; ++i) sum += (src.at(x, y - i, c) + src.at(x, y + i, c)) * w[i];
    return to_byte(src.at(x, y, c) * w[0] + sum);
  });
  return src.alike([&](int x, int y, int c) {
    float sum = 0;
    // Near the left and right edges the window is summed from left to right, elsewhere in pairs
    // from the centre outwards. The two orders can round differently in float, so they must not be
    // merged.
    if (x < r || x >= src.width - r) {
      for (int i = -r; i <= r; ++i) sum += tmp.at(x + i, y, c) * w[std::abs(i)];
    } else {
      sum = tmp.at(x, y, c) * w[0];
      for (int i = 1; i <= r; ++i) sum += (tmp.at(x - i, y, c) + tmp.at(x + i, y, c)) * w[i];
    }
    return to_byte(sum);
  });
}

inline ChannelImage blur(ChannelImage image, float sigma) {
  if (sigma <= 2.125f) return exact_blur(image, sigma);
  // Wider blurs are three box passes down and three across. An even d takes two windows that lean
  // opposite ways and one of d + 1: sigma 3 gives d = 6, so the boxes span 6, 6 and 7 pixels and
  // the image does not shift. An odd d gives three equal boxes.
  const int d = int(std::floor(sigma * 1.8799711f + 0.5)), h = d / 2, less = d % 2 ? h : h - 1;
  for (PointI step : {PointI{0, 1}, {1, 0}})
    for (PointI window : {PointI{h, less}, {less, h}, {h, h}})
      image = image.alike([&](int x, int y, int c) {
        // `window.x` counts the pixels before the centre and `window.y` those after it, on
        // whichever axis `step` names.
        int sum = 0;
        for (int i = -window.x; i <= window.y; ++i)
          sum += image.at(x + i * step.x, y + i * step.y, c);
        return to_byte(sum * (1.0f / (window.x + 1 + window.y)));
      });
  return image;
}

inline ChannelImage shadow(const ChannelImage& src, float sigma, PointI offset,
                           const AnyPixel& color) {
  // NaN fails this comparison, so it casts a sharp shadow like a small sigma.
  const ChannelImage blurred = sigma >= 0.3125f ? blur(src, sigma) : src;
  return src.alike([&](int x, int y, int c) {
    // In 64 bits, since x - INT_MIN would overflow an int.
    const int64_t from_x = int64_t{x} - offset.x, from_y = int64_t{y} - offset.y;
    if (from_x < 0 || from_x >= src.width || from_y < 0 || from_y >= src.height)
      return src.at(x, y, c);
    const float t = blurred.alpha(from_x, from_y) * (255 - src.alpha(x, y)), unit = 1.0f / 65025;
    // Both branches are the same product, multiplied in a different order for inks because the
    // float rounding depends on it.
    const auto merged = [&](int i) {
      const float tint = color.bytes[i];
      return to_byte(src.paint(x, y, i) +
                     (src.layout.device_n() ? tint * (t * unit) : t * (tint * unit)));
    };
    return src.flip(c, std::min(merged(c), merged(src.layout.colorants)));
  });
}

inline ChannelImage halved(const ChannelImage& src) {
  return ChannelImage::of(
      src.layout, (src.width + 1) / 2, (src.height + 1) / 2, [&](int x, int y, int c) {
        // A missing bottom row is the last one repeated by `at`. A last column without a partner
        // averages its two rows alone, so a width of 3 gives 2.
        const auto column = [&](int i) { return src.at(i, 2 * y, c) + src.at(i, 2 * y + 1, c); };
        return 2 * x + 1 < src.width ? (column(2 * x) + column(2 * x + 1) + 2) / 4
                                     : (column(2 * x) + 1) / 2;
      });
}

inline ChannelImage enlarged(const ChannelImage& src, int scale, const ChannelImage& like) {
  return like.alike([&](int x, int y, int c) {
    // Pixel centres are matched. At scale 2, x = 0 gives u = -0.25, so left is -1 and wr is 48 of
    // 64; x = 1 gives left 0 and wr 16.
    const double u = (x + 0.5) / scale - 0.5, v = (y + 0.5) / scale - 0.5;
    const int left = int(std::floor(u)), top = int(std::floor(v));
    const int wr = int((u - left) * 64), wb = int((v - top) * 64);
    const auto column = [&](int i) {
      return src.at(i, top, c) * (64 - wb) + src.at(i, top + 1, c) * wb;
    };
    const int l = column(left), r = column(left + 1);
    // Inks are rounded once at the end, RGB after each direction, which can differ by one.
    if (src.layout.device_n()) return (l * (64 - wr) + r * wr + 2048) / 4096;
    return ((l + 32) / 64 * (64 - wr) + (r + 32) / 64 * wr + 32) / 64;
  });
}

inline ChannelImage bright_parts(const ChannelImage& src, float threshold) {
  return src.alike([&](int x, int y, int c) {
    const auto s = [&](int i) { return src.at(x, y, i); };
    const auto light = [&](int i) { return 255 - std::min(255, s(i) + s(3)); };
    const float luminance = src.layout.device_n()
                                ? 0.3f * light(0) + 0.59f * light(1) + 0.11f * light(2)
                                : 0.3f * s(2) + 0.11f * s(0) + 0.59f * s(1);
    // The gain rises smoothly from 0 at the threshold to 1 at 0.01 above it; halfway, t = 0.5
    // gives 0.5.
    const float t = std::clamp((luminance * (1.0f / 255) - threshold) * 100, 0.0f, 1.0f);
    return src.flip(c, to_byte(src.paint(x, y, c) * ((3 - 2 * t) * t * t)));
  });
}

inline ChannelImage bloomed(const ChannelImage& src, float p, float intensity, float threshold) {
  const int alpha = src.layout.colorants;
  ChannelImage sharp = bright_parts(src, threshold);
  std::vector<ChannelImage> levels;
  for (int i = 0; i < 5; ++i) {
    // The unblurred image is halved again, so no level inherits the blur of the one before.
    sharp = halved(sharp);
    const ChannelImage level = blur(sharp, 3 + 2 * i);
    levels.push_back(i == 0 ? level : enlarged(level, 1 << i, levels[0]));
  }
  const ChannelImage mix = levels[0].alike([&](int x, int y, int c) {
    const auto mixed = [&](int i) {
      const auto l = [&](int number) { return float(levels[number - 1].paint(x, y, i)); };
      // The five weights add up to 3 for any p: 1, 0.8, 0.6, 0.4, 0.2 at p = 0 and 0.2, 0.4, 0.6,
      // 0.8, 1 at p = 1. The spread only moves light between fine and coarse levels.
      const float fine = l(2) * (0.8f - p * 0.4f) + l(1) * (1 - p * 0.8f) + l(3) * 0.6f;
      return to_byte((fine + (l(4) * (p * 0.4f + 0.4f) + l(5) * (p * 0.8f + 0.2f))) * intensity);
    };
    return src.flip(c, std::min(mixed(c), mixed(alpha)));
  });
  const ChannelImage glow = enlarged(mix, 2, src);
  return src.alike([&](int x, int y, int c) {
    const auto sum = [&](int i) { return std::min(255, src.paint(x, y, i) + glow.paint(x, y, i)); };
    return src.layout.device_n() ? src.flip(c, std::min(sum(c), sum(alpha))) : sum(c);
  });
}

}  // namespace effect_references
