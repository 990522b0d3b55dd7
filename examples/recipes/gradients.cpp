// A linear gradient and a radial one, from the same ramp.
#include "recipes.h"

void draw_gradients(Rasterizer& r) {
  const Pixel_ARGB8 ramp[] = {{168, 217, 247, 255}, {46, 69, 255, 255}, {110, 50, 20, 255}};
  const PixelFormat format{enumPixelFormat::ARGB8};

  Texture* linear = r.CreateTextureFromPixels(false, {3, 1}, ramp, 3 * 4, format, {}, nullptr, 0);
  r.SetTextureWrap(WrapMode::Clamp, WrapMode::Clamp);
  r.SetTextureTransform({1 / 150.0, 0, -42 / 150.0, 0, 0, 0});  // u = (x - 42) / 150, v = 0
  r.FillRectangle({12, 15, 192, 105});
  r.DeleteTexture(linear);

  const float focus = 0;
  Texture* radial = r.CreateGradientTexture(GradientMode::Radial, &focus, format, ramp, 3);
  r.ScaleTextureTransform(1 / 70.0, 1 / 70.0);  // The ramp ends 70 pixels
  r.TranslateTextureTransform(-242, -44);       // from the point (242, 44).
  r.FillCircle({258, 60}, 45);
  r.DeleteTexture(radial);  // Shapes have the foreground colour again.
}
