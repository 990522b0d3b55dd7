// The least that a host does. Writes first_shape.png.
#include <rasterizer.h>

#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>

int main() {
  std::vector<Pixel_ARGB8> pixels(256 * 256);
  const FrameBufferFormat format{ColorModel::RGB, DepthKind::Bits8, /*anti_aliasing=*/4};
  std::unique_ptr<Rasterizer> r(CreateRasterizer());
  if (!r || !r->Attach(pixels.data(), {256, 256}, format)) return 1;

  r->SetDrawingMode(DrawingMode::ClipMaskMode);  // The clip region starts empty: open it.
  r->ResetClipMask(ClipReset::Everything);
  r->SetDrawingMode(DrawingMode::PaintMode);

  const Pixel_ARGB8 white{255, 255, 255, 255}, orange{0, 128, 255, 200};  // B, G, R, A
  const PointD triangle[] = {{128, 20}, {236, 220}, {20, 180}};
  r->Clear(&white);
  r->SetForegroundColor(&orange);
  r->FillTriangles(triangle, 3);
  r->Resolve(nullptr, false);  // Averages the samples into `pixels`.

  for (Pixel_ARGB8& pixel : pixels) std::swap(pixel.b, pixel.r);  // PNG has red first.
  return !stbi_write_png("first_shape.png", 256, 256, 4, pixels.data(), 0);
}
