/*
 * Draws masks and layers without the user transform. place() cuts each block to the user clip
 * rectangle and tells how far into the block the visible part starts; the callers advance their
 * source by that much and hand the rest to the pipeline or the framebuffer. A block that is wholly
 * cut away counts as drawn.
 */
#include "rasterizer/masks_and_layers.h"

#include <algorithm>

#include "platform/enum_range.h"

namespace {

// The part of a block that is visible, and how far into the block it starts.
struct Placement {
  RectI area;
  PointI offset;
};

Placement place(const Canvas& canvas, int64_t x, int64_t y, PointI size) {
  const RectI& clip = canvas.state().user_clip_rect;
  // In 64 bits, as position plus size may pass the range of an int; the clipped result fits again.
  const auto r =
      intersect_rect<int64_t>({x, y, x + size.x, y + size.y}, {clip.x0, clip.y0, clip.x1, clip.y1});
  if (r.empty()) return {};
  return {{int(r.x0), int(r.y0), int(r.x1), int(r.y1)}, {int(r.x0 - x), int(r.y0 - y)}};
}

}  // namespace

bool DrawMonochromeBitmap(Canvas& canvas, PointI position, PointI size, const uint8_t* bits,
                          ptrdiff_t stride) {
  const auto [area, offset] = place(canvas, position.x, position.y, size);
  if (area.empty()) return true;
  // An offset of 19 pixels skips 2 bytes and leaves 3 bits to skip.
  canvas.pipeline().draw_bit_mask(
      {area, bits + offset.y * stride + offset.x / 8, offset.x % 8, stride});
  return true;
}

bool DrawCoverageBitmap(Canvas& canvas, PointI position, PointI size, const uint8_t* coverage,
                        ptrdiff_t stride) {
  if (canvas.state().drawing_mode == DrawingMode::ClipMaskMode) return false;
  const auto [area, offset] = place(canvas, position.x, position.y, size);
  if (area.empty()) return true;
  canvas.pipeline().draw_coverage_mask({area, coverage + offset.y * stride + offset.x, stride});
  return true;
}

bool IsLayerFor(const FrameBuffer& layer, const FrameBuffer& framebuffer) {
  return layer.attached() && layer.layout() == framebuffer.layout() &&
         layer.storage().format().color_model == framebuffer.storage().format().color_model;
}

bool DrawLayer(Canvas& canvas, const FrameBuffer& layer, PointI position, const RectI& source_rect,
               BlendOp form, float opacity) {
  // The layer may have been attached anew or given more colorants since it was chosen.
  if (canvas.state().drawing_mode == DrawingMode::ClipMaskMode ||
      !is_up_to(form, BlendOp::vivid_light) || !IsLayerFor(layer, canvas.framebuffer())) {
    return false;
  }
  const RectI inside = intersect_rect(source_rect, layer.storage().bounds());
  // Where the layer doesn't reach, the block moves along: with `source_rect` from -5, it starts 5
  // pixels right of `position`.
  const auto [area, offset] =
      place(canvas, int64_t{position.x} + inside.x0 - source_rect.x0,
            int64_t{position.y} + inside.y0 - source_rect.y0, inside.size());
  if (area.empty()) return true;
  canvas.BringUpToDate();
  // An opacity that is NaN fails the comparison and counts as 0.
  return canvas.framebuffer().compose_layer(area, layer, PointI{inside.x0, inside.y0} + offset,
                                            form, opacity > 0 ? std::min(opacity, 1.0f) : 0);
}
