// Drawing one framebuffer's pixels into another, or into itself.

#include "framebuffer/frame_buffer.h"
#include "pipeline/blend/blend.h"

// A part of the layer as whole pixels, after the image effects if there are any. Nothing when
// memory runs out.
std::optional<bitmap_image_array> FrameBuffer::layer_image(const FrameBuffer& layer,
                                                           const RectI& rect) {
  const Storage& source = layer.storage_;
  const int pixel_size = layout().pixel_size();
  const RectI read = effects_.area_read(rect, source.bounds());
  const bitmap_image_array* pixels = &source.image();
  if (layer.sub_scanline_count() > 1) {
    if (!layer_copy_.alloc(pixels->width(), pixels->height(), pixel_size)) return {};
    resolve_rect(layer_copy_, source.surface(), read, layer.average());
    pixels = &layer_copy_;
  }
  if (!effects_.has_image_effect()) return pixels->part(rect, pixel_size);

  pixels = effects_.apply(layout(), pixels->part(read, pixel_size), background_.premultiplied);
  if (!pixels) return {};
  return pixels->part({rect.x0 - read.x0, rect.y0 - read.y0, rect.x1 - read.x0, rect.y1 - read.y0},
                      pixel_size);
}

bool FrameBuffer::compose_layer(const RectI& rect, const FrameBuffer& layer, PointI corner,
                                BlendOp form, float opacity) {
  const int n = sub_scanline_count(), pixel_size = layout().pixel_size();
  const RectI source_rect{corner.x, corner.y, corner.x + rect.width(), corner.y + rect.height()};

  // Samples go straight into samples where they match and no effect needs an image. A
  // framebuffer that is its own layer gets no image effects.
  const bool direct =
      &layer == this || (n == layer.sub_scanline_count() && !effects_.has_image_effect());
  const Samples* source = &layer.samples();
  Samples whole_pixels;
  if (!direct) {
    const auto image = layer_image(layer, source_rect);
    if (!image) return false;
    whole_pixels.show(*image, pixel_size);
    source = &whole_pixels;
    corner = {};
  }

  // A row passes through a buffer to have its colours transformed, or not to be overwritten while
  // it is read.
  const bool overlap = direct && !intersect_rect(rect, source_rect).empty();
  const bool transformed = !effects_.empty() && (direct || !effects_.has_image_effect());
  // A blend can work exactly in place, but not with anti-aliasing: spreading a pixel or giving its
  // cell back would change the layer while it is read.
  const bool in_the_way =
      overlap && rect.y0 == corner.y && (rect.x0 != corner.x || (&layer == this && n > 1));
  const bool buffered = transformed || in_the_way;
  const int width = rect.width();
  if (buffered && !layer_row_.attach({width, 1}, pixel_size, direct ? n : 1)) return false;
  const auto transform = [&](void* dst, const void* src, int count) {
    effects_.transform_row_chain(layout(), dst, src, count);
  };

  BlendContext context;
  context.colorants = layout().colorants;
  context.opacity = opacity;
  Stroke stroke{{layer_blend_for(layout().kind, form)}, &context, {}, form == BlendOp::copy};
  const bool upwards = overlap && rect.y0 > corner.y;
  for (int step = 0; step < rect.height(); ++step) {
    const int row = upwards ? rect.height() - 1 - step : step, y = rect.y0 + row;
    const PointI from = corner + PointI{0, row};
    if (buffered) layer_row_.copy_row(0, *source, {from.x, from.x + width, from.y}, transform);
    stroke.paint_from(buffered ? layer_row_ : *source,
                      (buffered ? PointI{} : from) - PointI{rect.x0, y});
    pipeline_.draw_layer({rect.x0, y, rect.x1, y + 1}, stroke);
  }
  return true;
}
