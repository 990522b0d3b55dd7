// The recipes of docs/guide.md. Each draws on a white page in 8-bit RGB, whose clip is open.
#pragma once

#include <rasterizer.h>

constexpr PointI page_size{320, 120};

void draw_image(Rasterizer& r);
void draw_gradients(Rasterizer& r);
void draw_clip_path(Rasterizer& r);
void draw_shadow(Rasterizer& r);
void draw_inks(Rasterizer& r);
void draw_solid(Rasterizer& r);

// A new rasterizer on `pixels`, with its clip open. Throws if that fails.
std::unique_ptr<Rasterizer> open_page(void* pixels, PointI size, const FrameBufferFormat& format);
