// The operations of the gamma-encoded format: decode, compute in 2.13 fixed point, encode.
//
// s and d are the paint's and the destination's colours, a and b their alphas. Nothing is clamped
// here, since the encoding tables saturate. Pixels go one at a time: SSE2 has no look-up for
// lanes, and filling and emptying them eats most of what they would save.
#include "pipeline/blend/linear/blends.h"

#include <algorithm>

#include "pipeline/blend/short_cuts.h"
#include "platform/channel.h"
#include "platform/color_conversion.h"
#include "platform/lanes.h"

namespace {

constexpr int one = channel_max<int16_t>;

// Products come out one unit above their floor. A unit alone never changes a byte.
constexpr int lin_mul_sum(int x1, int y1, int x2, int y2) {
  return (x1 * y1 + x2 * y2 + one) >> 13;
}
constexpr int lin_mul(int x, int y) { return lin_mul_sum(x, y, 0, 0); }

// What holds for an operation unless it says otherwise.
struct Operation {
  static constexpr bool color_needs_b = false;
  static bool skips(int a, int) { return a == 0; }
  static bool replaces(int) { return false; }
  static int alpha(int, int b) { return b; }
};

// s + d(1 − a)
struct SourceOver : Operation {
  static bool replaces(int a) { return a == one; }
  static int color(int s, int d, int a, int) { return s + lin_mul(d, one - a); }
  static int alpha(int a, int b) { return color(a, b, a, b); }
};

// d + s(1 − d)
struct Screen : Operation {
  static int color(int s, int d, int, int) { return d + lin_mul(one - d, s); }
  static int alpha(int a, int b) { return color(a, b, a, b); }
};

// d(1 − s) + s(1 − d); alpha as in screen
struct Exclusion : Screen {
  static int color(int s, int d, int, int) { return lin_mul_sum(one - s, d, one - d, s); }
};

// d·s
struct Modulate : Operation {
  static bool skips(int, int) { return false; }
  static int color(int s, int d, int, int) { return lin_mul(d, s); }
  static int alpha(int a, int b) { return color(a, b, a, b); }
};

// d + s·b
struct AddAtop : Operation {
  static constexpr bool color_needs_b = true;
  static int color(int s, int d, int, int b) { return d + lin_mul(s, b); }
};

// d·a + s·b, where s is straight
struct Tint : Operation {
  static constexpr bool color_needs_b = true;
  static bool skips(int, int) { return false; }
  static int color(int s, int d, int a, int b) { return lin_mul_sum(d, a, s, b); }
};

// d·a
struct DestinationIn : Operation {
  static constexpr bool color_needs_b = true;
  static bool skips(int a, int b) { return a == one || b == 0; }
  static int color(int, int d, int a, int) { return lin_mul(d, a); }
  static int alpha(int a, int b) { return color(a, b, a, b); }
};

// d(s + 1 − a)
struct MultiplyAtop : Operation {
  static int color(int s, int d, int a, int) { return lin_mul(d, s + one - a); }
};

// Once encoded, the pixel is four bytes like any other.
void copy_solid(BlendContext& context, void* dst, const void* paint, int count) {
  static const BlendFn fill = blend_for({PixelKind::RGB8}, BlendOp::copy).solid;
  AnyPixel pixel;
  store(&pixel, g_ConvertColorValue.encode(load<Color_scRGBA16>(paint)));
  fill(context, dst, &pixel, count);
}

void copy_row(BlendContext&, void* dst, const void* paint, int count) {
  auto* pixels = static_cast<Color_sRGBA8*>(dst);
  for (int i = 0; i < count; ++i)
    pixels[i] = g_ConvertColorValue.encode(static_cast<const Color_scRGBA16*>(paint)[i]);
}

template <class Op>
inline void blend_pixel(Color_sRGBA8& pixel, const Color_scRGBA16& s) {
  const Color_scRGBA16 d = g_ConvertColorValue.decode(pixel);
  if (Op::skips(s.a, d.a)) return;
  if (Op::replaces(s.a)) {
    pixel = g_ConvertColorValue.encode(s);
    return;
  }
  const auto color = [&](int from, int to) { return int16_t(Op::color(from, to, s.a, d.a)); };
  pixel = g_ConvertColorValue.encode(
      {color(s.b, d.b), color(s.g, d.g), color(s.r, d.r), int16_t(Op::alpha(s.a, d.a))});
}

template <class Op>
void blend_row(BlendContext&, void* dst, const void* paint, int count) {
  auto* pixels = static_cast<Color_sRGBA8*>(dst);
  for (int i = 0; i < count; ++i)
    blend_pixel<Op>(pixels[i], static_cast<const Color_scRGBA16*>(paint)[i]);
}

void source_over_stored(BlendContext&, void* dst, const void* src, int count) {
  auto* pixels = static_cast<Color_sRGBA8*>(dst);
  for (int i = 0; i < count; ++i)
    blend_pixel<SourceOver>(pixels[i],
                            g_ConvertColorValue.decode(static_cast<const Color_sRGBA8*>(src)[i]));
}

// Where colours depend on the destination's alpha, the tables are those of opaque pixels.
template <class Op>
void fill_tables(LinearPaintCache& cache) {
  for (int i = 0; i < 256; ++i) {
    const auto byte = uint8_t(i);
    Color_sRGBA8 pixel = {byte, byte, byte, Op::color_needs_b ? uint8_t(255) : byte};
    blend_pixel<Op>(pixel, cache.paint);
    cache.b[i] = pixel.b, cache.g[i] = pixel.g, cache.r[i] = pixel.r, cache.a[i] = pixel.a;
  }
}

// Tables cost as much as 256 pixels and save two thirds of each later one. A paint earns them by
// being drawn with, so that colours that change with every small triangle don't pay for any.
constexpr int pixels_worth_tables = 512;

// Counts the pixels about to be drawn, and tells whether the tables serve them.
template <class Op>
bool prepare_tables(LinearPaintCache& cache, BlendOp op, Color_scRGBA16 paint, int count) {
  if (cache.op != op || load<uint64_t>(&cache.paint) != load<uint64_t>(&paint)) {
    cache.op = op;
    cache.paint = paint;
    cache.pixels_until_filled = pixels_worth_tables;
  }
  if (cache.pixels_until_filled == 0) return true;
  cache.pixels_until_filled -= std::min(count, cache.pixels_until_filled);
  if (cache.pixels_until_filled > 0) return false;
  fill_tables<Op>(cache);
  return true;
}

template <class Op, BlendOp op>
void blend_solid(BlendContext& context, void* dst, const void* paint, int count) {
  const auto s = load<Color_scRGBA16>(paint);
  if (Op::skips(s.a, one)) return;
  if (Op::replaces(s.a)) return copy_solid(context, dst, paint, count);

  LinearPaintCache& cache = context.linear_cache;
  const bool tables = prepare_tables<Op>(cache, op, s, count);
  for (int i = 0; i < count; ++i) {
    Color_sRGBA8& p = static_cast<Color_sRGBA8*>(dst)[i];
    if (tables && (!Op::color_needs_b || p.a == 255))
      p = {cache.b[p.b], cache.g[p.g], cache.r[p.r], cache.a[p.a]};
    else
      blend_pixel<Op>(p, s);
  }
}

template <class Op, BlendOp op>
constexpr Blend blend_of = {blend_solid<Op, op>, blend_row<Op>};

}  // namespace

Blend linear_blend_for(BlendOp op) {
  switch (op) {
    case BlendOp::copy:  // Decoding and encoding a stored pixel would give the same bytes back.
      return {copy_solid, copy_row, blend_for({PixelKind::RGB8}, BlendOp::copy).stored};
    case BlendOp::source_over:
      return {blend_solid<SourceOver, BlendOp::source_over>,
              blend_row<SourceOver>,
              {with_short_cuts<PixelKind::RGB8g, source_over_stored>},
              {},
              true};
    case BlendOp::screen: return blend_of<Screen, BlendOp::screen>;
    case BlendOp::exclusion: return blend_of<Exclusion, BlendOp::exclusion>;
    case BlendOp::modulate: return blend_of<Modulate, BlendOp::modulate>;
    case BlendOp::add_atop: return blend_of<AddAtop, BlendOp::add_atop>;
    case BlendOp::tint: return blend_of<Tint, BlendOp::tint>;
    case BlendOp::destination_in: return blend_of<DestinationIn, BlendOp::destination_in>;
    case BlendOp::multiply_atop: return blend_of<MultiplyAtop, BlendOp::multiply_atop>;
    default: return {};
  }
}
