// The choices that a host makes by number.
#pragma once

#include <cstdint>

enum class BlendOp : int32_t {
  copy,
  source_over,
  screen,
  exclusion,
  multiply,
  darken,
  lighten,
  difference,
  overlay,
  hard_light,
  color_burn,
  color_dodge,
  soft_light,
  color,
  hue,
  luminosity,
  saturation,
  linear_burn,
  linear_dodge,
  linear_light,
  pin_light,
  vivid_light,  // The last one that layers are composed with.
  modulate,
  add_atop,
  tint,
  destination_in,
  multiply_atop,
  none,       // Writes depth and clip bits only.
  overprint,  // DeviceN only.
};
using enumBlendFunc = BlendOp;

// What the texture of stage 1 does to the paint: scale it by its alpha, or add its colour.
enum class CombineMode : int32_t { combine_none, combine_modulate, combine_tint };

// In ClipMaskMode shapes go into the current clip level instead of the pixels.
enum class DrawingMode : int32_t { PaintMode, ClipMaskMode };

// LessEqualToggle also toggles the current clip level wherever the test passes.
enum class DepthFunc : int32_t { Less, LessEqual, None, LessEqualToggle };

enum class ClipReset : int32_t { Everything, Nothing, Invert };

// What a shape drawn in ClipMaskMode does to the current level's region.
enum class ClipCombineMode : int32_t { Add, Remove, Toggle };

// How a nested clip joins the level that it was pushed from.
enum class ClipMergeMode : int32_t { Union, Difference, Xor, Intersection };

// Thin lines are walked pixel by pixel unless the image is anti-aliased; wide ones are filled.
enum class LineMode : int32_t { Thin, Wide };

// EdgeSmoothed, for magnifying only, shows texels as squares with smooth edges.
enum class TextureFilter : int32_t { Nearest, Bilinear, EdgeSmoothed };
enum class WrapMode : int32_t { Repeat, Clamp, Mirror, Border };
enum class GradientMode : int32_t { None, Rectangular, Radial };
