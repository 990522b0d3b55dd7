/*
 * Draws part of a host's image through an affine transform, with the image as the texture of a
 * filled rectangle. Draw() turns down what can't be sampled, then takes one of two ways: pixel for
 * pixel where the image lands on whole pixels at its own size, or filtered through a matrix for
 * all else. Both open a window first, which settles where the pixels are read from, and only then
 * set up a texture on it. The buffers are members that the next image reuses, so a window holds
 * only until another is opened.
 */
#include "rasterizer/images.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "include/rasterizer.h"
#include "platform/assertion.h"
#include "rasterizer/scan/convex.h"
#include "rasterizer/texture_stages.h"
#include "rasterizer/transforms.h"

namespace {

RectD to_double(const RectI& r) { return {double(r.x0), double(r.y0), double(r.x1), double(r.y1)}; }
RectI bounds(const HostImage& image) { return {0, 0, image.size.x, image.size.y}; }

// Ties to even. SSE2 has no instruction for it, and the library's function costs a call.
double nearest_whole(double v) {
  // Adding 1.5 * 2^52 leaves no bits for a fraction, so the sum itself is rounded: 2.5 gives 2 and
  // 3.5 gives 4. Below 2^51 the sum stays between 2^52 and 2^53, where doubles are 1 apart. The
  // compiler mustn't be allowed to cancel the two constants.
  return std::abs(v) < 0x1p51 ? (v + 0x1.8p52) - 0x1.8p52 : std::nearbyint(v);
}

// Where the corners land, to the nearest sixteenth of a pixel.
RectD placed(const Affine& axis_aligned, const RectD& dst) {
  // 10.03 becomes 10 and 10.04 becomes 10.0625, so a small error in the transform doesn't keep an
  // image off the grid.
  const auto rounded = [](double v) { return nearest_whole(v * 16) / 16; };
  const PointD p = axis_aligned({dst.x0, dst.y0}), q = axis_aligned({dst.x1, dst.y1});
  return {rounded(p.x), rounded(p.y), rounded(q.x), rounded(q.y)};
}

// The pixels that the image falls on, if each of them gets just one of its own.
std::optional<RectD> one_to_one(const Affine& m, const RectD& dst, const RectI& src) {
  if (!m.axis_aligned()) return {};
  const RectD r = placed(m, dst);
  // One corner is enough, since equal whole sizes put the other on the grid too. A flipped image
  // has a negative size, which differs from that of `src`, and is resampled.
  if (r.x0 != nearest_whole(r.x0) || r.y0 != nearest_whole(r.y0) ||
      r.size() != to_double(src).size())
    return {};
  return r;
}

// Whether the transform shrinks to less than half. A flipped destination has a negative size, which
// may count as that too.
bool minifies(const Affine& m, const RectD& dst) {
  if (!m.axis_aligned()) {
    const PointD corner = m({dst.x0, dst.y0});
    const PointD down = m({dst.x0, dst.y1}) - corner, across = m({dst.x1, dst.y0}) - corner;
    // The cross product of two edges is the area they span. A quarter of the area is half of each
    // side: a turn with a scale of 0.4 gives 0.16 and counts.
    return std::abs(across.x * down.y - across.y * down.x) / (dst.width() * dst.height()) < 0.25;
  }
  const RectD r = placed(m, dst);
  return r.width() / dst.width() < 0.5 || r.height() / dst.height() < 0.5;
}

bool out_of_sight(const Affine& m, const RectD& dst, const RectI& clip) {
  const PointD p = m({dst.x0, dst.y0}), q = m({dst.x1, dst.y0}), r = m({dst.x0, dst.y1}),
               s = m({dst.x1, dst.y1});
  const auto [x0, x1] = std::minmax({p.x, q.x, r.x, s.x});
  const auto [y0, y1] = std::minmax({p.y, q.y, r.y, s.y});
  return intersect_rect({x0, y0, x1, y1}, to_double(clip)).empty();
}

// Gives the filters the image's pixels around the edge, where the size limit allows.
void add_margin(int& low, int& high, int image_side) {
  constexpr int margin = 8;
  const int before = std::min(margin, low), after = std::min(margin, image_side - high);
  // Both sides grow or neither does. Columns 3 to 100 of a wide image become 0 to 108, but a width
  // of 8180 with room on both sides would make 8196 and stays as it is.
  if (high - low + before + after > max_image_dimension) return;
  low -= before;
  high += after;
}

void fill_with(Canvas& canvas, Texture_SW& texture, const Affine& user_transform,
               const RectD& rect) {
  texture.min_filter = canvas.state().image_min_filter;
  texture.mag_filter = canvas.state().image_mag_filter;
  texture.wrap_u = texture.wrap_v = WrapMode::Clamp;
  // The filters and wrap modes have just changed, and the matrix in the caller, so what the
  // texture worked out from the old ones mustn't be used.
  texture.setup_valid = false;
  canvas.DrawFrom(texture,
                  [&] { FillRectangle(canvas.target(), canvas.to_device(user_transform), rect); });
}

}  // namespace

bool ImageDrawer::Draw(Canvas& canvas, const Affine& user_transform, const RectD& dst,
                       const RectI& src, const HostImage& image) {
  if (canvas.state().drawing_mode == DrawingMode::ClipMaskMode) return false;
  const auto [width, height] = to_double(src).size();
  if (!VERIFY(width != 0 && height != 0,
              "Rasterizer.DrawImage : source width and/or height == 0") ||
      !VERIFY(width <= max_image_dimension && height <= max_image_dimension,
              "Rasterizer.DrawImage : source width and/or height > 8192")) {
    return false;
  }
  if (src.empty() || image.size.x < 0 || image.size.y < 0 || !image.source.pixels) return false;
  if (image.source.lacks_palette()) return false;
  if (!SamplesFit(image.source.format, canvas.framebuffer().layout())) return false;
  if (intersect_rect(src, bounds(image)).empty()) return true;

  const std::optional<RectD> on_grid = one_to_one(user_transform, dst, src);
  return on_grid ? draw_one_to_one(canvas, *on_grid, src, image)
                 : draw_resampled(canvas, user_transform, dst, src, image);
}

bool ImageDrawer::draw_one_to_one(Canvas& canvas, const RectD& on_grid, const RectI& src,
                                  const HostImage& image) {
  // From a pixel of the image to one of the canvas: with `src` at 20 and the grid at 100, dx is
  // 80. If the clip starts at 105, `shown` does too, and `left` is 25.
  const double dx = on_grid.x0 - src.x0, dy = on_grid.y0 - src.y0;
  const RectI inside = intersect_rect(src, bounds(image));
  const RectD shown =
      intersect_rect(RectD{inside.x0 + dx, inside.y0 + dy, inside.x1 + dx, inside.y1 + dy},
                     to_double(canvas.state().user_clip_rect));
  if (shown.empty()) return true;

  const RectI pixels{int(shown.x0), int(shown.y0), int(shown.x1), int(shown.y1)};
  const int left = int(shown.x0 - dx), top = int(shown.y0 - dy);
  Window window;
  if (!open_window(window, image, {left, top, left + pixels.width(), top + pixels.height()}))
    return false;
  // What to add to a canvas pixel to find its texel: 25 - 105 = -80, or -105 if the pixels were
  // copied and the window starts at 0. Hence it is worked out after open_window().
  const PointI origin{window.rect.x0 - pixels.x0, window.rect.y0 - pixels.y0};
  Texture_SW* texture = refer_to(window, &origin);
  if (texture) canvas.DrawFrom(*texture, [&] { canvas.pipeline().draw_rect(pixels); });
  return texture;
}

bool ImageDrawer::draw_resampled(Canvas& canvas, const Affine& user_transform, const RectD& dst,
                                 const RectI& src, const HostImage& image) {
  if (out_of_sight(user_transform, dst, canvas.state().user_clip_rect)) return true;
  const RectI inside = intersect_rect(src, bounds(image));
  RectI sampling_rect = inside;
  add_margin(sampling_rect.x0, sampling_rect.x1, image.size.x);
  add_margin(sampling_rect.y0, sampling_rect.y1, image.size.y);
  Window window;
  if (!open_window(window, image, sampling_rect)) return false;

  // Coordinates run from 0 to 1 in a texture with mip levels, and count pixels in one that refers
  // to the image.
  Texture_SW* texture = minifies(user_transform, dst) ? upload_with_mip_levels(window) : nullptr;
  const PointI unit = texture ? sampling_rect.size() : PointI{1, 1};
  if (!texture) texture = refer_to(window, nullptr);
  if (!texture) return false;

  const double kx = dst.width() / src.width(), ky = dst.height() / src.height();
  Affine texture_to_pixels = user_transform;
  // Texel 0 is the corner of `sampling_rect`, margin included, whether or not the pixels were
  // copied, so the offset comes from there and not from `window.rect`.
  PostMultiplyMatrix(texture_to_pixels,
                     {kx * unit.x, 0, kx * (sampling_rect.x0 - src.x0) + dst.x0, 0, ky * unit.y,
                      ky * (sampling_rect.y0 - src.y0) + dst.y0});
  texture->user_matrix = Inverse(texture_to_pixels);
  // Only what lies inside the image is filled, not the margin. With `src` from -10 to 90 shown at
  // 0 to 50, kx is 0.5 and the fill starts at 5.
  fill_with(canvas, *texture, user_transform,
            {dst.x0 + kx * (inside.x0 - src.x0), dst.y0 + ky * (inside.y0 - src.y0),
             dst.x1 + kx * (inside.x1 - src.x1), dst.y1 + ky * (inside.y1 - src.y1)});
  return true;
}

bool ImageDrawer::open_window(Window& window, const HostImage& image, const RectI& sampling_rect) {
  window = {image.source, sampling_rect};
  SourceImage& source = window.source;
  if (image.premultiplied) return true;

  // For an indexed image only the palette is converted, as a single row; the indexes stay where
  // they are, and so does `rect`.
  if (source.format_of_pixels().indexed()) {
    source.palette_count = std::min(source.palette_count, 65536);  // No index reaches further.
    if (!palette_.Alloc(source.format.type, {source.palette_count, 1})) return false;
    palette_.Copy(source.palette, 0, {0, 0, source.palette_count, 1});
    source.palette = palette_.image().data();
  } else if (source.format_of_pixels() == source.format) {  // The texture refuses any other.
    if (!temp_image_.Alloc(source.format.type, sampling_rect.size())) return false;
    temp_image_.Copy(source.pixels, source.stride, sampling_rect);
    source.pixels = temp_image_.image().data();
    source.stride = temp_image_.image().stride();
    window.rect = {0, 0, sampling_rect.width(), sampling_rect.height()};
  }
  return true;
}

Texture_SW* ImageDrawer::refer_to(const Window& window, const PointI* origin) {
  const PixelFormat format = window.source.format;
  if (!image_texture_ || image_texture_->pixel_format.type != format.type)
    image_texture_ = CreateImageTexture(format);
  return image_texture_ && image_texture_->InitImage(window.rect, origin, window.source)
             ? image_texture_.get()
             : nullptr;
}

// Null if that fails: the image can still be drawn, only less smoothly.
Texture_SW* ImageDrawer::upload_with_mip_levels(const Window& window) {
  const RectI& rect = window.rect;
  auto& texture = mip_image_texture_;
  if (!texture || texture->pixel_format != window.source.format)
    texture = CreateTextureForFormat(rect.size(), window.source.format, true);

  const SourceImage block = window.source.starting_at({rect.x0, rect.y0});
  return texture && texture->SetSize(rect.size()) && texture->SetSubImage({}, rect.size(), block)
             ? texture.get()
             : nullptr;
}
