// What hosts draw most, in every format: glyphs, icons, scaled images, layers, and a whole frame.

#include <cmath>

#include "bench/measure.h"

namespace {

// Each row of the table covers the whole image once.
constexpr PointI size{480, 480}, glyph{12, 16}, icon{16, 16};
constexpr RectI whole{0, 0, size.x, size.y};

// The coverage of an O that fills the box: nothing, full, and soft edges between them.
std::vector<uint8_t> ring(PointI box) {
  std::vector<uint8_t> coverage;
  for (int y = 0; y < box.y; ++y) {
    for (int x = 0; x < box.x; ++x) {
      // From the box's middle to the pixel's centre, in shares of the box: 0.5 at the middle of
      // each side.
      const double radius = std::hypot((x + 0.5) / box.x - 0.5, (y + 0.5) / box.y - 0.5);
      // The stroke is centred on radius 0.36 and reaches 0.12 to either side, from 0.24 to 0.48.
      // Times the width this is a depth in pixels, and the 0.5 added below puts half coverage
      // right on the edge: depth 0 gives 127, and half a pixel further in gives 255.
      const double pixels_inside = (0.12 - std::abs(radius - 0.36)) * box.x;
      coverage.push_back(uint8_t(255 * std::clamp(pixels_inside + 0.5, 0.0, 1.0)));
    }
  }
  return coverage;
}

// Runs in a second of drawing a tile at every place in the image.
template <class Draw>
double rate_of_tiling(PointI tile, Draw draw) {
  return rate_of([&] {
    // The tile sizes used here divide 480, so no tile hangs over the edge and a run covers the
    // image exactly once: glyphs take 40 columns by 30 rows.
    for (int y = 0; y < size.y; y += tile.y) {
      for (int x = 0; x < size.x; x += tile.x) draw(PointI{x, y});
    }
  });
}

double coverage_masks(Target& target, const Format& format, PointI tile) {
  const std::vector<uint8_t> coverage = ring(tile);
  target->SetForegroundColor(color(format.pixels, 255).data());
  return rate_of_tiling(
      tile, [&](PointI at) { target->DrawCoverageBitmap(at, tile, coverage.data(), tile.x); });
}

double bit_masks(Target& target, const Format& format, PointI tile) {
  const std::vector<uint8_t> coverage = ring(tile);
  // Rows are padded to whole bytes: 12 pixels take 2.
  const int stride = (tile.x + 7) / 8;
  std::vector<uint8_t> bits(stride * tile.y);
  // A pixel's bit is set from a coverage of 128 upwards. The leftmost pixel has the highest bit of
  // its byte, so x = 9 sets 64 in the second byte.
  for (int y = 0; y < tile.y; ++y) {
    for (int x = 0; x < tile.x; ++x)
      bits[y * stride + x / 8] |= (coverage[y * tile.x + x] & 128) >> x % 8;
  }
  target->SetForegroundColor(color(format.pixels, 255).data());
  return rate_of_tiling(
      tile, [&](PointI at) { target->DrawMonochromeBitmap(at, tile, bits.data(), stride); });
}

double sprites(Target& target, const Format& format, PointI tile, bool premultiplied) {
  const std::vector<uint8_t> image = noise(tile.x * tile.y, format.pixels, ring(tile).data());
  return rate_of_tiling(tile, [&](PointI at) {
    target->DrawImage({double(at.x), double(at.y), double(at.x + tile.x), double(at.y + tile.y)},
                      {0, 0, tile.x, tile.y}, tile, image.data(), tile.x * format.pixel_size(),
                      premultiplied, format.texels, {}, nullptr, 0);
  });
}

double scaled_image(Target& target, const Format& format, TextureFilter filter, double zoom) {
  // Cut to whole texels: zoom 2.3 reads an image of 208 by 208, and 0.7 one of 685 by 685.
  const PointI source{int(size.x / zoom), int(size.y / zoom)};
  const std::vector<uint8_t> image = noise(source.x * source.y, format.pixels);
  target->SetImageFilters(filter, filter);
  return rate_of([&] {
    target->DrawImage({0, 0, size.x, size.y}, {0, 0, source.x, source.y}, source, image.data(),
                      source.x * format.pixel_size(), true, format.texels, {}, nullptr, 0);
  });
}

double layer(Target& target, const Format& format, const uint8_t* alphas) {
  Target source(size, format.pixels);
  const std::vector<uint8_t> image = noise(size.x * size.y, format.pixels, alphas);
  // Copied in place, because source's rasterizer was attached to this very buffer. `source` also
  // has to outlive the timing, since the target draws from its rasterizer.
  std::copy(image.begin(), image.end(), source.pixels.begin());
  target->SetPixelSource(source.rasterizer.get());
  return rate_of([&] { target->DrawPixelSource({}, whole, BlendOp::source_over, 0.6f); });
}

// From Attach to Resolve, with a hundred each of translucent triangles, discs and lines.
double frame(Target& target, const Format& format, int level) {
  FrameBufferFormat anti_aliased = format.pixels;
  anti_aliased.anti_aliasing = uint8_t(level);
  const std::vector<uint8_t> ground = color(format.pixels, 255), paint = color(format.pixels, 160);
  return rate_of([&] {
    // Attaching is part of each timed run. It also brings in the anti-aliased format, which the
    // Target wasn't made with, and opens the clip mask again.
    target.attach(size, anti_aliased);
    target->Clear(ground.data());
    target->SetForegroundColor(paint.data());
    for (int i = 0; i < 100; ++i) {
      // The remainders spread the shapes in the same way in each run. Coordinates stay below 400,
      // so even a disc, which reaches 75 further, ends inside the 480 pixels.
      const PointD p{i * 37 % 400 + 0.3, i * 53 % 400 + 0.6};
      const PointD corners[] = {p, p + PointD{70, 20}, p + PointD{25, 60}};
      const PointD ends[] = {p, {p.y, p.x}};
      target->FillTriangles(corners, 3);
      target->FillCircle(p + PointD{60, 60}, 15);
      target->DrawLines(ends, 2);
    }
    target->Resolve(nullptr, false);
  });
}

// `runs_a_second` gets a new target, its format and the arguments.
template <class Rate, class... Arguments>
void measure(const char* name, Rate runs_a_second, Arguments... arguments) {
  std::printf("%-26s", name);
  for (const Format& format : formats) {
    // New for each format, so that filters, colours and pixel sources set by one measurement don't
    // reach the next.
    Target target(size, format.pixels);
    // A run counts as 230,400 pixels, for a whole frame too, however many its shapes cover.
    const double rate = size.x * size.y * runs_a_second(target, format, arguments...);
    const double plain = plain_source_over_rate(target.pixels.size());
    std::printf(" |%8.1f %-6s", rate / 1e6, share(rate * format.pixel_size(), plain).c_str());
  }
  std::printf("\n");
}

}  // namespace

void measure_pictures() {
  std::printf(
      "Pictures of %d by %d: million pixels a second, and their bytes as a share of a plain "
      "source_over's.\n%26s",
      size.x, size.y, "");
  for (const Format& format : formats) std::printf(" |%8s%7s", format.name, "");
  std::printf("\n");

  measure("glyphs 12 x 16, coverage", coverage_masks, glyph);
  measure("glyphs 12 x 16, 1-bit", bit_masks, glyph);
  measure("large coverage mask", coverage_masks, size);
  measure("icons 16 x 16", sprites, icon, true);
  measure("large sprite", sprites, size, true);
  measure("large sprite, straight", sprites, size, false);
  measure("nearest, scaled up", scaled_image, TextureFilter::Nearest, 2.3);
  measure("nearest, scaled down", scaled_image, TextureFilter::Nearest, 0.7);
  measure("bilinear, scaled up", scaled_image, TextureFilter::Bilinear, 2.3);
  measure("bilinear, scaled down", scaled_image, TextureFilter::Bilinear, 0.7);
  measure("layer at 60%, translucent", layer, nullptr);
  // The ring is a temporary, but it lives until this statement ends, and so through the timing.
  measure("layer at 60%, sprite", layer, ring(size).data());
  measure("whole frame, level 4", frame, 4);
}
