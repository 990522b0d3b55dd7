// Translucent shapes all over a large RGB8 image. A shape of size s has its points anywhere in a
// square of s by s pixels.

#include <array>
#include <functional>

#include "bench/measure.h"

namespace {

// Times a hundred random shapes of one kind at four sizes and two anti-aliasing levels, and prints
// a row for each kind. measure_shapes supplies each kind as a function that draws one Shape;
// measure gets the shapes from scatter, draws them once to count their pixels, and then repeats
// the drawing under rate_of. scatter's generator starts from its default seed on each call, so for
// a given size the kinds and levels meet the same points.
constexpr int side = 1024, shape_count = 100;
constexpr int sizes[] = {8, 32, 128, 512};

// The points already include the corner. Triangles take the first three, lines the first two and
// paths all twenty.
struct Shape {
  PointD corner;
  double size;
  std::array<PointD, 20> points;
};

using Draw = std::function<void(Rasterizer&, const Shape&)>;

std::vector<Shape> scatter(int size) {
  std::mt19937 random;
  // A 32-bit number scaled to below 1, then to the limit. With side - size as the corner's limit,
  // the whole square stays inside the image.
  const auto up_to = [&](double limit) {
    return PointD{random() * 0x1p-32, random() * 0x1p-32} * limit;
  };
  std::vector<Shape> shapes(shape_count);
  for (Shape& shape : shapes) {
    shape = {up_to(side - size), double(size), {}};
    for (PointD& point : shape.points) point = shape.corner + up_to(size);
  }
  return shapes;
}

Target make_target(int level) {
  return Target({side, side}, {ColorModel::RGB, DepthKind::Bits8, uint8_t(level)});
}

void measure(const char* name, const Draw& draw) {
  Target targets[] = {make_target(0), make_target(4)};
  std::printf("%-16s", name);
  for (Target& target : targets) {
    std::printf(" |");
    for (int size : sizes) {
      const std::vector<Shape> shapes = scatter(size);
      const auto draw_all = [&](Target& on) {
        for (const Shape& shape : shapes) draw(*on.rasterizer, shape);
      };
      uint32_t samples;
      // Counted before the clock starts, and at level 4 for both halves of the table.
      targets[1]->BeginPixelCount();
      draw_all(targets[1]);
      targets[1]->EndPixelCount();
      targets[1]->GetPixelCount(&samples);

      // One run draws a hundred shapes: 50 runs a second make 5 shapes a millisecond.
      const double rate = rate_of([&] { draw_all(target); });
      const double plain = plain_source_over_rate(target.pixels.size()) / sizeof(Pixel_ARGB8);
      std::printf("%8.1f %-6s", rate * shape_count / 1000,
                  share(rate * samples / 10, plain).c_str());
    }
  }
  std::printf("\n");
}

}  // namespace

void measure_shapes() {
  std::printf("Shapes a millisecond, and their pixels as a share of a plain source_over's.\n%16s",
              "");
  for (int level : {0, 4}) {
    std::printf(" |");
    for (int size : sizes) std::printf("  level %d, %-4d", level, size);
  }
  std::printf("\n");

  // As large as the largest shape, so the n by n texels that draw_image asks for lie inside it.
  const std::vector<uint8_t> image = noise(512 * 512, {});
  const auto draw_image = [&](Rasterizer& r, const Shape& s, double radians) {
    const int n = int(s.size);
    // Whole numbers put the edges of an unrotated image on pixel edges: with the corner at 10.7
    // and n = 8 the middle is at 14, and the image runs from 10 to 18.
    r.SetTransform({1, 0, double(int(s.corner.x) + n / 2), 0, 1, double(int(s.corner.y) + n / 2)});
    r.RotateTransform(radians);
    r.SetImageFilters(TextureFilter::Bilinear, TextureFilter::Bilinear);
    r.DrawImage({-n / 2., -n / 2., n / 2., n / 2.}, {0, 0, n, n}, {512, 512}, image.data(), 512 * 4,
                true, {enumPixelFormat::ARGB8}, {}, nullptr, 0);
  };

  measure("triangles", [](Rasterizer& r, const Shape& s) { r.FillTriangles(s.points.data(), 3); });
  measure("shaded", [&](Rasterizer& r, const Shape& s) {
    r.FillShadedTriangles(s.points.data(), image.data(), 3);
  });
  measure("paths, 20 sides", [](Rasterizer& r, const Shape& s) {
    const PointD* points = s.points.data();
    const uint32_t count = uint32_t(s.points.size());
    r.FillPolyPolygon(&points, &count, 1, true);
  });
  measure("lines", [](Rasterizer& r, const Shape& s) { r.DrawLines(s.points.data(), 2); });
  measure("discs", [](Rasterizer& r, const Shape& s) {
    r.FillCircle(s.corner + PointD{s.size, s.size} * 0.5, float(s.size / 2));
  });
  measure("images", [&](Rasterizer& r, const Shape& s) { draw_image(r, s, 0); });
  measure("images, rotated", [&](Rasterizer& r, const Shape& s) { draw_image(r, s, 0.5); });
  std::printf("\n");
}
