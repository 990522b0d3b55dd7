// The small pictures. Each shows one thing, and comes back as an RGB8 image of the given size.
#pragma once

#include "image.h"

Image magnified(PointI size, Image& source, const RectI& detail);
Image clip_sample(PointI size);
Image format_sample(PointI size, FrameBufferFormat format);
Image blend_sample(PointI size, BlendOp op);
Image overprint_sample(PointI size);
