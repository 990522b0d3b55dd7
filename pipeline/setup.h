// The state from which a pipeline's three stages are chosen.
#pragma once

#include <cstdint>

#include "include/rasterizer_types/modes.h"
#include "pipeline/pixel_layout.h"
#include "pipeline/source_unit.h"

// Twice the comparison, plus one if depth is written.
enum class DepthMode : uint8_t {
  depth_off,
  depth_write,
  depth_less,
  depth_less_write,
  depth_lequal,
  depth_lequal_write,
  depth_lequal_toggle,
  depth_lequal_write_toggle,
};

constexpr bool writes_depth(DepthMode mode) { return int(mode) & 1; }
constexpr bool toggles_clip(DepthMode mode) { return mode >= DepthMode::depth_lequal_toggle; }

// A sample is inside where ((its clip byte ^ expected_bits) & active_levels) is 0.
struct ClipTest {
  uint8_t active_levels = 0;  // 0 lets everything pass without a look at the plane.
  uint8_t expected_bits = 0;
  uint8_t clip_bit = 0;  // The current level's: what clip drawing and the toggling modes change.
};

enum class ClipWriteOp : uint8_t { Or, AndNot, Xor };

// What becomes of the samples that pass.
enum class PipelineOutput : uint8_t { Pixels, ClipBits, Count };

struct PipelineSetup {
  PipelineOutput output = PipelineOutput::Pixels;
  ClipWriteOp clip_write_op = ClipWriteOp::Or;

  ClipTest clip;
  DepthMode depth_mode = DepthMode::depth_off;
  uint16_t depth_value = 0;

  const AnyPixel* paint_straight = nullptr;  // The foreground colour as paint.
  const AnyPixel* paint_premultiplied = nullptr;
  bool paint_opaque = false;
  uint8_t paint_selector = process_selector;  // The colorant, if that colour is a single ink.
  SourceUnit source, stage1_source;
  CombineMode combine_mode = CombineMode::combine_none;
  bool colorize_source = false;
  const uint8_t* coverage_levels = nullptr;  // 256 of them; null leaves coverage as it is.

  BlendOp op = BlendOp::none;
  bool linear_blending = false;
  uint32_t channel_mask = 0;
};
