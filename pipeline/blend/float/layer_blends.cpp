// The single-precision blends for layers.
#include <utility>

#include "pipeline/blend/float/blends.h"
#include "pipeline/blend/float/kernel.h"

namespace {

using namespace float_blend;

template <class Use, BlendOp form>
[[gnu::flatten]] void blend_layer(int colorants, void* dst, const void* src, int count,
                                  float opacity) {
  const Row<Use, true> layer{static_cast<const typename Use::Channel*>(src), opacity};
  blend_run<Use, form>(colorants, dst, layer, count);
}

template <PixelKind kind, BlendOp form>
constexpr LayerBlendFn layer_blend_of() {
  if constexpr (form == BlendOp::copy ||
                (form == BlendOp::source_over && kind == PixelKind::RGB8)) {
    return nullptr;
  } else {
    return blend_layer<Use<kind, true>, form>;
  }
}

template <PixelKind kind, int... forms>
LayerBlendFn look_up(BlendOp form, std::integer_sequence<int, forms...>) {
  static constexpr LayerBlendFn table[] = {layer_blend_of<kind, BlendOp(forms)>()...};
  return table[int(form)];
}

}  // namespace

LayerBlendFn float_layer_blend_for(PixelKind kind, BlendOp form) {
  if (!is_up_to(form, BlendOp::vivid_light)) return nullptr;
  constexpr std::make_integer_sequence<int, int(BlendOp::vivid_light) + 1> forms;
  switch (kind) {
    case PixelKind::RGB8: return look_up<PixelKind::RGB8>(form, forms);
    case PixelKind::RGB16: return look_up<PixelKind::RGB16>(form, forms);
    case PixelKind::DeviceN8: return look_up<PixelKind::DeviceN8>(form, forms);
    case PixelKind::DeviceN16: return look_up<PixelKind::DeviceN16>(form, forms);
    default: return nullptr;
  }
}
