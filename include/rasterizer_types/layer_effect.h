// What can be done to a layer on its way into a framebuffer.
#pragma once

#include <cstddef>
#include <cstdint>

enum class LayerEffectType : uint32_t {
  None,
  Brightness,    // amount: the factor
  Contrast,      // amount: 1 changes nothing
  Invert,        // amount: 0 changes nothing, 1 inverts
  Grayscale,     // amount: the saturation left; luma weights 0.2126, 0.7152, 0.0722
  Saturate,      // the same with the weights 0.213, 0.715, 0.072
  Sepia,         // amount: 1 changes nothing, 0 is full sepia
  HueRotation,   // amount: degrees
  GaussianBlur,  // amount: sigma
  DropShadow,    // amount: sigma; the shadow has the background colour
  Bloom,         // amount: the spread, 0 to 1
};

struct rasterizer_layer_effect_properties_type {
  struct Shadow {
    int32_t dx, dy;
  };
  struct Bloom {
    float intensity, threshold;
  };

  LayerEffectType type = LayerEffectType::None;
  float amount = 0;
  union {
    Shadow shadow = {};
    Bloom bloom;
  };
  uint8_t reserved[16] = {};
};
using LayerEffect = rasterizer_layer_effect_properties_type;
static_assert(sizeof(LayerEffect) == 32);

struct LayerEffectList {
  const LayerEffect* effects = nullptr;
  size_t count = 0;

  const LayerEffect* begin() const { return effects; }
  const LayerEffect* end() const { return effects + count; }
};
