// How each operation's term is rounded and joined with paint and pixel. That differs between
// drawing and layers, and between RGB and DeviceN, by no more than the last bit.
#pragma once

#include <type_traits>

#include "include/rasterizer_types/modes.h"
#include "pipeline/blend/float/non_separable.h"
#include "pipeline/blend/float/terms.h"
#include "pipeline/pixel_layout.h"
#include "platform/channel.h"

namespace float_blend {

// Where a blend is used: on which kind of pixel, and whether for drawing or for a layer.
template <PixelKind kind, bool is_layer>
struct Use {
  using Channel = std::conditional_t<PixelLayout{kind}.channel_size() == 1, uint8_t, uint16_t>;
  static constexpr int max = channel_max<Channel>;
  static constexpr bool device_n = PixelLayout{kind}.device_n();
  static constexpr bool layer = is_layer;
};

// One channel of four pixels. Only `real` is scaled by a layer's opacity, so layers can't be joined
// in a way that takes s whole.
struct Value {
  I32x4 whole;
  F32x4 real;
};

using Join = I32x4 (*)(Value s, Value d, F32x4 term);

inline I32x4 round_term(Value s, Value d, F32x4 x) { return s.whole + d.whole - round_to_int(x); }
inline I32x4 round_with_s(Value s, Value d, F32x4 x) { return d.whole + round_to_int(s.real - x); }
inline I32x4 round_all(Value s, Value d, F32x4 x) { return round_to_int(s.real + d.real - x); }

inline I32x4 add_to_s(Value s, Value, F32x4 rest) { return s.whole + round_to_int(rest); }
inline I32x4 add_to_d(Value, Value d, F32x4 rest) { return d.whole + round_to_int(rest); }
inline I32x4 round_sum(Value s, Value, F32x4 rest) { return round_to_int(s.real + rest); }

struct Formula {
  Term term;  // Null for the channels that are mixed.
  Join join;
};

// A formula for the alpha gets the alphas as s and d too.
struct Recipe {
  Formula color, alpha;
  Formula further;    // For colorants from the fifth on.
  Mix mix;            // Null in separable operations.
  bool cut_at_alpha;  // No colour may end above the new alpha.
};

template <int M>
constexpr Term term_of(BlendOp op) {
  switch (op) {
    case BlendOp::source_over: return source_over<M>;
    case BlendOp::screen: return screened_paint<M>;
    case BlendOp::exclusion: return exclusion<M>;
    case BlendOp::multiply: return multiply<M>;
    case BlendOp::darken: return darken<M>;
    case BlendOp::lighten: return lighten<M>;
    case BlendOp::difference: return difference<M>;
    case BlendOp::overlay: return overlay<M>;
    case BlendOp::hard_light: return hard_light<M>;
    case BlendOp::color_burn: return color_burn<M>;
    case BlendOp::color_dodge: return color_dodge<M>;
    case BlendOp::soft_light: return soft_light<M>;
    case BlendOp::linear_burn: return overlap<M>;
    case BlendOp::linear_dodge: return linear_dodge;
    case BlendOp::linear_light: return linear_light<M>;
    case BlendOp::pin_light: return pin_light<M>;
    case BlendOp::vivid_light: return vivid_light<M>;
    default: return nullptr;
  }
}

template <class Use>
constexpr Mix mix_of(BlendOp op) {
  switch (op) {
    case BlendOp::color: return NonSeparable<Use>::color;
    case BlendOp::hue: return NonSeparable<Use>::hue;
    case BlendOp::luminosity: return NonSeparable<Use>::luminosity;
    case BlendOp::saturation: return NonSeparable<Use>::saturation;
    default: return nullptr;
  }
}

constexpr bool is_non_separable(BlendOp op) {
  return op >= BlendOp::color && op <= BlendOp::saturation;
}

struct Formulas {
  Formula color, alpha;
};

// The usual case: the union of the alphas is rounded in the same way as the colours.
template <int M>
constexpr Formulas joined_by(Join join, BlendOp op) {
  return {{term_of<M>(op), join}, {overlap<M>, join}};
}

constexpr Formulas both(Formula formula) { return {formula, formula}; }

template <int M>
constexpr Formulas rgb_drawing(BlendOp op) {
  const Formula color = {term_of<M>(op), round_term};
  switch (op) {
    case BlendOp::source_over: return both({under_paint<M>, add_to_s});
    case BlendOp::screen: return both({screened_paint<M>, add_to_d});
    case BlendOp::overlay:
    case BlendOp::hard_light:
    case BlendOp::soft_light: return joined_by<M>(round_with_s, op);
    case BlendOp::linear_burn: return both({overlap_scaled_first<M>, round_term});
    case BlendOp::linear_dodge: return {color, {overlap_scaled_first<M>, round_term}};
    case BlendOp::linear_light: return {color, {source_over<M>, round_term}};
    case BlendOp::pin_light: return both(color);
    default: return joined_by<M>(is_non_separable(op) ? round_all : round_term, op);
  }
}

template <int M>
constexpr Formulas device_n_drawing(BlendOp op) {
  const Formula exact_union = {M == 255 ? overlap<M> : exact_overlap, round_term};
  return {op == BlendOp::linear_burn ? exact_union : rgb_drawing<M>(op).color, exact_union};
}

template <int M>
constexpr Formulas rgb_layer(BlendOp op) {
  switch (op) {
    case BlendOp::source_over: return both({source_over<M>, round_with_s});
    case BlendOp::screen: return both({screened_paint<M>, add_to_d});
    case BlendOp::exclusion:
    case BlendOp::linear_burn:
    case BlendOp::linear_dodge: return joined_by<M>(round_all, op);
    case BlendOp::linear_light:
      return {{linear_light_scaled_last<M>, round_all}, {overlap<M>, round_all}};
    default: return joined_by<M>(is_non_separable(op) ? round_all : round_with_s, op);
  }
}

template <int M>
constexpr Formulas device_n_layer(BlendOp op) {
  const Formula over = {under_layer<M>, round_sum};
  switch (op) {
    case BlendOp::source_over: return both(over);
    case BlendOp::linear_burn:
    case BlendOp::linear_dodge:
    case BlendOp::linear_light: return {{term_of<M>(op), round_with_s}, over};
    default: return {rgb_layer<M>(op).color, over};
  }
}

template <class Use>
constexpr Recipe recipe_for(BlendOp op) {
  constexpr int M = Use::max;
  const Formulas drawing = Use::device_n ? device_n_drawing<M>(op) : rgb_drawing<M>(op);
  const Formulas layer = Use::device_n ? device_n_layer<M>(op) : rgb_layer<M>(op);
  const auto [color, alpha] = Use::layer ? layer : drawing;

  // These would invert a spot colour, or have no meaning for one: it is painted over instead.
  const bool process_only =
      op == BlendOp::exclusion || op == BlendOp::difference || is_non_separable(op);
  const Formula over = {Use::layer ? under_layer<M> : under_paint<M>, round_sum};

  const bool cut_at_alpha = op == BlendOp::soft_light ||
                            (op == BlendOp::linear_burn && !Use::device_n) ||
                            (op >= BlendOp::linear_dodge && op <= BlendOp::pin_light);
  return {color, alpha, process_only ? over : color, mix_of<Use>(op), cut_at_alpha};
}

}  // namespace float_blend
