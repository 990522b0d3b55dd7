// An octahedron, and a plate that cuts through it.
#include "recipes.h"

void draw_solid(Rasterizer& r) {
  const auto project = [](double x, double y, double z) {  // Turned, and seen a little from above.
    const double right = 0.88 * x + 0.48 * z, away = 0.88 * z - 0.48 * x;
    return QelPointZ{160 + 58 * right, 60 + 58 * (0.95 * y - 0.31 * away),
                     32768 + 8192 * (0.95 * away + 0.31 * y)};
  };
  const auto fill = [&](Pixel_ARGB8 color, const std::vector<QelPointZ>& corners) {
    r.SetForegroundColor(&color);
    r.FillDepthPolygon(corners.data(), uint32_t(corners.size()));
  };

  r.EnableDepth();
  for (int face = 0; face < 8; ++face) {  // In any order, the hidden ones too.
    const double x = face & 1 ? 1 : -1, y = face & 2 ? 1 : -1, z = face & 4 ? 1 : -1;
    const uint8_t light = uint8_t(170 - 35 * x - 30 * y - 20 * z);
    fill({uint8_t(light / 5), uint8_t(light / 3), light, 255},
         {project(x, 0, 0), project(0, y, 0), project(0, 0, z)});
  }
  fill({188, 156, 8, 255}, {project(-2, -0.1, -0.5), project(2, -0.1, -0.5), project(2, -0.1, 0.5),
                            project(-2, -0.1, 0.5)});
  r.DisableDepth();
}
