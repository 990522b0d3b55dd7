// Two shapes that cast one shadow.
#include "recipes.h"

void draw_shadow(Rasterizer& r) {
  std::vector<Pixel_ARGB8> pixels(240 * 120);  // With a margin around the shapes.
  const auto layer = open_page(pixels.data(), {240, 120}, {ColorModel::RGB, DepthKind::Bits8, 4});
  const Pixel_ARGB8 teal{188, 156, 8, 255}, coral{46, 69, 255, 255}, shade{0, 0, 0, 160};
  const Pixel_ARGB8 transparent{0, 0, 0, 0};
  layer->Clear(&transparent);  // RGB can do without this; inks can't.
  layer->SetForegroundColor(&teal);
  layer->FillRectangle({24, 32, 160, 80});
  layer->SetForegroundColor(&coral);
  layer->FillCircle({172, 56}, 38);

  LayerEffect shadow;
  shadow.type = LayerEffectType::DropShadow;
  shadow.amount = 4;  // Sigma.
  shadow.shadow = {6, 8};
  r.SetBackgroundColor(&shade);
  r.SetLayerEffects({&shadow, 1});
  r.SetPixelSource(layer.get());
  r.DrawPixelSource({40, 0}, {0, 0, 240, 120}, BlendOp::source_over, /*opacity=*/1);
  r.SetLayerEffects({});
}
