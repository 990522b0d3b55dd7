// Text. The library knows nothing of fonts: a host gives it glyphs as paths or as coverage masks.
#pragma once

#include <stb/stb_truetype.h>

#include "image.h"

// Both kinds of text are ASCII, begin at `pen` on the baseline, and have an em of `size` pixels.
class Font {
 public:
  explicit Font(const std::string& path);
  Font(const Font&) = delete;  // info_ points into file_.

  // For large text.
  Corvane::SegmentPath outline(const std::string& text, PointD pen, double size) const;
  // For small text. Returns where the next text would begin.
  PointD draw(Image& image, const std::string& text, PointD pen, double size, Color color) const;

 private:
  double advance(const char* letter) const;

  std::vector<uint8_t> file_;
  stbtt_fontinfo info_{};
};
