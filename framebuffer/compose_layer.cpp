// Drawing one framebuffer's pixels into another, or into itself.

#include "framebuffer/frame_buffer.h"
#include "framebuffer/resolve.h"
#include "pipeline/blend/blend.h"

// The layer as whole pixels, after the image effects if there are any. Null without memory.
const bitmap_image_array* FrameBuffer::layer_image(const FrameBuffer& layer, const RectI& needed) {
  const Storage& source = layer.storage_;
  const bitmap_image_array* image = &source.image();
  if (layer.sub_scanline_count() > 1) {
    if (!layer_copy_.alloc(image->width(), image->height(), layout().pixel_size())) return nullptr;
    // Image effects reach beyond the rectangle that is composed.
    resolve_rect(layer_copy_, source.surface(),
                 effects_.has_image_effect() ? source.bounds() : needed,
                 layer.averages_linear_light());
    image = &layer_copy_;
  }
  return effects_.has_image_effect() ? effects_.apply(layout(), *image, background_.premultiplied)
                                     : image;
}

bool FrameBuffer::compose_layer(const RectI& rect, const FrameBuffer& layer, PointI corner,
                                BlendOp form, float opacity) {
  const int n = sub_scanline_count(), pixel_size = layout().pixel_size();
  const RectI source_rect{corner.x, corner.y, corner.x + rect.width(), corner.y + rect.height()};

  // Sample rows go straight into sample rows where they match and no effect needs an image. A
  // framebuffer that is its own layer gets no image effects.
  const bool direct =
      &layer == this || (n == layer.sub_scanline_count() && !effects_.has_image_effect());
  const bitmap_image_array* image = direct ? nullptr : layer_image(layer, source_rect);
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
    const uint8_t* source = direct ? layer.storage_.sample(corner.x, corner.y * n + row)
                                   : image->row(corner.y + row / n) + corner.x * pixel_size;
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
