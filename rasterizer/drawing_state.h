// What a host has set. All zero until pixel memory is attached.
#pragma once

#include <cstdint>

#include "include/rasterizer_types/geometry.h"
#include "include/rasterizer_types/modes.h"

class Texture_SW;

struct DrawingState {
  DrawingMode drawing_mode{};
  BlendOp blend_op{};
  bool paints_background{};  // The background colour stands in for the foreground.
  bool overprint_flag{};
  bool colorize_source{};
  bool pixel_count_mode{};

  RectI user_clip_rect{};  // In pixels, inside the image.
  ClipCombineMode clip_combine_mode{};
  int clip_level_count{};   // Open levels above the base level,
  int nested_clip_count{};  // of which the topmost so many were pushed.

  DepthFunc depth_func{};
  uint32_t current_depth{};  // Overlap-free groups count it down.
  bool depth_enabled{};
  bool group_active{};
  bool color_write_flag{};
  bool depth_write_flag{};

  int active_stage{};
  Texture_SW* stage_textures[2]{};
  CombineMode combine_mode{};

  TextureFilter image_min_filter{}, image_mag_filter{};
  LineMode line_mode{};
};
