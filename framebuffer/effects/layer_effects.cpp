// The effect list. Every effect works in place, so the chain is one copy of the layer.
#include "framebuffer/effects/layer_effects.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "framebuffer/effects/drop_shadow.h"
#include "platform/memory.h"

namespace {

// Decides what `set` keeps. A type that is neither a case here nor a colour transform is dropped,
// and `run_image_effect` relies on that: what is neither blur nor shadow must be bloom.
bool has_effect(const LayerEffect& effect) {
  switch (effect.type) {
    case LayerEffectType::GaussianBlur: return is_gaussian_blur_valid(effect.amount);
    // Kept even when its blur is not valid: `drop_shadow` then skips only the blur and still draws
    // the moved alpha.
    case LayerEffectType::DropShadow: return true;
    case LayerEffectType::Bloom:
      return !(effect.bloom.intensity < 1.0f / 128) && effect.bloom.threshold != 1;
    default: return is_color_transform(effect.type);
  }
}

// `make_room` and `apply` both ask this, so the working images are there whenever an image effect
// runs.
bool takes_image_effects(PixelLayout layout) {
  return layout.kind == PixelKind::RGB8 || layout.kind == PixelKind::DeviceN8;
}

template <class Steps>
bool any_image_effect(const Steps& steps) {
  return std::any_of(steps.begin(), steps.end(),
                     [](const auto& step) { return !is_color_transform(step.effect.type); });
}

}  // namespace

bool LayerEffects::set(LayerEffectList list, PixelLayout layout, PointI size) {
  Steps steps;
  // The new list is built apart from `steps_` and moved in last, so a failure on the way leaves
  // the old one.
  const bool listed = try_grow([&] {
    for (const LayerEffect& effect : list)
      if (has_effect(effect)) steps.push_back({effect, color_transform_for(effect)});
  });
  // Colour transforms alone can run through `transform_row_chain`, which needs no image, so
  // nothing is reserved for them here.
  if (!listed || (any_image_effect(steps) && !make_room(steps, layout, size))) return false;
  steps_ = std::move(steps);
  return true;
}

bool LayerEffects::has_image_effect() const { return any_image_effect(steps_); }

RectI LayerEffects::area_read(const RectI& rect, const RectI& bounds) const {
  // Each effect reads what the one before it wrote, so reaches add up: a blur reaching 6, then a
  // shadow reaching 4 and moved by (-10, 3), make 6 + 4 + 10 = 20. As a double, the sum can't
  // overflow at extreme offsets.
  double reach = 0;
  for (const auto& [effect, transform] : steps_) {
    if (effect.type == LayerEffectType::Bloom) return bounds;  // Its levels lie on the whole layer.
    if (!is_color_transform(effect.type)) reach += blur_reach(effect.amount);
    if (effect.type == LayerEffectType::DropShadow) {
      reach += std::max(std::abs(double(effect.shadow.dx)), std::abs(double(effect.shadow.dy)));
    }
  }
  // Limited to the room left before it becomes an int: with a reach of 20 and only 15 pixels of
  // room, a side moves by 15. A side that sticks out has negative room, which pulls it back to the
  // bounds.
  const auto margin = [&](int room) { return int(std::min<double>(reach, room)); };
  return {rect.x0 - margin(rect.x0 - bounds.x0), rect.y0 - margin(rect.y0 - bounds.y0),
          rect.x1 + margin(bounds.x1 - rect.x1), rect.y1 + margin(bounds.y1 - rect.y1)};
}

void LayerEffects::transform_row_chain(PixelLayout layout, void* dst, const void* src,
                                       int count) const {
  if (dst != src) std::memcpy(dst, src, size_t(count) * layout.pixel_size());
  for (const Step& step : steps_)
    if (is_color_transform(step.effect.type))
      color_transform_row(layout, static_cast<uint8_t*>(dst), count, step.transform);
}

const bitmap_image_array* LayerEffects::apply(PixelLayout layout, const bitmap_image_array& layer,
                                              const AnyPixel& shadow_color) {
  // Asked again because this layer may differ in size from the one `set` was given.
  if (!make_room(steps_, layout, layer.size())) return nullptr;
  const bitmap_image_array& image = images_.effect_image;
  for (int y = 0; y < image.height(); ++y)
    std::memcpy(image.row(y), layer.row(y), size_t(image.width()) * layout.pixel_size());

  for (const Step& step : steps_) {
    if (is_color_transform(step.effect.type)) {
      for (int y = 0; y < image.height(); ++y)
        color_transform_row(layout, image.row(y), image.width(), step.transform);
    } else if (takes_image_effects(layout)) {
      run_image_effect(step.effect, layout, shadow_color);
    }
  }
  return &image;
}

bool LayerEffects::make_room(const Steps& steps, PixelLayout layout, PointI size) {
  const int pixel_size = layout.pixel_size();
  if (!images_.effect_image.alloc(size.x, size.y, pixel_size)) return false;
  if (!takes_image_effects(layout) || !any_image_effect(steps)) return true;
  const bool blooms = std::any_of(steps.begin(), steps.end(), [](const Step& step) {
    return step.effect.type == LayerEffectType::Bloom;
  });
  // The scratch image needs the layer's own size, which `drop_shadow` checks, and its full pixel
  // size, since `drop_shadow` splits each row into two one-byte images.
  return images_.blur_scratch.alloc(size.x, size.y, pixel_size) &&
         images_.blur.reserve(size.x, pixel_size) &&
         (!blooms || images_.bloom.alloc(size, pixel_size));
}

void LayerEffects::run_image_effect(const LayerEffect& effect, PixelLayout layout,
                                    const AnyPixel& shadow_color) const {
  const bitmap_image_array &image = images_.effect_image, &tmp = images_.blur_scratch;
  if (effect.type == LayerEffectType::GaussianBlur)
    gaussian_blur(image, tmp, layout.pixel_size(), effect.amount, images_.blur);
  else if (effect.type == LayerEffectType::DropShadow)
    drop_shadow(layout, image, tmp, effect, shadow_color, images_.blur);
  else
    bloom(layout, image, tmp, effect, images_.bloom, images_.blur);
}
