// What can be done to a layer on its way into a framebuffer.
#pragma once

#include <cstddef>
#include <cstdint>

// Brightness to HueRotation transform colours, in every format but the gamma-encoded one.
// The last three exist only in plain 8-bit RGB and 8-bit inks, and only for a layer that is another
// rasterizer. They stop at the layer's edge: leave a transparent margin, or they end in a line.
enum class LayerEffectType : uint32_t {
  None,
  Brightness,    // amount: the factor
  Contrast,      // amount: 1 changes nothing
  Invert,        // amount: 0 changes nothing, 1 inverts
  Grayscale,     // amount: the saturation left; luma weights 0.2126, 0.7152, 0.0722
  Saturate,      // the same with the weights 0.213, 0.715, 0.072
  Sepia,         // amount: 1 changes nothing, 0 is full sepia
  HueRotation,   // amount: degrees
  GaussianBlur,  // amount: sigma, the standard deviation in pixels
  DropShadow,    // amount: sigma; the shadow has the destination's background colour
  Bloom,         // amount: the spread, 0 to 1
};

struct rasterizer_layer_effect_properties_type {
  struct Shadow {
    int32_t dx, dy;  // How far the shadow is moved, in pixels.
  };
  struct Bloom {
    float intensity, threshold;  // How strong the glow is, and from what brightness (0 to 1) on.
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

// SetLayerEffects copies the effects. An empty list means none.
struct LayerEffectList {
  const LayerEffect* effects = nullptr;
  size_t count = 0;

  const LayerEffect* begin() const { return effects; }
  const LayerEffect* end() const { return effects + count; }
};
