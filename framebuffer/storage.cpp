#include "framebuffer/storage.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/channel.h"

namespace {

// A pixel is cut into n rows and n columns, and each row samples the middle of another column.
struct SamplePattern {
  int n;
  uint8_t columns[10];  // Counted from the right.

  // The largest 32-bit fraction below the sample's distance from the pixel's right edge.
  uint32_t offset(int row) const {
    return uint32_t(((uint64_t(2 * columns[row] + 1) << 32) - 1) / (2 * n));
  }
};

constexpr SamplePattern patterns[] = {
    {1, {0}},
    {2, {0, 1}},
    {4, {1, 3, 0, 2}},
    {6, {3, 1, 5, 2, 4, 0}},
    {10, {5, 8, 1, 4, 9, 6, 3, 0, 7, 2}},
};

// Lets whole registers run over a row's end. It also keeps a pixel's sample rows from competing
// for one cache set when the width is a power of two.
constexpr int row_padding = 32;

bool make_plane(OwnedImage& plane, int width, int rows, int value_size, uint8_t fill) {
  if (!plane.alloc(width + row_padding, rows, value_size)) return false;
  std::memset(plane.data(), fill, plane.stride() * rows);
  return true;
}

template <class Channel>
void add_bare_colorants(void* dst, int new_count, const void* src, int old_count, int width) {
  auto* out = static_cast<Channel*>(dst);
  auto* in = static_cast<const Channel*>(src);
  for (int x = 0; x < width; ++x, in += old_count + 1) {
    const Channel alpha = in[old_count];
    out = std::copy_n(in, old_count, out);
    out = std::fill_n(out, new_count - old_count, Channel(channel_max<Channel> - alpha));
    *out++ = alpha;
  }
}

}  // namespace

std::optional<PixelLayout> layout_of(const FrameBufferFormat& format) {
  if (format.anti_aliasing >= std::size(patterns)) return {};
  if (format.color_model == ColorModel::RGB) {
    if (format.depth_kind == DepthKind::Bits8) return PixelLayout{PixelKind::RGB8};
    if (format.depth_kind == DepthKind::Bits16) return PixelLayout{PixelKind::RGB16};
    if (format.depth_kind == DepthKind::Gamma8) return PixelLayout{PixelKind::RGB8g};
  }
  const int colorants = format.channel_count;
  if (int(format.color_model) % 2 == 0 || colorants < min_colorants || colorants > max_colorants)
    return {};
  if (format.depth_kind == DepthKind::Bits8) return PixelLayout{PixelKind::DeviceN8, colorants};
  if (format.depth_kind == DepthKind::Bits16) return PixelLayout{PixelKind::DeviceN16, colorants};
  return {};
}

uint64_t estimate_memory_size(const FrameBufferFormat& format, uint32_t width, uint32_t height) {
  const auto layout = layout_of(format);
  if (!layout) return 0;
  const uint64_t pixel_size = layout->pixel_size();
  const uint64_t per_pixel = patterns[format.anti_aliasing].n * (pixel_size + 3);
  const uint64_t besides = (pixel_size + 1) * width + uint64_t{40} * height;
  const uint64_t pixels = uint64_t{width} * height;
  return pixels > (UINT64_MAX - besides) / per_pixel ? UINT64_MAX : pixels * per_pixel + besides;
}

bool Storage::attach(const FrameBufferFormat& format, PointI size, void* pixels) {
  const auto layout = layout_of(format);
  if (!layout || !pixels || size.x <= 0 || size.y <= 0) return false;
  const SamplePattern& pattern = patterns[format.anti_aliasing];
  const int n = pattern.n, pixel_size = layout->pixel_size();

  // Everything after this counts rows, and bytes within a row, in int.
  if (size.x > INT32_MAX / max_pixel_size - row_padding || size.y > INT32_MAX / n) return false;
  const int row_count = size.y * n;
  if (uint64_t(size.x) * row_count > UINT32_MAX) return false;

  if (!rows_.reserve(row_count) || !sample_offsets_.reserve(row_count) ||
      !make_plane(depth_plane_, size.x, row_count, sizeof(uint16_t), uint8_t(farthest_depth)) ||
      !make_plane(clip_plane_, size.x, row_count, sizeof(uint8_t), 0) ||
      (n > 1 && !make_plane(sample_plane_, size.x, row_count, pixel_size, 0))) {
    return false;
  }
  format_ = format;
  surface_ = {*layout, rows_.data(), size.x, n};
  image_.assign(pixels, size.x, size.y, size.x * pixel_size);
  for (int y = 0; y < row_count; ++y) {
    sample_offsets_[y] = pattern.offset(y % n);
    rows_[y] = {reinterpret_cast<uint16_t*>(depth_plane_.row(y)), clip_plane_.row(y),
                n > 1 ? sample_plane_.row(y) : image_.row(y),
                float(0.5 - (sample_offsets_[y] + 1.0) * 0x1p-32), y / n};
  }
  return true;
}

std::optional<Storage> Storage::with_colorants(int colorants, void* pixels) const {
  FrameBufferFormat format = format_;
  format.channel_count = uint8_t(colorants);
  Storage grown;
  if (!grown.attach(format, image_.size(), pixels)) return {};

  const auto add = surface_.layout.channel_size() == 1 ? add_bare_colorants<uint8_t>
                                                       : add_bare_colorants<uint16_t>;
  for (int y = 0; y < clip_plane_.height(); ++y) {
    const SubScanlineRow &from = rows_[y], &to = grown.rows_[y];
    std::copy_n(from.depth, surface_.width, to.depth);
    std::copy_n(from.clip, surface_.width, to.clip);
    if (format.anti_aliasing)
      add(to.pixels, colorants, from.pixels, surface_.layout.colorants, surface_.width);
  }
  return grown;
}
