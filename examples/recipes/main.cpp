// Draws the guide's pictures: recipes <output folder>
#include <cstdio>
#include <stdexcept>
#include <string>

#include "recipes.h"

#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>

// The pixels stay the caller's and must outlive the rasterizer's use of them. The clip starts
// empty, so without the reset nothing painted would show.
std::unique_ptr<Rasterizer> open_page(void* pixels, PointI size, const FrameBufferFormat& format) {
  std::unique_ptr<Rasterizer> r(CreateRasterizer());
  if (!r || !r->Attach(pixels, size, format)) throw std::runtime_error("Can't attach the pixels");
  r->SetDrawingMode(DrawingMode::ClipMaskMode);
  r->ResetClipMask(ClipReset::Everything);
  r->SetDrawingMode(DrawingMode::PaintMode);
  return r;
}

static void write_picture(const std::string& path, void (*draw)(Rasterizer&)) {
  std::vector<Pixel_ARGB8> pixels(page_size.x * page_size.y);
  const auto r = open_page(pixels.data(), page_size, {ColorModel::RGB, DepthKind::Bits8, 4});
  const Pixel_ARGB8 white{255, 255, 255, 255};
  r->Clear(&white);
  draw(*r);
  // The samples are averaged into `pixels` here, so this must come after the drawing and before
  // the swap of channels.
  r->Resolve(nullptr, false);

  for (Pixel_ARGB8& pixel : pixels) std::swap(pixel.b, pixel.r);  // PNG has red first.
  // A stride of 0 means rows without gaps. The folder isn't created: if it is missing, the write
  // returns 0 and this throws.
  if (!stbi_write_png(path.c_str(), page_size.x, page_size.y, 4, pixels.data(), 0))
    throw std::runtime_error("Can't write " + path);
}

// The try covers the whole body, so the first failure ends the run with its message and 1.
// Pictures written before it stay.
int main(int argc, char** argv) try {
  if (argc != 2) throw std::runtime_error("Usage: recipes <output folder>");
  const std::string folder = argv[1];
  write_picture(folder + "/image.png", draw_image);
  write_picture(folder + "/gradients.png", draw_gradients);
  write_picture(folder + "/clip_path.png", draw_clip_path);
  write_picture(folder + "/shadow.png", draw_shadow);
  write_picture(folder + "/inks.png", draw_inks);
  write_picture(folder + "/solid.png", draw_solid);
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
