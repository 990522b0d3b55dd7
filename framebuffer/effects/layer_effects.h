// The list of effects that layers pass through on their way into a framebuffer, and the images that
// these work in.
#pragma once

#include <boost/container/small_vector.hpp>

#include "framebuffer/effects/bloom.h"
#include "framebuffer/effects/blur.h"
#include "framebuffer/effects/color_transform.h"
#include "include/rasterizer_types/geometry.h"
#include "include/rasterizer_types/layer_effect.h"
#include "pipeline/pixel_layout.h"
#include "platform/owned_image.h"

class LayerEffects {
 public:
  // Keeps the records that have an effect. If one is an image effect, makes room for a layer of
  // `size`. When memory runs out, the list stays as it was.
  [[nodiscard]] bool set(LayerEffectList list, PixelLayout layout, PointI size);

  bool empty() const { return steps_.empty(); }

  // Blur, drop shadow and bloom read a pixel's neighbours, so a list with one must go through
  // `apply`.
  bool has_image_effect() const;

  // The part of a layer within `bounds` that decides what becomes of `rect`.
  RectI area_read(const RectI& rect, const RectI& bounds) const;

  // The list's colour transforms alone, on one row. `dst` and `src` are apart or the same.
  void transform_row_chain(PixelLayout layout, void* dst, const void* src, int count) const;

  // The whole list, over a copy of a layer of any size from 1 × 1; image effects exist for RGB8 and
  // DeviceN8 only. The shadow's colour is premultiplied paint. The result lasts until the next
  // change to this object, and is null when memory runs out.
  const bitmap_image_array* apply(PixelLayout layout, const bitmap_image_array& layer,
                                  const AnyPixel& shadow_color);

  void release_images() { images_ = {}; }

 private:
  struct Step {
    LayerEffect effect;
    ColorTransformRecord transform;
  };
  using Steps = boost::container::small_vector<Step, 2>;

  struct Images {
    OwnedImage effect_image, blur_scratch;
    BlurBuffers blur;
    BloomBuffers bloom;
  };

  bool make_room(const Steps& steps, PixelLayout layout, PointI size);
  void run_image_effect(const LayerEffect& effect, PixelLayout layout,
                        const AnyPixel& shadow_color) const;

  Steps steps_;
  Images images_;
};
