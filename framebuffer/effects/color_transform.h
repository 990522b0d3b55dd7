// The layer effects that look at one pixel at a time: brightness, contrast, invert, the two
// saturations, sepia and hue rotation.
#pragma once

#include "include/rasterizer_types/layer_effect.h"
#include "pipeline/pixel_layout.h"

// New colour x = Σ matrix[x][y] · colour y + offset · alpha, in the order red, green, blue.
struct ColorTransformRecord {
  float matrix[3][3] = {};
  float offset = 0;
};

constexpr bool is_color_transform(LayerEffectType type) {
  return type >= LayerEffectType::Brightness && type <= LayerEffectType::HueRotation;
}

// Means nothing for effects of other types.
ColorTransformRecord color_transform_for(const LayerEffect& effect);

// In place. DeviceN's first three colorants count as red, green and blue; RGB8g stays as it is.
void color_transform_row(PixelLayout layout, uint8_t* row, int count,
                         const ColorTransformRecord& transform);
