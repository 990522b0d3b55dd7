/*
 * Turns a pixel format into a layout, takes the memory for it and ties each sample row to its
 * depth and clip cells. Attaching keeps a fixed order: the limits are tested, all memory is taken,
 * and only then are the surface and the row table filled in. Adding colorants attaches a second
 * storage the same way and copies into it, leaving the source as it was.
 */
#include "framebuffer/storage.h"

#include <algorithm>
#include <iterator>

#include "framebuffer/sample_patterns.h"
#include "platform/channel.h"

namespace {

// With one row more than asked for: the blank one, which all rows show until they are written.
template <class Value>
bool make_plane(OwnedImage& plane, int width, int rows, Value blank) {
  if (!plane.alloc(width + plane_row_padding, rows + 1, sizeof blank)) return false;
  std::fill_n(reinterpret_cast<Value*>(plane.row(rows)), plane.width(), blank);
  return true;
}

template <class Value>
LazyRow<Value> row_of(const OwnedImage& plane, int y) {
  return {reinterpret_cast<Value*>(plane.row(plane.height() - 1)),
          reinterpret_cast<Value*>(plane.row(y))};
}

template <class Value>
void copy_row(LazyRow<Value>& to, const LazyRow<Value>& from, int width) {
  // A blank row is skipped, so `to` goes on showing its own plane's blank row; this relies on `to`
  // being unwritten.
  if (!from.blank()) std::copy_n(from.read(), width, to.write(width));
}

// Alpha comes last in a pixel, so the new colorants go in before it, each at the channel's maximum
// less alpha. Going from 4 to 6 in 8 bits at alpha 200 puts 55, 55 between the fourth colorant and
// the 200.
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
  // Whoever gets a layout then indexes sample_patterns by this level without another test.
  if (format.anti_aliasing >= std::size(sample_patterns)) return {};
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
  // The 3 is two bytes of depth and one of clip.
  const uint64_t per_pixel = sample_patterns[format.anti_aliasing].n * (pixel_size + 3);
  const uint64_t besides = (pixel_size + 1) * width + uint64_t{40} * height;
  const uint64_t pixels = uint64_t{width} * height;
  // Comparing against a quotient keeps the product from wrapping; an estimate beyond 64 bits
  // answers UINT64_MAX.
  return pixels > (UINT64_MAX - besides) / per_pixel ? UINT64_MAX : pixels * per_pixel + besides;
}

bool Storage::attach(const FrameBufferFormat& format, PointI size, void* pixels) {
  const auto layout = layout_of(format);
  if (!layout || !pixels || size.x <= 0 || size.y <= 0) return false;
  const SamplePattern& pattern = sample_patterns[format.anti_aliasing];
  const int n = pattern.n, pixel_size = layout->pixel_size();

  // Everything after this counts rows, and bytes within a row, in int.
  if (size.x > INT32_MAX / max_pixel_size - plane_row_padding || size.y > (INT32_MAX - 1) / n)
    return false;
  const int row_count = size.y * n;
  if (uint64_t(size.x) * row_count > UINT32_MAX) return false;

  samples_ = try_make<Samples>();
  if (!samples_ || !rows_.reserve(row_count) || !sample_offsets_.reserve(row_count) ||
      !make_plane(depth_plane_, size.x, row_count, farthest_depth) ||
      !make_plane(clip_plane_, size.x, row_count, uint8_t{0}) ||
      (n > 1 && !samples_->attach(size, pixel_size, n))) {
    return false;
  }

  // The image is assigned only once every allocation has succeeded, so after a failure
  // FrameBuffer::attached still answers false.
  format_ = format;
  surface_ = {*layout, samples_.get(), rows_.data(), size.x, n};
  image_.assign(pixels, size.x, size.y, size.x * pixel_size);
  if (n == 1) samples_->show(image_, pixel_size);
  for (int k = 0; k < n; ++k) {
    const uint32_t offset = pattern.offset(k);
    // How far the sample lies to the right of the pixel's centre. With n = 4, row 0 samples column
    // 1 from the right, 0.375 from the right edge; offset + 1 is 0.375 * 2^32, which gives 0.125.
    const float position = float(0.5 - (offset + 1.0) * 0x1p-32);
    for (int pixel_row = 0; pixel_row < size.y; ++pixel_row) {
      const int y = pixel_row * n + k;
      sample_offsets_[y] = offset;
      rows_[y] = {row_of<uint16_t>(depth_plane_, y), row_of<uint8_t>(clip_plane_, y), position,
                  pixel_row};
    }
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
  const int width = surface_.width, n = surface_.sub_scanline_count;
  for (int y = 0; y < image_.height() * n; ++y) {
    copy_row(grown.rows_[y].depth, rows_[y].depth, width);
    copy_row(grown.rows_[y].clip, rows_[y].clip, width);
  }
  // With one sample per pixel this is skipped: the samples are then the host's new memory, which
  // must already hold the picture.
  for (int y = 0; n > 1 && y < image_.height(); ++y) {
    grown.samples_->copy_row(y, *samples_, {0, width, y},
                             [&](void* dst, const void* src, int count) {
                               add(dst, colorants, src, surface_.layout.colorants, count);
                             });
  }
  return grown;
}
