// The single-precision blends for drawing.
#include "pipeline/blend/float/blends.h"

#include <utility>

#include "pipeline/blend/float/kernel.h"

namespace {

using namespace float_blend;

template <class Use, BlendOp op>
[[gnu::flatten]] void blend_solid(BlendContext& context, void* dst, const void* paint, int count) {
  const int colorants = Use::device_n ? context.colorants : 3;
  const Solid<Use> solid(static_cast<const typename Use::Channel*>(paint), colorants);
  blend_run<Use, op>(colorants, dst, solid, count);
}

template <class Use, BlendOp op>
[[gnu::flatten]] void blend_row(BlendContext& context, void* dst, const void* paint, int count) {
  const Row<Use, false> row{static_cast<const typename Use::Channel*>(paint)};
  blend_run<Use, op>(context.colorants, dst, row, count);
}

template <class Use, BlendOp op>
constexpr Blend blend_of() {
  constexpr bool divides =
      (op >= BlendOp::color_burn && op <= BlendOp::saturation) || op == BlendOp::vivid_light;
  if constexpr (op != BlendOp::copy && (divides || Use::max == 65535)) {
    return {blend_solid<Use, op>, blend_row<Use, op>};
  } else {
    return {};
  }
}

template <PixelKind kind, int... ops>
Blend look_up(BlendOp op, std::integer_sequence<int, ops...>) {
  static constexpr Blend table[] = {blend_of<Use<kind, false>, BlendOp(ops)>()...};
  return table[int(op)];
}

}  // namespace

Blend float_blend_for(PixelKind kind, BlendOp op) {
  if (!is_up_to(op, BlendOp::vivid_light)) return {};
  constexpr std::make_integer_sequence<int, int(BlendOp::vivid_light) + 1> ops;
  switch (kind) {
    case PixelKind::RGB8: return look_up<PixelKind::RGB8>(op, ops);
    case PixelKind::RGB16: return look_up<PixelKind::RGB16>(op, ops);
    case PixelKind::DeviceN8: return look_up<PixelKind::DeviceN8>(op, ops);
    case PixelKind::DeviceN16: return look_up<PixelKind::DeviceN16>(op, ops);
    default: return {};
  }
}
