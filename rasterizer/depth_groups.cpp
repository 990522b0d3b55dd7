#include "rasterizer/depth_groups.h"

namespace {

void use_depth_plane(DrawingState& state, bool buffering, bool group) {
  state.depth_enabled = buffering;
  state.group_active = group;
  state.depth_write_flag = buffering || group;
  state.depth_func = buffering || group ? DepthFunc::Less : DepthFunc::None;
  state.color_write_flag = true;
}

}  // namespace

void enable_depth(Canvas& canvas) {
  canvas.change([&](DrawingState& state) {
    canvas.framebuffer().clear_depth_dirty();
    state.current_depth = 0;
    use_depth_plane(state, true, false);
  });
}

void disable_depth(Canvas& canvas) {
  if (!canvas.state().depth_enabled) return;
  canvas.change([](DrawingState& state) {
    state.current_depth = 0;  // Makes the next group clear the plane.
    use_depth_plane(state, false, false);
  });
}

void begin_overlap_free_group(Canvas& canvas) {
  disable_depth(canvas);
  canvas.change([&](DrawingState& state) {
    if (state.current_depth == 0) {
      canvas.framebuffer().clear_depth_dirty();
      state.current_depth = farthest_depth;
    }
    --state.current_depth;
    use_depth_plane(state, false, true);
  });
}

void end_overlap_free_group(Canvas& canvas) {
  if (!canvas.state().group_active) return;
  canvas.change([](DrawingState& state) { use_depth_plane(state, false, false); });
}
