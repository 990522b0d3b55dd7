// The one loop of all single-precision blends: a recipe, applied to four pixels at a time.
#pragma once

#include "pipeline/blend/float/quads.h"
#include "pipeline/blend/float/recipes.h"

namespace float_blend {

// The first four channels of four pixels, and their alpha, which in RGB is the fourth.
struct Pixels {
  std::array<Value, 4> channel;
  Value alpha;

  template <class Use>
  Color straight_color() const {
    return NonSeparable<Use>::straight(
        {channel[0].real, channel[1].real, channel[2].real, channel[3].real}, alpha.real);
  }
};

// Pixels in memory: stored ones, or else paint.
template <class Use, bool stored>
struct Row {
  using Channel = typename Use::Channel;
  using Colors = QuadAccess<Channel, stored && Use::device_n>;
  using Alphas = QuadAccess<Channel, false>;

  const Channel* first;
  float opacity = 1;

  Value value(I32x4 whole) const { return {whole, to_float(whole) * opacity}; }
  Value colorant(const Quad& quad, int i) const { return value(Colors::load_one(first + i, quad)); }

  Pixels pixels(const Quad& quad, int colorants) const {
    const FourChannels c = Colors::load_four(first, quad);
    const I32x4 alpha = Use::device_n ? Alphas::load_one(first + colorants, quad) : c[3];
    return {{value(c[0]), value(c[1]), value(c[2]), value(c[3])}, value(alpha)};
  }
};

// One colour. It is read ahead of the loop, so that all work on it alone can be done there too.
template <class Use>
class Solid {
 public:
  using Channel = typename Use::Channel;

  Solid(const Channel* paint, int colorants)
      : paint_(paint), pixels_{{read(0), read(1), read(2), read(3)}, read(colorants)} {}

  Value colorant(Quad, int i) const { return read(i); }
  const Pixels& pixels(Quad, int) const { return pixels_; }

 private:
  Value read(int i) const { return {I32x4{} + paint_[i], to_float(I32x4{} + paint_[i])}; }

  const Channel* paint_;
  Pixels pixels_;
};

template <Term term, Join join>
I32x4 apply(Value s, Value d, Value a, Value b) {
  return join(s, d, term(s.real, d.real, a.real, b.real));
}

// The first four channels as colours. What is not used of them is never computed.
template <class Use, BlendOp op>
FourChannels blend_colors(const Pixels& s, const Pixels& d) {
  constexpr Recipe recipe = recipe_for<Use>(op);
  if constexpr (is_non_separable(op)) {
    constexpr Mix mix = recipe.mix;
    constexpr Join join = recipe.color.join;
    const Color mixed = mix(s.straight_color<Use>(), d.straight_color<Use>());
    const auto blend = [&](int i) {
      const Value si = s.channel[i], di = d.channel[i];
      return join(si, di,
                  mixed_term<Use::max>(mixed[i], si.real, di.real, s.alpha.real, d.alpha.real));
    };
    return {blend(0), blend(1), blend(2), blend(3)};
  } else {
    const auto blend = [&](int i) {
      return apply<recipe.color.term, recipe.color.join>(s.channel[i], d.channel[i], s.alpha,
                                                         d.alpha);
    };
    return {blend(0), blend(1), blend(2), blend(3)};
  }
}

// Every channel is read before it is written, so the paint may be the destination itself.
template <class Use, BlendOp op, class Paint>
void blend_quad(typename Use::Channel* dst, const Paint& paint, const Quad& quad, int colorants) {
  using Channel = typename Use::Channel;
  using Stored = Row<Use, true>;
  constexpr Recipe recipe = recipe_for<Use>(op);

  const Stored under{dst};
  const Pixels &s = paint.pixels(quad, colorants), &d = under.pixels(quad, colorants);
  const Value a = s.alpha, b = d.alpha;
  const I32x4 alpha = apply<recipe.alpha.term, recipe.alpha.join>(a, b, a, b);
  const I16x8 packed_alpha = pack<Channel>(alpha, alpha);
  const auto finish = [&](I32x4 x, I32x4 y) {
    return recipe.cut_at_alpha ? min(pack<Channel>(x, y), packed_alpha) : pack<Channel>(x, y);
  };

  const FourChannels c = blend_colors<Use, op>(s, d);
  Stored::Colors::store_four(dst, quad,
                             {finish(c[0], c[2]), finish(c[1], Use::device_n ? c[3] : alpha)});
  if constexpr (Use::device_n) {
    Stored::Alphas::store_one(dst + colorants, quad, packed_alpha);
    for (int i = 4; i < colorants; ++i) {
      const I32x4 further = apply<recipe.further.term, recipe.further.join>(
          paint.colorant(quad, i), under.colorant(quad, i), a, b);
      Stored::Colors::store_one(dst + i, quad, finish(further, further));
    }
  }
}

template <class Use, BlendOp op, class Paint>
void blend_run(int colorants, void* dst, const Paint& paint, int count) {
  const ptrdiff_t size = Use::device_n ? colorants + 1 : 4;
  Quad quad{0, {0, size, 2 * size, 3 * size}, !Use::device_n};
  do {
    if (__builtin_expect(count < 4, false)) {
      const ptrdiff_t last = (count - 1) * size;
      quad = {quad.first, {0, count / 2 * size, last, last}, false};
    }
    blend_quad<Use, op>(static_cast<typename Use::Channel*>(dst), paint, quad, colorants);
    quad.first += 4 * size;
    count -= 4;
  } while (count > 0);
}

}  // namespace float_blend
