// The third stage: paint meets the pixels that are there.
#pragma once

#include <cstddef>
#include <cstdint>

#include "include/rasterizer_types/modes.h"
#include "pipeline/blend/linear/paint_cache.h"
#include "pipeline/pixel_layout.h"

// What a blend needs to know besides pixels.
struct BlendContext {
  int colorants = 3;
  uint32_t channel_mask = 0;        // The colorants that overprinting knocks out.
  float opacity = 1;                // Of a layer, from 0 to 1.
  const AnyPixel* color = nullptr;  // What a masked blend paints.
  LinearPaintCache linear_cache = {};
};

// Blends into count > 0 stored pixels, and touches no byte beside them or beside the paint.
using BlendFn = void (*)(BlendContext& context, void* dst, const void* paint, int count);

// The same for several rows at once: a glyph's or an icon's are too short to be worth a call each.
struct BlendRows {
  uint8_t* dst;
  const uint8_t* paint;
  ptrdiff_t dst_stride, paint_stride;
  int width, height;
};
using BlendRowsFn = void (*)(BlendContext& context, const BlendRows& rows);

struct BlendForm {
  BlendFn run = nullptr;
  BlendRowsFn rows = nullptr;  // May be lacking.
};

template <BlendFn run>
[[gnu::flatten]] void blend_each_row(BlendContext& __restrict context, const BlendRows& rows) {
  const auto [dst, paint, dst_stride, paint_stride, width, height] = rows;
  for (int y = 0; y < height; ++y)
    run(context, dst + y * dst_stride, paint + y * paint_stride, width);
}

template <BlendFn run>
constexpr BlendForm with_rows = {run, blend_each_row<run>};

// One operation, in a form for each thing that `paint` can point to. All give the same pixels.
struct Blend {
  BlendFn solid = nullptr;  // One AnyPixel.
  BlendFn row = nullptr;    // count pixels of paint, apart from the destination.

  // An operation may lack these. Each saves the making of a row of paint.
  BlendForm stored{};  // count pixels as the framebuffer stores them, likewise apart.
  BlendForm masked{};  // count bytes of coverage, which scale the context's colour.

  // The blend may also run over a mask's gaps: paint scaled to nothing changes no pixel, and
  // blending it costs less than going round it.
  bool bridges_gaps = false;
};

// All null for `none` and for an operation that the layout lacks.
Blend blend_for(PixelLayout layout, BlendOp op);

// For the operations up to vivid_light. The paint is count stored pixels of a layer, at the
// context's opacity. They are the destination itself or lie apart from it.
BlendFn layer_blend_for(PixelKind kind, BlendOp form);

// For the layer blends that take their opacity in 16.16 fixed point.
constexpr int full_opacity = 1 << 16;
constexpr int fixed_opacity(float opacity) { return int(opacity * full_opacity + 0.5f); }
