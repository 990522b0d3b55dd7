// The single-precision blends for drawing.
#include "pipeline/blend/float/blends.h"

#include "pipeline/blend/float/kernel.h"
#include "pipeline/blend/float/table.h"
#include "pipeline/blend/short_cuts.h"

namespace {

using namespace float_blend;

template <class Use, BlendOp op>
[[gnu::flatten]] void blend_solid(BlendContext& context, void* dst, const void* paint, int count) {
  // Solid reads the alpha at index colorants, so RGB has to pass 3 whatever the context holds.
  // blend_row can hand on the context's count, because for RGB neither Row nor blend_run looks at
  // it.
  const int colorants = Use::device_n ? context.colorants : 3;
  const Solid<Use> solid(static_cast<const typename Use::Channel*>(paint), colorants);
  blend_run<Use, op>(colorants, dst, solid, count);
}

template <class Use, BlendOp op, bool stored = false>
[[gnu::flatten]] void blend_row(BlendContext& context, void* dst, const void* paint, int count) {
  const Row<Use, stored> row{static_cast<const typename Use::Channel*>(paint)};
  blend_run<Use, op>(context.colorants, dst, row, count);
}

struct Drawing {
  template <PixelKind kind, BlendOp op>
  static constexpr Blend entry() {
    using U = Use<kind, false>;
    // The range relies on the order of BlendOp: it takes in color_burn, color_dodge, soft_light
    // and color to saturation. With 8-bit channels everything else, linear_burn for one, gets an
    // empty Blend here.
    constexpr bool divides =
        (op >= BlendOp::color_burn && op <= BlendOp::saturation) || op == BlendOp::vivid_light;
    if constexpr (op == BlendOp::copy || (!divides && U::max == 255)) {
      return {};
    } else if constexpr (op == BlendOp::source_over) {
      // Row loads stored pixels differently from paint only in DeviceN, so in RGB this one
      // function serves as both row and stored.
      constexpr BlendFn stored = with_short_cuts<kind, blend_row<U, op, true>>;
      if constexpr (U::device_n)
        return {blend_solid<U, op>, blend_row<U, op>, {stored}};
      else
        return {blend_solid<U, op>, stored, {stored}, {}, true};
    } else {
      return {blend_solid<U, op>, blend_row<U, op>, {U::device_n ? nullptr : blend_row<U, op>}};
    }
  }
};

}  // namespace

Blend float_blend_for(PixelKind kind, BlendOp op) { return look_up<Drawing>(kind, op); }
