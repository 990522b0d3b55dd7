/*
 * Keeps the framebuffer's clip stack and the drawing state in step. Levels from BeginClip lie
 * below those nested by PushClip; clip_level_count counts both kinds, nested_clip_count the second
 * only. Nested levels are therefore closed before a level below them is closed or another is
 * begun. The stack changes inside Canvas::Change, which commits the dirty box first and marks the
 * pipeline stale.
 */
#include "rasterizer/clip_levels.h"

#include <algorithm>

#include "platform/enum_range.h"

namespace {

constexpr int max_nested_clips = 6;

bool draws_clip(const Canvas& canvas) {
  return canvas.state().drawing_mode == DrawingMode::ClipMaskMode;
}

// Touches the state only once the stack has opened the level, so a failure leaves the counts as
// they were.
bool BeginClipLevel(Canvas& canvas, DrawingState& state, bool keep, ClipMergeMode mode = {}) {
  const ClipContext outgoing{keep, mode, state.clip_combine_mode, state.user_clip_rect};
  if (!canvas.framebuffer().clip_stack().open(outgoing)) return false;
  ++state.clip_level_count;
  return true;
}

void EndClipLevel(Canvas& canvas, DrawingState& state, bool merge) {
  const ClipContext below = canvas.framebuffer().clip_stack().close(merge);
  state.user_clip_rect = below.saved_clip_rect;
  state.clip_combine_mode = below.saved_combine_mode;
  --state.clip_level_count;
}

}  // namespace

bool SetClipRect(Canvas& canvas, const RectI& rect) {
  // Corners may come in either order: x0 = 50 and x1 = 10 give 10 to 50.
  const auto [x0, x1] = std::minmax(rect.x0, rect.x1);
  const auto [y0, y1] = std::minmax(rect.y0, rect.y1);
  const RectI inside = intersect_rect({x0, y0, x1, y1}, canvas.framebuffer().storage().bounds());
  canvas.Change([&](DrawingState& state) { state.user_clip_rect = inside; });
  return true;
}

bool SetDrawingMode(Canvas& canvas, DrawingMode mode) {
  if (!is_up_to(mode, DrawingMode::ClipMaskMode)) return false;
  if (mode == DrawingMode::PaintMode) PopClip(canvas, true, false);
  return canvas.Set(&DrawingState::drawing_mode, mode);
}

bool ResetClipMask(Canvas& canvas, ClipReset how) {
  if (!draws_clip(canvas) || !is_up_to(how, ClipReset::Invert)) return false;
  canvas.Change([&](DrawingState&) { canvas.framebuffer().clip_stack().reset(how); });
  return true;
}

bool BeginClip(Canvas& canvas, bool keep_previous) {
  // Merges the nested levels, which stay merged even if the new level can't be opened.
  PopClip(canvas, true, false);
  return canvas.Change(
      [&](DrawingState& state) { return BeginClipLevel(canvas, state, keep_previous); });
}

bool BeginClipFromCurrent(Canvas& canvas) {
  if (!BeginClip(canvas, false)) return false;
  canvas.Change([&](DrawingState&) { canvas.framebuffer().clip_stack().copy_previous(); });
  return true;
}

bool EndClip(Canvas& canvas) {
  // Equal counts mean that no level lies below the nested ones. With counts of 3 and 2, two nested
  // levels are discarded and then the remaining one closes.
  if (canvas.state().clip_level_count == canvas.state().nested_clip_count) return false;
  PopClip(canvas, true, true);
  canvas.Change([&](DrawingState& state) { EndClipLevel(canvas, state, false); });
  return true;
}

bool PushClip(Canvas& canvas, ClipMergeMode mode) {
  if (!draws_clip(canvas) || !is_up_to(mode, ClipMergeMode::Intersection)) return false;
  return canvas.Change([&](DrawingState& state) {
    if (state.nested_clip_count == max_nested_clips || !BeginClipLevel(canvas, state, false, mode))
      return false;
    ++state.nested_clip_count;
    return true;
  });
}

bool PopClip(Canvas& canvas, bool all, bool discard) {
  if (canvas.state().nested_clip_count == 0) return false;  // As always outside ClipMaskMode.
  canvas.Change([&](DrawingState& state) {
    // The count drops before `all` is tested, so closing just one of three levels leaves 2.
    do {
      EndClipLevel(canvas, state, !discard);
    } while (--state.nested_clip_count > 0 && all);
  });
  return true;
}
