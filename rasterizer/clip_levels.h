// The clip rectangle, and the host's calls on clip levels.
#pragma once

#include "rasterizer/canvas.h"

bool set_clip_rect(Canvas& canvas, const RectI& rect);

// Leaving ClipMaskMode merges the nested clips that are still open.
bool set_drawing_mode(Canvas& canvas, DrawingMode mode);

bool reset_clip_mask(Canvas& canvas, ClipReset how);

// Closing a level brings back the clip rectangle and the combine mode of when it was opened.
bool begin_clip(Canvas& canvas, bool keep_previous);
bool begin_clip_from_current(Canvas& canvas);
bool end_clip(Canvas& canvas);
bool push_clip(Canvas& canvas, ClipMergeMode mode);
bool pop_clip(Canvas& canvas, bool all, bool discard);
