// Resolving, against the plain average of each channel.
#include "framebuffer/resolve.h"

#include <gtest/gtest.h>

#include "platform/color_conversion.h"
#include "tests/framebuffer/channel_image.h"
#include "tests/pipeline/sample_rows.h"

namespace {

// Resolves images with several samples per pixel and compares them with an average taken one
// channel at a time. The samples of a pixel lie below each other in a test image: row y * n + i
// holds sample i of pixel row y. `expect_averages` feeds them to `resolve_rect` over a destination
// of noise, and the tests choose the rectangles, the sums and the equal pixels it meets.
constexpr int sample_counts[] = {2, 4, 6, 10};

int average(const ChannelImage& samples, int n, bool linear_light, int x, int y, int c) {
  const auto& tables = g_ConvertColorValue;
  // Alpha has tables of its own. Index 3 is alpha only in RGB layouts, so linear light must not be
  // asked for with inks.
  const int16_t* decode = c == 3 ? tables.alpha_to_linear : tables.encoded_to_linear;
  const uint8_t* encode = c == 3 ? tables.linear_to_alpha : tables.linear_to_encoded;
  // Starting at n / 2 rounds halves up: samples 1, 1, 2, 2 give (2 + 6) / 4 = 2.
  int sum = n / 2;
  for (int i = 0; i < n; ++i) {
    const int sample = samples.at(x, y * n + i, c);
    sum += linear_light ? decode[sample] : sample;
  }
  return linear_light ? encode[sum / n] : sum / n;
}

// Beside the rectangle, the destination must keep its noise.
void expect_averages(ChannelImage samples, int n, bool linear_light, RectI rect) {
  Samples stored = samples_from(samples.layout, {samples.width, samples.height / n}, n,
                                [&](int y) { return samples.row(y); });
  ChannelImage image = ChannelImage::noise(samples.layout, samples.width, samples.height / n);
  // Taken before the call, while the image still holds its noise.
  const ChannelImage want = image.alike([&](int x, int y, int c) {
    const bool inside = x >= rect.x0 && x < rect.x1 && y >= rect.y0 && y < rect.y1;
    return inside ? average(samples, n, linear_light, x, y, c) : image.at(x, y, c);
  });
  resolve_rect(image.view(), {samples.layout, &stored, nullptr, samples.width, n}, rect,
               linear_light ? Average::Light : Average::Values);
  EXPECT_TRUE(same_channels(image, want)) << n << " samples";
}

TEST(Resolve, AveragesTheRectangleAndNothingElse) {
  const std::pair<PixelLayout, bool> cases[] = {
      {{PixelKind::RGB8}, false},        {{PixelKind::RGB8}, true},
      {{PixelKind::RGB8g}, true},        {{PixelKind::RGB16}, false},
      {{PixelKind::DeviceN8, 4}, false}, {{PixelKind::DeviceN8, 31}, false},
      {{PixelKind::DeviceN16, 6}, false}};
  for (const auto& [layout, linear_light] : cases)
    for (int n : sample_counts)
      for (RectI rect : {RectI{0, 0, 23, 3}, {1, 1, 2, 2}, {3, 0, 19, 2}, {20, 2, 23, 3}})
        expect_averages(ChannelImage::noise(layout, 23, 3 * n), n, linear_light, rect);
}

TEST(Resolve, RoundsEverySumUpToTheLargest) {
  for (PixelKind kind : {PixelKind::RGB8, PixelKind::RGB16})
    for (int n : sample_counts) {
      // The n samples of a channel add up to n * top - (4 * x + c), as the rounded-down quotients
      // sum to the dividend: for n = 4, a 5 splits into 1, 1, 1, 2. So the sum falls in steps of
      // one from the largest, and in RGB8 this width takes it down to 0.
      const int width = 64 * n + 1, top = kind == PixelKind::RGB8 ? 255 : 65535;
      const auto sample = [&](int x, int i, int c) {
        return std::max(top - (4 * x + c + i) / n, 0);
      };
      expect_averages(ChannelImage::of({kind}, width, n, sample), n, false, {0, 0, width, 1});
    }
}

// Every byte in pixels of equal samples, between pixels where one channel of one sample differs.
TEST(Resolve, LinearLightSkipsOnlyPixelsOfEqualSamples) {
  for (int n : sample_counts) {
    const auto sample = [&](int x, int i, int c) {
      // x / 3 is the byte, and the first pixel of each three has one odd sample. At x = 15 the
      // byte is 5, and channel 1 of sample 1 holds 133 instead. Sample and channel move on with x,
      // so a comparison that overlooks one of them is caught.
      const bool differs = x % 3 == 0 && i == x / 12 % n && c == x / 3 % 4;
      return (x / 3 + (differs ? 128 : 0)) % 256;
    };
    expect_averages(ChannelImage::of({PixelKind::RGB8g}, 768, n, sample), n, true, {0, 0, 768, 1});
  }
}

}  // namespace
