// The large scene: gradients, textures, depth, light, groups, and layers with effects.
#pragma once

#include "font.h"
#include "image.h"

constexpr PointI scene_size{1056, 480};

// A corner of the moon.
constexpr RectI scene_detail{822, 352, 864, 374};

// The format is RGB8, at any level of anti-aliasing.
Image draw_scene(const Font& font, FrameBufferFormat format);
