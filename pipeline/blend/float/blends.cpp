// The single-precision blends for drawing.
#include "pipeline/blend/float/blends.h"

#include "pipeline/blend/float/kernel.h"
#include "pipeline/blend/float/table.h"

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

struct Drawing {
  template <PixelKind kind, BlendOp op>
  static constexpr Blend entry() {
    using U = Use<kind, false>;
    constexpr bool divides =
        (op >= BlendOp::color_burn && op <= BlendOp::saturation) || op == BlendOp::vivid_light;
    if constexpr (op != BlendOp::copy && (divides || U::max == 65535)) {
      return {blend_solid<U, op>, blend_row<U, op>};
    } else {
      return {};
    }
  }
};

}  // namespace

Blend float_blend_for(PixelKind kind, BlendOp op) { return look_up<Drawing>(kind, op); }
