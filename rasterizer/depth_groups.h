// The two uses of the depth plane, which exclude each other: depth buffering, and overlap-free
// groups. A group draws at a depth just nearer than all before it, tests for "less" and writes, so
// that it passes once at each sample and nothing needs clearing between groups.
#pragma once

#include "rasterizer/canvas.h"

void enable_depth(Canvas& canvas);
void disable_depth(Canvas& canvas);

void begin_overlap_free_group(Canvas& canvas);
void end_overlap_free_group(Canvas& canvas);

// For the settings that need depth buffering.
template <class Value>
bool set_with_depth(Canvas& canvas, Value DrawingState::*field, Value value) {
  return canvas.state().depth_enabled && canvas.set(field, value);
}
