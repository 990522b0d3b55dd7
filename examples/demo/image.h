// What every host begins with: pixel memory, and a rasterizer attached to it.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include <rasterizer.h>
#include "color.h"

constexpr double pi = 3.14159265358979323846;

// Without anti-aliasing the library draws right into the host's memory, and keeps no samples.
constexpr FrameBufferFormat rgb8_level0{ColorModel::RGB, DepthKind::Bits8, 0};
// The five formats, at level 4.
constexpr FrameBufferFormat rgb8{ColorModel::RGB, DepthKind::Bits8, 4};
constexpr FrameBufferFormat rgb8g{ColorModel::RGB, DepthKind::Gamma8, 4};
constexpr FrameBufferFormat rgb16{ColorModel::RGB, DepthKind::Bits16, 4};
constexpr FrameBufferFormat cmyk8{ColorModel::DeviceNProcess, DepthKind::Bits8, 4, 4};
constexpr FrameBufferFormat cmyk16{ColorModel::DeviceNProcess, DepthKind::Bits16, 4, 4};

class Image {
 public:
  // Transparent, and ready to be painted everywhere.
  explicit Image(PointI size, FrameBufferFormat format = rgb8);
  // RGB8, computed pixel by pixel; u and v run from 0 to 1.
  Image(PointI size, const std::function<Color(double u, double v)>& color_of);

  // image->FillCircle(...) is a call of the library; image.set_color(...) is one of ours.
  Rasterizer* operator->() { return rasterizer_.get(); }
  PointI size() const { return size_; }
  RectD bounds() const { return {0, 0, double(size_.x), double(size_.y)}; }

  // The colours as the library takes them in this image's format.
  std::vector<uint8_t> records(const std::vector<Color>& colors) const;
  void clear(Color color);
  void set_color(Color color);

  // RGB8 only. Shapes are painted with the texture until the next set_color.
  void set_texture(const Image& texels);
  void set_radial_gradient(PointD centre, double radius, const std::vector<Color>& ramp);

  void draw_layer(const Image& layer, PointI position,
                  const std::vector<LayerEffect>& effects = {});
  // Both images are RGB8.
  void draw_image(Image& source, const RectI& from, const RectD& to);

  // Of an opaque image: what a screen shows of its pixels, or what its inks leave of white paper.
  Image to_rgb8();
  void write_png(const std::string& path);

 private:
  Color color_at(int pixel) const;

  PointI size_;
  FrameBufferFormat format_;
  std::vector<uint8_t> pixels_;
  std::unique_ptr<Rasterizer> rasterizer_{CreateRasterizer()};
};
