// What makes each separable operation what it is. s and d are one channel of the paint and of the
// pixel under it, a and b their alphas, all premultiplied and from 0 to M. An operation with the
// blend function B of the straight colours cs = s/a and cd = d/b gives
//
//   s + d − X,   where   X = (s·b + d·a − a·b·B(cs, cd)) / M,
//
// and the functions here are these terms X. The order of their steps decides the last bit of a
// 16-bit result: they must not be rearranged.
#pragma once

#include <cfloat>

#include "platform/lanes.h"

namespace float_blend {

using Term = F32x4 (*)(F32x4 s, F32x4 d, F32x4 a, F32x4 b);

template <int M>
constexpr float unit = 1.0f / M;

// Never infinite, however faint a layer is.
inline F32x4 reciprocal_or_zero(F32x4 v) { return v >= FLT_MIN ? 1 / v : 0; }

// X, given b·B.
template <int M>
F32x4 term_from(F32x4 blended, F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return (s * b + d * a - blended * a) * unit<M>;
}

// B = cs
template <int M>
F32x4 source_over(F32x4, F32x4 d, F32x4 a, F32x4) {
  return d * unit<M> * a;
}

// B = cs + cd − 2·cs·cd
template <int M>
F32x4 exclusion(F32x4 s, F32x4 d, F32x4, F32x4) {
  return s * d * (2 * unit<M>);
}

// B = cs·cd
template <int M>
F32x4 multiply(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return ((b - d) * s + d * a) * unit<M>;
}

// B = min(cs, cd)
template <int M>
F32x4 darken(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return max(s * b, d * a) * unit<M>;
}

// B = max(cs, cd)
template <int M>
F32x4 lighten(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return min(s * b, d * a) * unit<M>;
}

// B = |cs − cd|
template <int M>
F32x4 difference(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return min(s * b, d * a) * (2 * unit<M>);
}

// B = 2·cs·cd up to cs = 1/2, then 1 − 2·(1 − cs)·(1 − cd)
template <int M>
F32x4 hard_light(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const F32x4 dark = s * b + d * a - 2 * (s * d);
  return (s + s > a ? a * b - dark : dark) * unit<M>;
}

// B = hard_light(cd, cs)
template <int M>
F32x4 overlay(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return hard_light<M>(d, s, b, a);
}

// B = cs + cd − 1. Its X, the overlap of the two alphas, is also what makes their union.
template <int M>
F32x4 overlap(F32x4, F32x4, F32x4 a, F32x4 b) {
  return a * b * unit<M>;
}

// B = cs + cd
inline F32x4 linear_dodge(F32x4, F32x4, F32x4, F32x4) { return F32x4{}; }

// B = cd + 2·cs − 1
template <int M>
F32x4 linear_light(F32x4 s, F32x4, F32x4 a, F32x4 b) {
  return (a - s) * (b * unit<M>);
}

// B = min(cd, 2·cs) up to cs = 1/2, then max(cd, 2·cs − 1)
template <int M>
F32x4 pin_light(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const I32x4 light = s + s > a;
  const F32x4 unit_a = a * unit<M>, unit_b = b * unit<M>;
  const F32x4 kept = s * unit_b, pinned = d * unit_a - (s - (light ? a : 0)) * unit_b;
  return light ? min(kept, pinned) : max(kept, pinned);
}

// The four that divide. Tinting and adding leave colours above their alpha. Where a B has a pole or
// a jump there, such a colour counts as 1: a destination's in all four, paint in color_dodge and
// vivid_light. So every X stays within a few times M.

// B = 1 − min(1, (1 − cd) / cs), where 0/0 is 0
template <int M>
F32x4 color_burn(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return term_from<M>(b - limited_to((b - d) * a / s, b), s, d, a, b);
}

// B = min(1, cd / (1 − cs)), where 0/0 is 0
template <int M>
F32x4 color_dodge(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  return term_from<M>(limited_to(d * a / (a - min(s, a)), b), s, d, a, b);
}

// B = color_burn(2·cs, cd) up to cs = 1/2, then color_dodge(2·cs − 1, cd)
template <int M>
F32x4 vivid_light(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const F32x4 gain = min(a * 0.5f / min(s, a - min(s, a)), splat(M));
  const F32x4 mirror = s + s <= a ? b : 0;  // Burning is dodging the negative.
  const F32x4 dodged = min(gain * absolute(mirror - min(d, b)), b);
  return term_from<M>(absolute(mirror - dodged), s, d, a, b);
}

// B = cd + (2·cs − 1)·E, with E = cd − cd² up to cs = 1/2,
// then ((16·cd − 12)·cd + 4)·cd − cd up to cd = 1/4, then √cd − cd
template <int M>
F32x4 soft_light(F32x4 s, F32x4 d, F32x4 a, F32x4 b) {
  const F32x4 within = min(d, b);
  const F32x4 cd = within * reciprocal_or_zero(b);
  const F32x4 lifted =
      within > b * 0.25f ? square_root(within * b) : ((cd * 16 - 12) * cd + 4) * within;
  const F32x4 strength = s + s - a;
  const F32x4 e = strength > 0 ? lifted - within : (1 - cd) * within;
  return (s * b + (d - within) * a - e * strength) * unit<M>;
}

// The same terms in another order of steps, for the blends that round them so.

template <int M>
F32x4 overlap_scaled_first(F32x4, F32x4, F32x4 a, F32x4 b) {
  return a * unit<M> * b;
}

// Without the error of single precision, for whole 16-bit alphas.
inline F32x4 exact_overlap(F32x4, F32x4, F32x4 a, F32x4 b) {
  return to_float(I32x4(mul16(U16x8(round_to_int(a)), U16x8(round_to_int(b)))));
}

template <int M>
F32x4 linear_light_scaled_last(F32x4 s, F32x4, F32x4 a, F32x4 b) {
  return (a - s) * b * unit<M>;
}

// Not X, but what is left of one side, to be added to all of the other.

// B = cs + cd − cs·cd, as s − X
template <int M>
F32x4 screened_paint(F32x4 s, F32x4 d, F32x4, F32x4) {
  return s * (splat(M) - d) * unit<M>;
}

// B = cs, as d − X
template <int M>
F32x4 under_paint(F32x4, F32x4 d, F32x4 a, F32x4) {
  return d * unit<M> * (splat(M) - a);
}

template <int M>
F32x4 under_layer(F32x4, F32x4 d, F32x4 a, F32x4) {
  return d * (1 - a * unit<M>);
}

}  // namespace float_blend
