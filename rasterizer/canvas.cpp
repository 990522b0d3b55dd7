#include "rasterizer/canvas.h"

#include "rasterizer/pipeline_choice.h"
#include "texture/texture.h"

bool Canvas::attach(void* pixels, PointI size, const FrameBufferFormat& format) {
  FrameBuffer fresh;
  if (!fresh.attach_storage(format, size, pixels)) return false;
  change([&](DrawingState& state) {
    framebuffer_ = std::move(fresh);
    state = {};
    state.blend_op = BlendOp::source_over;
    state.user_clip_rect = framebuffer_.storage().bounds();
    state.depth_func = DepthFunc::None;
    state.color_write_flag = true;
  });
  return true;
}

ScanTarget Canvas::target(const DepthSlope* depth_plane) {
  depth_plane_ = depth_plane;
  const Storage& storage = framebuffer_.storage();
  return {storage.samples_of(state_.user_clip_rect), framebuffer_.sub_scanline_count(),
          storage.sample_offsets(), *this};
}

void Canvas::UpdatePipeline() {
  SourceUnit source, stage1_source;
  bool opaque = framebuffer_.paint_opaque();
  const auto paint_from = [&](auto& colors) {
    const bool colorized = state_.colorize_source && framebuffer_.layout().kind == PixelKind::RGB8;
    opaque = colors.draws_opaque() && (opaque || !colorized);
    source = colors.GetFetchFunctions();
  };
  if (vertex_colors_) {
    paint_from(*vertex_colors_);
  } else if (state_.stage_textures[0]) {
    paint_from(*state_.stage_textures[0]);
  }
  if (state_.stage_textures[1]) stage1_source = state_.stage_textures[1]->GetFetchFunctions();

  effective_op_ = effective_op(state_, opaque);
  PipelineSetup setup = choose_pipeline(state_, effective_op_);
  setup.source = source;
  setup.stage1_source = stage1_source;
  framebuffer_.select_pipeline(setup, state_.clip_combine_mode);
}

void Canvas::draw_spans(const Span* spans, int count) {
  if (depth_plane_) return framebuffer_.pipeline().draw_interp_spans(spans, count, *depth_plane_);
  framebuffer_.pipeline().draw_spans(spans, count);
}

void Canvas::draw_points(const PixelPoint* points, int count) {
  framebuffer_.pipeline().draw_points(points, count);
}
