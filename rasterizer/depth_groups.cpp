/*
 * Switches the state's depth fields between buffering, groups and neither. Successive groups count
 * current_depth down, and a 0 makes the next group clear the plane and start again from
 * farthest_depth.
 */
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

void EnableDepth(Canvas& canvas) {
  canvas.Change([&](DrawingState& state) {
    canvas.framebuffer().clear_depth_dirty();
    state.current_depth = 0;
    use_depth_plane(state, true, false);
  });
}

void DisableDepth(Canvas& canvas) {
  // Each new group passes through here, and this early return keeps the countdown from starting
  // over.
  if (!canvas.state().depth_enabled) return;
  canvas.Change([](DrawingState& state) {
    state.current_depth = 0;  // Makes the next group clear the plane.
    use_depth_plane(state, false, false);
  });
}

void BeginOverlapFreeGroup(Canvas& canvas) {
  DisableDepth(canvas);
  canvas.Change([&](DrawingState& state) {
    if (state.current_depth == 0) {
      canvas.framebuffer().clear_depth_dirty();
      state.current_depth = farthest_depth;
    }
    // The first group after a clear draws at farthest_depth - 1, the last one at 0.
    --state.current_depth;
    use_depth_plane(state, false, true);
  });
}

void EndOverlapFreeGroup(Canvas& canvas) {
  if (!canvas.state().group_active) return;
  canvas.Change([](DrawingState& state) { use_depth_plane(state, false, false); });
}
