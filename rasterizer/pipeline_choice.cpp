/*
 * Condenses the drawing state into the few choices that the pipeline takes; later assignments
 * override earlier ones, so their order decides.
 */
#include "rasterizer/pipeline_choice.h"

namespace {

DepthMode depth_mode(DepthFunc function, bool write) {
  constexpr DepthMode without_write[] = {DepthMode::depth_less, DepthMode::depth_lequal,
                                         DepthMode::depth_off, DepthMode::depth_lequal_toggle};
  // Counts on each mode that writes following directly on its twin that doesn't, and on `function`
  // being one of the four.
  return DepthMode(int(without_write[int(function)]) + write);
}

}  // namespace

BlendOp EffectiveOp(const DrawingState& state, bool paint_opaque) {
  if (state.drawing_mode == DrawingMode::ClipMaskMode) return BlendOp::copy;
  const bool covers = paint_opaque && !state.overprint_flag;
  return state.blend_op == BlendOp::source_over && covers ? BlendOp::copy : state.blend_op;
}

void ChoosePipeline(PipelineSetup& setup, const DrawingState& state, BlendOp effective) {
  setup.output = PipelineOutput::Pixels;
  if (state.drawing_mode == DrawingMode::ClipMaskMode) setup.output = PipelineOutput::ClipBits;
  // Counting wins over clip drawing.
  if (state.pixel_count_mode) setup.output = PipelineOutput::Count;
  setup.depth_mode = depth_mode(state.depth_func, state.depth_write_flag);
  setup.depth_value = uint16_t(state.current_depth);
  setup.colorize_source = state.colorize_source;
  setup.op = state.color_write_flag ? effective : BlendOp::none;
  // With colour writes off the operation stays none, whatever the overprint flag.
  if (state.overprint_flag && setup.op != BlendOp::none) setup.op = BlendOp::overprint;
}
