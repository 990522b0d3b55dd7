// The modes that a host chooses among. Their numbers are part of the binary interface.
#pragma once

#include <cstdint>

// How paint is mixed with the destination. docs/demo.png shows each.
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
  vivid_light,     // The last one that layers are composed with.
  modulate,        // Multiplies every channel, alpha too.
  add_atop,        // Adds the paint's colour; keeps the destination's alpha.
  tint,            // Scales the destination's colour by the paint's alpha, then adds as add_atop.
  destination_in,  // Scales the destination by the paint's alpha.
  multiply_atop,   // Multiplies the colours; keeps the destination's alpha.
  none,            // Writes depth and clip bits only.
  overprint,       // DeviceN only: see SetOverprint.
};
using enumBlendFunc = BlendOp;

// What the texture of stage 1 does to the paint: scale it by its alpha, or add its colour.
enum class CombineMode : int32_t { combine_none, combine_modulate, combine_tint };

// In ClipMaskMode shapes go into the current clip level instead of the pixels.
enum class DrawingMode : int32_t { PaintMode, ClipMaskMode };

// A sample is painted if its new depth compares so with the stored one; with None, always. Where
// LessEqualToggle passes, the sample also changes sides in the current clip level's region.
enum class DepthFunc : int32_t { Less, LessEqual, None, LessEqualToggle };

// What the current clip level's region becomes: all of the image, none of it, or its opposite.
enum class ClipReset : int32_t { Everything, Nothing, Invert };

// What a shape drawn in ClipMaskMode does to the current level's region.
enum class ClipCombineMode : int32_t { Add, Remove, Toggle };

// How the region of a level opened by PushClip is merged into the one below.
enum class ClipMergeMode : int32_t { Union, Difference, Xor, Intersection };

// Both are one pixel wide. A thin line is a chain of whole pixels; a wide one is filled as a
// rectangle, as every line is with anti-aliasing.
enum class LineMode : int32_t { Thin, Wide };

// EdgeSmoothed, for magnifying only, shows texels as squares with smooth edges.
enum class TextureFilter : int32_t { Nearest, Bilinear, EdgeSmoothed };

// What lies beyond a texture's edge; Repeat at first. It does nothing to a gradient texture.
enum class WrapMode : int32_t { Repeat, Clamp, Mirror, Border };

// How a gradient measures the distance of (u, v): Rectangular as max(|u|, |v|), Radial as a circle.
// Neither is linear: with v = 0, Rectangular mirrors where u is negative. For a linear gradient
// make the ramp an ordinary texture, one texel high, with WrapMode::Clamp.
enum class GradientMode : int32_t { None, Rectangular, Radial };
