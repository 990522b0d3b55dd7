// The single-precision blends for layers.
#include "pipeline/blend/float/blends.h"
#include "pipeline/blend/float/kernel.h"
#include "pipeline/blend/float/table.h"

namespace {

using namespace float_blend;

template <class Use, BlendOp form>
[[gnu::flatten]] void blend_layer(int colorants, void* dst, const void* src, int count,
                                  float opacity) {
  const Row<Use, true> layer{static_cast<const typename Use::Channel*>(src), opacity};
  blend_run<Use, form>(colorants, dst, layer, count);
}

struct Layers {
  template <PixelKind kind, BlendOp form>
  static constexpr LayerBlendFn entry() {
    if constexpr (form == BlendOp::copy ||
                  (form == BlendOp::source_over && kind == PixelKind::RGB8)) {
      return nullptr;
    } else {
      return blend_layer<Use<kind, true>, form>;
    }
  }
};

}  // namespace

LayerBlendFn float_layer_blend_for(PixelKind kind, BlendOp form) {
  return look_up<Layers>(kind, form);
}
