// The clip rectangle, and the host's calls on clip levels.
#pragma once

#include "rasterizer/canvas.h"

bool SetClipRect(Canvas& canvas, const RectI& rect);

// Leaving ClipMaskMode merges the nested clips that are still open.
bool SetDrawingMode(Canvas& canvas, DrawingMode mode);

bool ResetClipMask(Canvas& canvas, ClipReset how);

// Closing a level brings back the clip rectangle and the combine mode of when it was opened.
bool BeginClip(Canvas& canvas, bool keep_previous);
bool BeginClipFromCurrent(Canvas& canvas);
bool EndClip(Canvas& canvas);
bool PushClip(Canvas& canvas, ClipMergeMode mode);
bool PopClip(Canvas& canvas, bool all, bool discard);
