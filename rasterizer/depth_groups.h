// The two uses of the depth plane, which exclude each other: depth buffering, and overlap-free
// groups. A group draws at a depth just nearer than all before it, tests for "less" and writes, so
// that it passes once at each sample and nothing needs clearing between groups.
#pragma once

#include "rasterizer/canvas.h"

void EnableDepth(Canvas& canvas);
void DisableDepth(Canvas& canvas);

void BeginOverlapFreeGroup(Canvas& canvas);
void EndOverlapFreeGroup(Canvas& canvas);

// For the settings that need depth buffering.
template <class Value>
bool SetWithDepth(Canvas& canvas, Value DrawingState::*field, Value value) {
  return canvas.state().depth_enabled && canvas.Set(field, value);
}
