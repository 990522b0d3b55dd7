// A host with an image of its own, and colours that read the same in every format.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include <rasterizer.h>

// Red, green, blue and alpha from 0 to 255. In DeviceN the colours are what colorants 0 to 2 leave
// of the paper.
using Rgba = std::array<int, 4>;
// Made of 0 and 255 alone, so they come through each format's conversion unchanged and picture()
// can compare them exactly.
constexpr Rgba nothing{0, 0, 0, 0}, black{0, 0, 0, 255}, white{255, 255, 255, 255};
constexpr Rgba red{255, 0, 0, 255}, green{0, 255, 0, 255}, blue{0, 0, 255, 255};

constexpr FrameBufferFormat rgb8{}, rgb16{ColorModel::RGB, DepthKind::Bits16},
    rgb8g{ColorModel::RGB, DepthKind::Gamma8},
    cmyk8{ColorModel::DeviceNProcess, DepthKind::Bits8, 0, 4},
    inks16{ColorModel::DeviceNProcess, DepthKind::Bits16, 0, 7};

constexpr FrameBufferFormat at_level(FrameBufferFormat format, int level) {
  format.anti_aliasing = uint8_t(level);
  return format;
}

using Bytes = std::vector<uint8_t>;

// Owns the pixels and the rasterizer that draws into them. Colours go in through encode(), which
// lays them out for the format, and come back through at(), which undoes that, so a test can state
// one expectation for several formats. Calls not wrapped here go straight to the rasterizer
// through the arrow.
class Host {
 public:
  // Ready to paint everywhere, on opaque black.
  Host(PointI size, FrameBufferFormat format = rgb8)
      : size_(size), format_(format), memory(size.x * size.y * pixel_size()) {
    EXPECT_TRUE(rasterizer->Attach(memory.data(), size, format));
    // The mask can be reset in clip mask mode only, hence the detour.
    in_clip_mode([&] { rasterizer->ResetClipMask(ClipReset::Everything); });
    clear(black);
  }

  Rasterizer* operator->() const { return rasterizer.get(); }

  // Ends in paint mode whatever the mode was before, so a caller that stays in clip mask mode has
  // to switch by itself. A fatal assertion in `draw` leaves only the lambda, and the mode is still
  // put back.
  template <class Draw>
  void in_clip_mode(Draw draw) {
    rasterizer->SetDrawingMode(DrawingMode::ClipMaskMode);
    draw();
    rasterizer->SetDrawingMode(DrawingMode::PaintMode);
  }

  void clear(Rgba color) { rasterizer->Clear(records({color}).data()); }
  void use(Rgba color) { rasterizer->SetForegroundColor(records({color}).data()); }
  // The colour stays set afterwards, and later shapes drawn without one of their own use it.
  void fill(const RectD& rect, Rgba color) {
    use(color);
    rasterizer->FillRectangle(rect);
  }
  void fill(Rgba color) { fill({0, 0, double(size_.x), double(size_.y)}, color); }

  Bytes records(const std::vector<Rgba>& colors) const { return encode(colors, true); }
  Bytes texels(const std::vector<Rgba>& colors) const { return encode(colors, false); }
  int texel_size() const { return GetSizeOfPixelInBytes(texel_format().type); }
  PixelFormat texel_format() const {
    using Type = enumPixelFormat;
    if (device_n()) return {wide() ? Type::ACMYK16 : Type::ACMYK8};
    return {wide()                                    ? Type::ARGB16
            : format_.depth_kind == DepthKind::Gamma8 ? Type::sRGBA8
                                                      : Type::ARGB8};
  }

  // Bound, unfiltered, with a texel for each pixel.
  Texture* texture(PointI size, const std::vector<Rgba>& colors) {
    Texture* made = rasterizer->CreateTextureFromPixels(
        false, size, texels(colors).data(), size.x * texel_size(), texel_format(), {}, nullptr, 0);
    EXPECT_TRUE(rasterizer->SetTextureFilters(TextureFilter::Nearest, TextureFilter::Nearest));
    // Lets texture coordinates count in pixels: in a texture two wide, x = 1 becomes 0.5.
    rasterizer->ScaleTextureTransform(1.0 / size.x, 1.0 / size.y);
    return made;
  }

  // Premultiplied, as of now.
  Rgba at(int x, int y) {
    const RectI pixel{x, y, x + 1, y + 1};
    // Painted samples need not have reached `memory` yet, so the pixel is resolved before its
    // bytes are read.
    rasterizer->Resolve(&pixel, false);
    const auto channel = [&](int i) {
      const uint8_t* bytes = &memory[(y * size_.x + x) * pixel_size()];
      // Low byte first, then rounded from 65535 down to 255. encode() writes 128 as two equal
      // bytes, 128 * 257 = 32896, and (32896 + 128) / 257 gives 128 again.
      return wide() ? (bytes[2 * i] + 256 * bytes[2 * i + 1] + 128) / 257 : bytes[i];
    };
    if (!device_n()) return {channel(2), channel(1), channel(0), channel(3)};
    // Colorants are stored as ink, so paper white is 0 and has to be inverted. Alpha follows the
    // last colorant, wherever the format's count puts it.
    return {255 - channel(0), 255 - channel(1), 255 - channel(2), channel(format_.channel_count)};
  }

  // A letter for each pixel, '?' for a colour without one, and a space between rows.
  std::string picture() {
    const std::pair<Rgba, char> letters[] = {{nothing, '_'}, {black, '.'}, {white, 'W'},
                                             {red, 'R'},     {green, 'G'}, {blue, 'B'}};
    std::string text;
    for (int y = 0; y < size_.y; ++y) {
      if (y) text += ' ';
      for (int x = 0; x < size_.x; ++x) {
        // Stands unless a letter's colour matches exactly; being off by one in a single channel is
        // enough to keep it.
        text += '?';
        for (const auto& [color, letter] : letters) {
          if (color == at(x, y)) text.back() = letter;
        }
      }
    }
    return text;
  }

 private:
  bool device_n() const { return format_.color_model != ColorModel::RGB; }
  bool wide() const { return format_.depth_kind == DepthKind::Bits16; }
  // Alpha comes on top of the colorants: seven of them at 16 bits take (7 + 1) * 2 = 16 bytes.
  int pixel_size() const { return (device_n() ? format_.channel_count + 1 : 4) * (wide() ? 2 : 1); }

  // RGB is written as blue, green, red, alpha. DeviceN gets inverted colours, a fourth colorant
  // and alpha; a record has 0 for that colorant and a closing 255, while a texel has 255 - a, so
  // that `nothing` becomes 255 four times with alpha 0.
  Bytes encode(const std::vector<Rgba>& colors, bool with_selector) const {
    Bytes bytes;
    for (const auto [r, g, b, a] : colors) {
      std::vector<int> channels{b, g, r, a};
      if (device_n()) channels = {255 - r, 255 - g, 255 - b, with_selector ? 0 : 255 - a, a};
      if (device_n() && with_selector) channels.push_back(255);
      for (int value : channels) bytes.insert(bytes.end(), wide() ? 2 : 1, uint8_t(value));
    }
    return bytes;
  }

  PointI size_;
  FrameBufferFormat format_;

 public:
  // Comes after `format_`, which its size is computed from, and before `rasterizer`, which is
  // therefore destroyed while the pixels still exist.
  Bytes memory;
  std::unique_ptr<Rasterizer> rasterizer{CreateRasterizer()};
};

// Runs the check on each of the five formats at each of the anti-aliasing levels.
template <class Check>
void for_all_formats(Check check, std::initializer_list<int> levels = {0, 4}) {
  for (const FrameBufferFormat& format : {rgb8, rgb16, rgb8g, cmyk8, inks16}) {
    for (int level : levels) {
      SCOPED_TRACE(testing::Message() << "model " << int(format.color_model) << ", depth kind "
                                      << int(format.depth_kind) << ", level " << level);
      // A fatal failure ends only this one run; the remaining formats and levels still get their
      // turn, and the trace names the one that failed.
      check(at_level(format, level));
    }
  }
}
