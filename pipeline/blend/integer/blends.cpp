// Joins the integer operations with the loops, for each kind of pixel. Copies take short cuts.
#include "pipeline/blend/integer/blends.h"

#include "pipeline/blend/integer/loops.h"

namespace integer_blend {
namespace {

template <class V, Operation<V> operation, bool solid>
void blend_device_n(BlendContext& context, void* dst, const void* paint, int count) {
  const BlendFn blend = context.colorants == 4 ? blend_packed<V, operation, 4, solid>
                                               : blend_sliced<V, operation, solid>;
  blend(context, dst, paint, count);
}

template <class V, bool device_n, Operation<V> operation>
constexpr Blend loops() {
  if constexpr (device_n) {
    return {blend_device_n<V, operation, true>, blend_device_n<V, operation, false>};
  } else {
    return {blend_packed<V, operation, 3, true>, blend_packed<V, operation, 3, false>};
  }
}

template <class V>
void fill_rgb(BlendContext& context, void* dst, const void* paint, int count) {
  using Group = Packed<V, 3>;
  constexpr size_t step = 4 * register_size;
  const size_t size = size_t(count) * Group::pixel_size;
  if (size < step) return blend_packed<V, copy, 3, true>(context, dst, paint, count);
  const auto to = static_cast<uint8_t*>(dst);
  const V color = Group::repeated(static_cast<const uint8_t*>(paint));
  const auto fill_step = [&](size_t at) {
#pragma GCC unroll 4
    for (size_t i = 0; i < step; i += register_size) store(to + at + i, color);
  };
  fill_step(0);
  // From a cache line's start, if a pixel starts there: stores that straddle two cost double.
  const size_t aligned = (step - uintptr_t(to) % step) / Group::pixel_size * Group::pixel_size;
  for (size_t at = aligned; at + step < size; at += step) fill_step(at);
  fill_step(size - step);
}

// These pixels don't divide a register, so a long run grows by copying what it has.
template <class V>
void fill_device_n(BlendContext& context, void* dst, const void* paint, int count) {
  constexpr int seed = 48;
  if (count <= 2 * seed) return blend_device_n<V, copy, true>(context, dst, paint, count);
  blend_device_n<V, copy, true>(context, dst, paint, seed);
  const size_t pixel_size = size_of<V>(context.colorants), size = count * pixel_size;
  for (size_t done = seed * pixel_size; done < size; done *= 2) {
    std::memcpy(static_cast<uint8_t*>(dst) + done, dst, std::min(done, size - done));
  }
}

template <class V>
void copy_stored(int colorants, void* dst, const void* src, int count, float) {
  std::memmove(dst, src, count * size_of<V>(colorants));
}

template <class V>
void copy_rgb(BlendContext&, void* dst, const void* paint, int count) {
  std::memcpy(dst, paint, count * size_of<V>(3));
}

// The layer is scaled by the opacity, and in both rows colours are cut at their alphas. Where
// nothing is left of the layer the destination stays as it is.
[[gnu::flatten]] void rgb8_layer_source_over(int, void* dst, const void* src, int count,
                                             float opacity) {
  using Group = Packed<U8x16, 3>;
  const uint8_t opacity8 = uint8_t((fixed_opacity(opacity) * 255 + 32768) >> 16);
  Group::update(dst, count, [&](U8x16 d, size_t at, int readable) {
    U8x16 s = load_bytes<U8x16>(static_cast<const uint8_t*>(src) + at, readable);
    if (opacity8 != 255) s = product({s}, in_all_lanes(opacity8)).all;
    constexpr unsigned alpha_bytes = 0x8888;
    if ((byte_mask(s == 0) & alpha_bytes) == alpha_bytes) return d;
    if ((byte_mask(s == 255) & alpha_bytes) == alpha_bytes) return s;
    const Bytes a = Group::alphas(s), limit = Group::alphas(d) | is_zero(a);
    return over(min({s}, a), min({d}, limit), a).all;
  });
}

template <class V, bool device_n>
Blend blend_of_any_width(BlendOp op) {
  using X = Operand<V>;
  constexpr Operation<V> tint_form = device_n ? twice_rounded_tint<X> : tint<X>;
  constexpr Operation<V> atop_form = device_n ? shifted_multiply_atop<X> : multiply_atop<X>;
  switch (op) {
    case BlendOp::copy:
      if constexpr (device_n) return {fill_device_n<V>, blend_device_n<V, copy, false>};
      return {fill_rgb<V>, copy_rgb<V>};
    case BlendOp::modulate: return loops<V, device_n, modulate>();
    case BlendOp::add_atop: return loops<V, device_n, add_atop>();
    case BlendOp::tint: return loops<V, device_n, tint_form>();
    case BlendOp::destination_in: return loops<V, device_n, destination_in>();
    case BlendOp::multiply_atop: return loops<V, device_n, atop_form>();
    case BlendOp::overprint:
      if constexpr (device_n) return loops<V, device_n, overprint>();
      return {};
    default: return {};
  }
}

template <bool device_n>
Blend blend_of_bytes(BlendOp op) {
  using V = U8x16;
  constexpr Operation<V> burn_form = device_n ? uncut_linear_burn<Bytes> : linear_burn<Bytes>;
  switch (op) {
    case BlendOp::source_over: return loops<V, device_n, source_over>();
    case BlendOp::screen: return loops<V, device_n, screen>();
    case BlendOp::exclusion: return loops<V, device_n, exclusion>();
    case BlendOp::multiply: return loops<V, device_n, multiply>();
    case BlendOp::darken: return loops<V, device_n, darken>();
    case BlendOp::lighten: return loops<V, device_n, lighten>();
    case BlendOp::difference: return loops<V, device_n, difference>();
    case BlendOp::overlay: return loops<V, device_n, overlay>();
    case BlendOp::hard_light: return loops<V, device_n, hard_light>();
    case BlendOp::linear_burn: return loops<V, device_n, burn_form>();
    case BlendOp::linear_dodge: return loops<V, device_n, linear_dodge>();
    case BlendOp::linear_light: return loops<V, device_n, linear_light>();
    case BlendOp::pin_light: return loops<V, device_n, pin_light>();
    default: return blend_of_any_width<V, device_n>(op);
  }
}

}  // namespace
}  // namespace integer_blend

Blend integer_blend_for(PixelKind kind, BlendOp op) {
  using namespace integer_blend;
  switch (kind) {
    case PixelKind::RGB8: return blend_of_bytes<false>(op);
    case PixelKind::DeviceN8: return blend_of_bytes<true>(op);
    case PixelKind::RGB16: return blend_of_any_width<U16x8, false>(op);
    case PixelKind::DeviceN16: return blend_of_any_width<U16x8, true>(op);
    default: return {};
  }
}

LayerBlendFn integer_layer_blend_for(PixelKind kind, BlendOp form) {
  using namespace integer_blend;
  if (kind == PixelKind::RGB8 && form == BlendOp::source_over) return rgb8_layer_source_over;
  if (kind == PixelKind::RGB8g || form != BlendOp::copy) return nullptr;
  return PixelLayout{kind}.channel_size() == 1 ? copy_stored<U8x16> : copy_stored<U16x8>;
}
