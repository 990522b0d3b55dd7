// Glyphs from a TrueType file.
#include "font.h"

#include <cmath>
#include <fstream>
#include <iterator>
#include <stdexcept>

#define STB_TRUETYPE_IMPLEMENTATION
#include <stb/stb_truetype.h>

// Reads a font file and turns text into a path or into masks drawn on an image. Both ways take the
// text letter by letter, scale the font's units to pixels, and move the pen by advance, which
// includes kerning. The constructor keeps the file's bytes because info_ goes on reading them. It
// throws for a file that is missing, shorter than its header or without a font at offset 0, which
// rules out collections.
Font::Font(const std::string& path) {
  constexpr size_t header_size = 12;
  std::ifstream stream(path, std::ios::binary);
  file_.assign(std::istreambuf_iterator<char>(stream), {});
  if (file_.size() < header_size || stbtt_GetFontOffsetForIndex(file_.data(), 0) != 0 ||
      !stbtt_InitFont(&info_, file_.data(), 0))
    throw std::runtime_error("Can't read the font " + path);
}

// To the letter after it, in the font's units.
double Font::advance(const char* letter) const {
  // `letter` has to point into a terminated string: letter[1] is read too, and after the last
  // letter that is the closing zero.
  int width;
  stbtt_GetCodepointHMetrics(&info_, letter[0], &width, nullptr);
  return width + stbtt_GetCodepointKernAdvance(&info_, letter[0], letter[1]);
}

Corvane::SegmentPath Font::outline(const std::string& text, PointD pen, double size) const {
  constexpr int lines_per_curve = 8;
  const double scale = stbtt_ScaleForMappingEmToPixels(&info_, float(size));
  Corvane::SegmentPath path{Corvane::non_zero_winding, {}};
  for (const char& letter : text) {
    stbtt_vertex* vertices;
    const int count = stbtt_GetCodepointShape(&info_, letter, &vertices);
    for (int i = 0; i < count; ++i) {
      const stbtt_vertex& v = vertices[i];
      // Heights count upwards in the font and downwards in the image, hence the sign.
      const PointD to = pen + PointD{v.x * scale, -v.y * scale};
      if (v.type == STBTT_vcurve) {
        const PointD from = path.elements.back().point;
        const PointD control = pen + PointD{v.cx * scale, -v.cy * scale};
        // Seven points on the curve, and its end from the LineTo below, make eight lines. Halfway,
        // at t = 0.5, the three points weigh 1/4, 1/2 and 1/4.
        for (int step = 1; step < lines_per_curve; ++step) {
          const double t = double(step) / lines_per_curve, s = 1 - t;
          path.LineTo(from * (s * s) + control * (2 * s * t) + to * (t * t));
        }
      }
      v.type == STBTT_vmove ? path.MoveTo(to) : path.LineTo(to);
    }
    stbtt_FreeShape(&info_, vertices);
    pen.x += scale * advance(&letter);
  }
  return path;
}

PointD Font::draw(Image& image, const std::string& text, PointD pen, double size,
                  Color color) const {
  const float scale = stbtt_ScaleForMappingEmToPixels(&info_, float(size));
  image.set_color(color);
  for (const char& letter : text) {
    // The glyph is placed by fractions of a pixel across but not down: pen.x = 10.75 gives pixel
    // 10 and a shift of 0.75, while the fraction of pen.y is dropped.
    const PointI pixel{int(pen.x), int(pen.y)};
    PointI extent, offset;
    uint8_t* coverage =
        stbtt_GetCodepointBitmapSubpixel(&info_, scale, scale, float(pen.x - pixel.x), 0, letter,
                                         &extent.x, &extent.y, &offset.x, &offset.y);
    // A space has no mask, but still moves the pen.
    if (coverage) image->DrawCoverageBitmap(pixel + offset, extent, coverage, extent.x);
    stbtt_FreeBitmap(coverage, nullptr);
    pen.x += scale * advance(&letter);
  }
  return pen;
}
