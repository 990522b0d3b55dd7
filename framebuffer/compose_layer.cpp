// Drawing one framebuffer's pixels into another, or into itself.

#include "framebuffer/frame_buffer.h"
#include "framebuffer/resolve.h"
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
    resolve_rect(layer_copy_, source.surface(), read, layer.averages_linear_light());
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

  // Sample rows go straight into sample rows where they match and no effect needs an image. A
  // framebuffer that is its own layer gets no image effects.
  const bool direct =
      &layer == this || (n == layer.sub_scanline_count() && !effects_.has_image_effect());
  const auto image = direct ? std::nullopt : layer_image(layer, source_rect);
  if (!direct && !image) return false;

  // A row passes through a buffer to have its colours transformed, or not to be overwritten while
  // it is read.
  const bool overlap = direct && !intersect_rect(rect, source_rect).empty();
  const bool transformed = !effects_.empty() && (direct || !effects_.has_image_effect());
  const bool buffered = transformed || (overlap && rect.y0 == corner.y && rect.x0 != corner.x);
  if (buffered && !layer_row_.reserve(rect.width() * pixel_size)) return false;

  const LayerBlendFn blend_layer_row = layer_blend_for(layout().kind, form);
  const bool upwards = overlap && rect.y0 > corner.y;
  const int row_count = rect.height() * n;
  const uint8_t* in_buffer = nullptr;
  for (int step = 0; step < row_count; ++step) {
    const int row = upwards ? row_count - 1 - step : step;
    const uint8_t* source =
        direct ? layer.storage_.sample(corner.x, corner.y * n + row) : image->row(row / n);
    for (const Span& run : pipeline_.test_span({rect.x0, rect.x1, rect.y0 * n + row})) {
      if (buffered && std::exchange(in_buffer, source) != source) {
        effects_.transform_row_chain(layout(), layer_row_.data(), source, rect.width());
      }
      blend_layer_row(layout().colorants, storage_.sample(run.x0, run.y),
                      (buffered ? layer_row_.data() : source) + (run.x0 - rect.x0) * pixel_size,
                      run.x1 - run.x0, opacity);
    }
  }
  return true;
}
