// Attaching memory, and colours on their way into the library and out of it.
#include "image.h"

#include <cmath>
#include <fstream>
#include <iterator>
#include <stdexcept>

#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>

namespace {

// Ties pixel memory to a rasterizer and converts colours between Color and the bytes of each
// format. On the way in, records writes them for clearing, painting, gradients and computed
// images; on the way out, color_at reads them back for to_rgb8 and write_png. Those two call
// Resolve first, since with anti-aliasing the memory lags behind the drawing. The rasterizer keeps
// working on the buffer of pixels_, so that vector must not be resized after the constructor.
constexpr PixelFormat argb8{enumPixelFormat::ARGB8};

bool has_inks(FrameBufferFormat format) { return format.color_model != ColorModel::RGB; }
// Alpha is one more channel after the inks: with four inks in 16 bits a pixel takes 5 * 2 = 10
// bytes.
int channels(FrameBufferFormat format) { return has_inks(format) ? format.channel_count + 1 : 4; }
int channel_size(FrameBufferFormat format) {
  return format.depth_kind == DepthKind::Bits16 ? 2 : 1;
}

// Channel(-1) is the largest value, 255 or 65535. Clamping first keeps colours outside 0 to 1 from
// wrapping round; 0.5 becomes 128 in 8 bits.
template <class Channel>
Channel to_channel(double value) {
  return Channel(std::lround(std::clamp(value, 0.0, 1.0) * Channel(-1)));
}

template <class Channel>
void append_record(std::vector<uint8_t>& bytes, Color c, bool as_inks) {
  const auto append = [&](const auto& record) {
    const uint8_t* first = reinterpret_cast<const uint8_t*>(&record);
    std::copy_n(first, sizeof record, std::back_inserter(bytes));
  };
  const auto to = to_channel<Channel>;
  if (!as_inks) return append(T_Pixel_ARGB<Channel>{to(c.b), to(c.g), to(c.r), to(c.a)});
  // The brightest channel sets the black, and the inks make up the difference: (0.5, 0.25, 0)
  // becomes inks 0, 0.5 and 1 with black 0.5. For pure black, light is 0, and the test below
  // avoids dividing by it. color_at undoes this.
  const double light = std::max({c.r, c.g, c.b});  // Black ink takes away the rest.
  const auto ink = [&](double value) { return to(light > 0 ? 1 - value / light : 0); };
  append(DeviceNColor<Channel>{
      {ink(c.r), ink(c.g), ink(c.b), to(1 - light)}, to(c.a), process_selector});
}

Color premultiplied(Color c) { return {c.r * c.a, c.g * c.a, c.b * c.a, c.a}; }

}  // namespace

Image::Image(PointI size, FrameBufferFormat format)
    : size_(size),
      format_(format),
      pixels_(size.x * size.y * channels(format) * channel_size(format)) {
  // The same exception stands for a rasterizer that couldn't be made and for a format or size that
  // Attach refuses.
  if (!rasterizer_ || !rasterizer_->Attach(pixels_.data(), size, format)) throw std::bad_alloc();
  rasterizer_->SetDrawingMode(DrawingMode::ClipMaskMode);
  rasterizer_->ResetClipMask(ClipReset::Everything);  // Attach leaves the clip region empty.
  rasterizer_->SetDrawingMode(DrawingMode::PaintMode);
  rasterizer_->SetSnapToPixel(false);
  clear({});
}

Image::Image(PointI size, const std::function<Color(double, double)>& color_of)
    : Image(size, rgb8_level0) {
  std::vector<Color> colors;
  for (int y = 0; y < size.y; ++y)
    for (int x = 0; x < size.x; ++x)
      colors.push_back(premultiplied(color_of((x + 0.5) / size.x, (y + 0.5) / size.y)));
  // Written into the existing buffer, whose address the rasterizer holds. The delegated
  // constructor has cleared it by now, so the colours aren't wiped afterwards.
  std::copy_n(records(colors).begin(), pixels_.size(), pixels_.begin());
}

std::vector<uint8_t> Image::records(const std::vector<Color>& colors) const {
  const auto add = channel_size(format_) == 2 ? append_record<uint16_t> : append_record<uint8_t>;
  std::vector<uint8_t> bytes;
  for (Color color : colors) add(bytes, color, has_inks(format_));
  return bytes;
}

void Image::clear(Color color) { rasterizer_->Clear(records({color}).data()); }

void Image::set_color(Color color) {
  rasterizer_->BindTexture(nullptr);
  rasterizer_->SetForegroundColor(records({color}).data());
}

void Image::set_texture(const Image& texels) {
  // Takes the memory of `texels` as it stands, without the Resolve that draw_image calls, and at 4
  // bytes a texel.
  rasterizer_->CreateTextureFromPixels(false, texels.size_, texels.pixels_.data(),
                                       4 * texels.size_.x, argb8, argb8, nullptr, 0);
  rasterizer_->SetTextureFilters(TextureFilter::Bilinear, TextureFilter::Bilinear);
}

void Image::set_radial_gradient(PointD centre, double radius, const std::vector<Color>& ramp) {
  std::vector<Color> texels;
  for (Color color : ramp) texels.push_back(premultiplied(color));
  const float focus = 0;
  rasterizer_->CreateGradientTexture(GradientMode::Radial, &focus, argb8, records(texels).data(),
                                     int(texels.size()));
  // A point is to be moved first and scaled second, so that the centre comes to 0 and the rim to
  // 1: with centre 100 and radius 50, x = 150 gives 1. The radius can't be 0.
  rasterizer_->ScaleTextureTransform(1 / radius, 1 / radius);
  rasterizer_->TranslateTextureTransform(-centre.x, -centre.y);
}

void Image::draw_layer(const Image& layer, PointI position,
                       const std::vector<LayerEffect>& effects) {
  rasterizer_->SetPixelSource(layer.rasterizer_.get());
  rasterizer_->SetLayerEffects({effects.data(), effects.size()});
  rasterizer_->DrawPixelSource(position, {0, 0, layer.size_.x, layer.size_.y}, BlendOp::source_over,
                               1);
}

void Image::draw_image(Image& source, const RectI& from, const RectD& to) {
  source->Resolve(nullptr, false);  // Until then the samples are the library's own.
  rasterizer_->DrawImage(to, from, source.size_, source.pixels_.data(), 4 * source.size_.x, true,
                         argb8, argb8, nullptr, 0);
}

Color Image::color_at(int pixel) const {
  // Sixteen-bit channels are read low byte first. RGB pixels lie in memory as blue, green, red,
  // alpha, hence the reversed indices below; alpha is left out, as the image counts as opaque.
  const auto channel = [&](int i) {
    const uint8_t* bytes = &pixels_[(pixel * channels(format_) + i) * channel_size(format_)];
    return channel_size(format_) == 2 ? (bytes[0] + 256 * bytes[1]) / 65535.0 : bytes[0] / 255.0;
  };
  if (!has_inks(format_)) return {channel(2), channel(1), channel(0), 1};
  const auto light = [&](int ink) { return (1 - channel(ink)) * (1 - channel(3)); };
  return {light(0), light(1), light(2), 1};
}

Image Image::to_rgb8() {
  rasterizer_->Resolve(nullptr, false);
  // u and v come from pixel centres, so u * size_.x is x + 0.5, and cutting it to an integer gives
  // x even after rounding errors.
  return Image(size_, [&](double u, double v) {
    return color_at(int(v * size_.y) * size_.x + int(u * size_.x));
  });
}

void Image::write_png(const std::string& path) {
  rasterizer_->Resolve(nullptr, false);
  std::vector<uint8_t> bytes;
  for (int pixel = 0; pixel < size_.x * size_.y; ++pixel) {
    const Color color = color_at(pixel);
    for (double value : {color.r, color.g, color.b}) bytes.push_back(to_channel<uint8_t>(value));
  }
  std::ofstream file(path, std::ios::binary);
  const auto write = [](void* stream, void* data, int size) {
    static_cast<std::ofstream*>(stream)->write(static_cast<char*>(data), size);
  };
  // A file that couldn't be opened is noticed here too: the stream is then in a failed state, and
  // flush reports it.
  if (!stbi_write_png_to_func(write, &file, size_.x, size_.y, 3, bytes.data(), 0) || !file.flush())
    throw std::runtime_error("Can't write " + path);
}
