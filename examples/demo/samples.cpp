// Images, clipping, pixel formats and blending, each in a few calls.
#include "samples.h"

#include <cmath>

namespace {

using namespace palette;

PointD centre_of(PointI size) { return {size.x / 2.0, size.y / 2.0}; }
// At 0 turns this points up and at 0.25 to the right: since y runs down, turns go clockwise on
// screen.
PointD direction(double turns) { return {std::sin(2 * pi * turns), -std::cos(2 * pi * turns)}; }

// A disc whose edge fades out over `softness` pixels.
void fill_soft_disc(Image& image, PointD centre, float radius, double softness, Color color) {
  constexpr int steps = 64;
  std::vector<PointD> strip;
  std::vector<Color> colors;
  // The last step repeats the direction of the first, so the ring closes: 65 pairs of an inner and
  // an outer point. The outer ones have alpha 0.
  for (int step = 0; step <= steps; ++step) {
    const PointD out = direction(double(step) / steps);
    strip.insert(strip.end(), {centre + out * radius, centre + out * (radius + softness)});
    colors.insert(colors.end(), {color, with_alpha(color, 0)});
  }
  image->FillShadedTriangleStrip(strip.data(), image.records(colors).data(),
                                 uint32_t(strip.size()));
  image.set_color(color);
  image->FillCircle(centre, radius);
}

}  // namespace

Image magnified(PointI size, Image& source, const RectI& detail) {
  Image image(size);
  // Nearest keeps the source's pixels as hard-edged blocks when `detail` is stretched over the
  // image.
  image->SetImageFilters(TextureFilter::Nearest, TextureFilter::Nearest);
  image.draw_image(source, detail, image.bounds());
  return image;
}

Image clip_sample(PointI size) {
  constexpr PointI squares{12, 12};
  Image board(squares, [&](double u, double v) {
    // The board has one pixel to a square. At u = 0.1, v = 0 the sum is int(1.2) + 0 = 1, which is
    // odd, so sand.
    const bool odd = (int(u * squares.x) + int(v * squares.y)) % 2;
    return odd ? sand : mix(rgb(0xf5a05f), coral, v);
  });

  Image image(size);
  image.clear(slate);
  image->TranslateTransform(size.x / 2.0, size.y / 2.0 + 5);
  std::vector<PointD> corners;
  // Ten corners a tenth of a turn apart, at 56 and 27 pixels in turn, make five points, the first
  // straight up.
  for (int i = 0; i < 10; ++i) corners.push_back(direction(i / 10.0) * (i % 2 ? 27 : 56));
  Corvane::LinearPath star;
  star.AddFigure(corners);

  // The star goes into the clip before the rotation is set, so it stays upright while the board
  // turns behind it.
  image->BeginClip(true);
  image->SetDrawingMode(DrawingMode::ClipMaskMode);
  image->FillLinearPath(star);
  image->SetDrawingMode(DrawingMode::PaintMode);
  image->RotateTransform(0.45);
  image->SetImageFilters(TextureFilter::Bilinear, TextureFilter::EdgeSmoothed);
  image.draw_image(board, {0, 0, squares.x, squares.y}, {-72, -72, 72, 72});
  image->EndClip();
  return image;
}

// Soft edges show how a format mixes colours: only linear light leaves no dark fringe.
Image format_sample(PointI size, FrameBufferFormat format) {
  Image image(size, format);
  image.clear(black);
  double top = 46;
  for (double brightness : {0.14, 0.26, 0.42, 0.6, 0.8, 1.0}) {
    image.set_color(mix(black, teal, brightness));
    // Each bar reaches to the bottom edge, and the next covers it from 8 pixels lower, so the last
    // one fills what remains.
    image->FillRectangle({0, top, double(size.x), double(size.y)});
    top += 8;
  }
  fill_soft_disc(image, {166, 106}, 22, 12, coral);
  fill_soft_disc(image, {46, 26}, 7, 10, with_alpha(white, 0.7));
  const PointD hills[] = {{-40, 132}, {40, 92},   {124, 132}, {40, 132}, {96, 104},
                          {210, 132}, {120, 132}, {236, 108}, {290, 132}};
  image.set_color(slate);
  image->FillTriangles(hills, 9);
  return image.to_rgb8();
}

// Translucent discs over a band, and above it over nothing, where some operations differ.
Image blend_sample(PointI size, BlendOp op) {
  constexpr Color deep = rgb(0x1d4485), shallow = rgb(0x72bccb);
  // Rounded, so that the band's upper edge falls between two rows of pixels. At a height of 100 it
  // is at 38, and the discs, from 36 to 66, cross it.
  const double width = size.x, height = size.y, horizon = std::round(0.38 * height);
  const PointD band[] = {{0, horizon}, {0, height}, {width, horizon}, {width, height}};
  Image layer(size);
  layer->FillShadedTriangleStrip(band, layer.records({deep, deep, shallow, shallow}).data(), 4);
  // Set after the band, so `op` applies to the discs alone. They blend with what the layer holds,
  // and not with the slate, which comes in when the finished layer is drawn.
  layer->SetBlendOp(op);
  PointD centre = centre_of(size) - PointD{35, -1};
  for (Color color : {sand, coral, rgb(0x7a2f4f)}) {
    layer.set_color(with_alpha(color, 0.75));
    layer->FillCircle(centre, 15);
    centre.x += 35;
  }
  Image image(size);
  image.clear(slate);
  image.draw_layer(layer, {});
  return image;
}

// Each disc is of one ink, and leaves the others on the paper.
Image overprint_sample(PointI size) {
  Image image(size, cmyk8);
  image.clear(rgb(0xd6d6d6));
  image->SetOverprint(true);
  for (uint8_t ink = 0; ink < 3; ++ink) {
    const DeviceNColor8 color{{0, 0, 0, 160}, 255, ink};
    image->SetForegroundColor(&color);
    // The centres are 24 apart and the radius is 20, so neighbours overlap, while the outer two,
    // 48 apart, don't.
    image->FillCircle(centre_of(size) + PointD{24.0 * (ink - 1), 0}, 20);
  }
  return image.to_rgb8();
}
