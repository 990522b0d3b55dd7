// An image of fine rings: shrunk in two ways, and a part of it turned.
#include <cmath>

#include "recipes.h"

static std::vector<Pixel_ARGB8> rings(int side) {
  const Pixel_ARGB8 navy{110, 50, 20, 255}, sand{168, 217, 247, 255};
  std::vector<Pixel_ARGB8> pixels;
  for (int y = 0; y < side; ++y)
    for (int x = 0; x < side; ++x)
      pixels.push_back(int(std::sqrt(x * x + y * y) * (x + y + 200) / 5000) % 2 ? navy : sand);
  return pixels;
}

void draw_image(Rasterizer& r) {
  const std::vector<Pixel_ARGB8> pixels = rings(720);
  const auto draw = [&](const RectD& dst, const RectI& src) {
    r.DrawImage(dst, src, {720, 720}, pixels.data(), /*stride=*/720 * 4, /*premultiplied=*/true,
                {enumPixelFormat::ARGB8}, {}, nullptr, 0);
  };
  r.SetImageFilters(TextureFilter::Bilinear, TextureFilter::Bilinear);

  draw({12, 15, 102, 105}, {0, 0, 720, 720});  // Left: shrunk by the rectangle.

  r.TranslateTransform(114, 15);  // Middle: shrunk by the transform.
  r.ScaleTransform(0.125, 0.125);
  draw({0, 0, 720, 720}, {0, 0, 720, 720});

  r.ResetTransform();  // Right: a part, turned about its centre.
  r.TranslateTransform(262, 60);
  r.RotateTransform(0.3);
  draw({-38, -38, 38, 38}, {0, 0, 76, 76});
}
