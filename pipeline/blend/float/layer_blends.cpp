// The single-precision blends for layers.
#include "pipeline/blend/float/blends.h"
#include "pipeline/blend/float/kernel.h"
#include "pipeline/blend/float/table.h"
#include "pipeline/blend/short_cuts.h"

namespace {

using namespace float_blend;

template <class Use, BlendOp form>
[[gnu::flatten]] void blend_layer(BlendContext& context, void* dst, const void* src, int count) {
  // The opacity scales only the real part of each Value, and the whole part stays as stored: at
  // 0.5, a channel of 40000 is read as whole 40000 and real 20000.
  const Row<Use, true> layer{static_cast<const typename Use::Channel*>(src), context.opacity};
  blend_run<Use, form>(context.colorants, dst, layer, count);
}

struct Layers {
  template <PixelKind kind, BlendOp form>
  static constexpr BlendFn entry() {
    // layer_blend_for asks the integer blends first, so a form that is null here exists only if
    // they supplied it.
    if constexpr (form == BlendOp::copy ||
                  (form == BlendOp::source_over && kind == PixelKind::RGB8)) {
      return nullptr;
    } else if constexpr (form == BlendOp::source_over) {
      return with_short_cuts<kind, blend_layer<Use<kind, true>, form>>;
    } else {
      return blend_layer<Use<kind, true>, form>;
    }
  }
};

}  // namespace

BlendFn float_layer_blend_for(PixelKind kind, BlendOp form) { return look_up<Layers>(kind, form); }
