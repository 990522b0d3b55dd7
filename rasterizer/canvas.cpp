/*
 * Binds a framebuffer to the drawing state and passes drawn shapes to its pipeline. A draw takes a
 * ScanTarget that holds the canvas as its sink. Spans and points arrive through DrawSpans and
 * DrawPoints, where pipeline() first selects anew if the state has changed. That selection derives
 * the blend operation from state, paint and source.
 */
#include "rasterizer/canvas.h"

#include "rasterizer/pipeline_choice.h"

bool Canvas::Attach(void* pixels, PointI size, const FrameBufferFormat& format) {
  FrameBuffer fresh;
  if (!fresh.attach_storage(format, size, pixels)) return false;
  // The old framebuffer stays until the new one has attached, and Change commits its dirty box
  // before the move replaces it.
  Change([&](DrawingState& state) {
    framebuffer_ = std::move(fresh);
    state = {};
    state.blend_op = BlendOp::source_over;
    state.user_clip_rect = framebuffer_.storage().bounds();
    state.depth_func = DepthFunc::None;
    state.color_write_flag = true;
  });
  return true;
}

// Each call replaces the depth plane, so one without an argument returns to constant depth.
ScanTarget Canvas::target(const DepthSlope* depth_plane) {
  depth_plane_ = depth_plane;
  const Storage& storage = framebuffer_.storage();
  return {storage.samples_of(state_.user_clip_rect), framebuffer_.sub_scanline_count(),
          storage.sample_offsets(), *this};
}

const Color& Canvas::paint() const {
  return state_.paints_background ? framebuffer_.background() : framebuffer_.foreground();
}

BlendOp Canvas::op() const {
  const Texture_SW* const texture = state_.stage_textures[0];
  bool opaque = paint().opaque;
  if (standing_in_ || texture) {
    const bool colorized = state_.colorize_source && framebuffer_.layout().kind == PixelKind::RGB8;
    // The paint's transparency counts only when it colorizes the source: an opaque texture with a
    // translucent paint is still opaque otherwise.
    opaque = (standing_in_ ? stand_in_.opaque : texture->draws_opaque()) && (opaque || !colorized);
  }
  return EffectiveOp(state_, opaque && combine_mode() == CombineMode::combine_none);
}

void Canvas::UpdatePipeline() {
  ChoosePipeline(setup_, state_, op());
  setup_.combine_mode = combine_mode();
  const auto unit_of = [&](Texture_SW* texture) {
    return texture ? texture->GetFetchFunctions(kept_taps_) : SourceUnit{};
  };
  setup_.source = standing_in_ ? stand_in_.unit : unit_of(state_.stage_textures[0]);
  setup_.stage1_source = unit_of(state_.stage_textures[1]);
  framebuffer_.select_pipeline(setup_, state_.clip_combine_mode, paint());
  selected_standing_in_ = standing_in_;
  stale_ = false;
}

void Canvas::DrawSpans(const Span* spans, int count) {
  if (depth_plane_) return pipeline().draw_interp_spans(spans, count, *depth_plane_);
  pipeline().draw_spans(spans, count);
}

void Canvas::DrawPoints(const PixelPoint* points, int count) {
  pipeline().draw_points(points, count);
}
