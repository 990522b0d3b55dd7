// The blend operations that need no division, rounded once to nearest and kept within 0 to 1.
//
// s and d are channels of paint and destination, a and b their pixels' alphas, and r = a + b − a·b
// is the new alpha. A lane's maximum is 1, so ~x is 1 − x. Alpha lanes go through the same formula
// as colours, with s = a and d = b, unless it says otherwise. Colours may exceed their alphas.
#pragma once

#include "pipeline/blend/integer/arithmetic.h"

namespace integer_blend {

// Masks, for the few operations that don't treat all channels alike.
template <class V>
struct Roles {
  V alpha;
  V alpha_or_spot;  // Spot colorants are those from the fifth on.
  V knocked_out;
};

template <class V>
V over(V top, V bottom, V top_alpha) {
  return add_saturated(top, product(bottom, ~top_alpha));
}

// s
template <class V>
V copy(V s, V, V, V, Roles<V>) {
  return s;
}

// s + d(1 − a)
template <class V>
V source_over(V s, V d, V a, V, Roles<V>) {
  return over(s, d, a);
}

// d + s(1 − d)
template <class V>
V screen(V s, V d, V, V, Roles<V>) {
  return d + product(s, ~d);
}

// s(1 − d) + d(1 − s); source_over for alpha and spots
template <class V>
V exclusion(V s, V d, V a, V, Roles<V> roles) {
  const V plain = roles.alpha_or_spot;
  return rounded(times(s, ~d | plain) + times(d, ~select(plain, a, s)));
}

// s(1 − b) + d(1 − a) + s·d
template <class V>
V multiply(V s, V d, V a, V b, Roles<V>) {
  return rounded(times(s, ~b) + times(d, ~a) + times(s, d));
}

// s + d − max(s·b, d·a)
template <class V>
V darken(V s, V d, V a, V b, Roles<V>) {
  return min(over(s, d, a), over(d, s, b));
}

// s + d − min(s·b, d·a)
template <class V>
V lighten(V s, V d, V a, V b, Roles<V>) {
  return max(over(s, d, a), over(d, s, b));
}

// s(1 − b) + d(1 − a) + |s·b − d·a|; source_over for alpha and spots
template <class V>
V difference(V s, V d, V a, V b, Roles<V> roles) {
  const auto sb = times(s, b), da = times(d, a & ~roles.alpha_or_spot);
  return rounded(times(s, ~b) + times(d, ~a) + (sb - da) + (da - sb));
}

// d + s(1 − b) + (2s − a)·min(d, b − d)
template <class V>
V overlay(V paint, V under, V paint_alpha, V under_alpha, Roles<V>) {
  const auto formula = [](I16x8 s, I16x8 d, I16x8 a, I16x8 b) {
    return d + signed_products(s, b ^ 255, s + s - a, min(d, b - d));
  };
  return with_signs(formula, paint, under, paint_alpha, under_alpha);
}

// overlay, with paint and destination exchanged
template <class V>
V hard_light(V s, V d, V a, V b, Roles<V> roles) {
  return overlay(d, s, b, a, roles);
}

// s + d − a·b
template <class V>
V uncut_linear_burn(V s, V d, V a, V b, Roles<V>) {
  return sum_less(s, d, product(a, b));
}

template <class V>
V at_most_new_alpha(V color, V a, V b) {
  return min(color, a + b - product(a, b));
}

// min(s + d − a·b, r)
template <class V>
V linear_burn(V s, V d, V a, V b, Roles<V> roles) {
  return at_most_new_alpha(uncut_linear_burn(s, d, a, b, roles), a, b);
}

// min(s + d, r)
template <class V>
V linear_dodge(V s, V d, V a, V b, Roles<V>) {
  return at_most_new_alpha(add_saturated(s, d), a, b);
}

// min(s + d − (a − s)b, r)
template <class V>
V linear_light(V s, V d, V a, V b, Roles<V>) {
  const V term = product(distance(a, s), b), less = at_most(s, a);
  return at_most_new_alpha(add_saturated(sum_less(s, d, term & less), term & ~less), a, b);
}

// The smaller of d + s(1 − b) and s + d(1 − a) + s·b where 2s ≤ a, else the larger of d + s(1 − b)
// and s + d(1 − a) + (s − a)b; at most r
template <class V>
V pin_light(V s, V d, V a, V b, Roles<V>) {
  const V dark = at_most(s, sub_saturated(a, s));
  const V offset = a & ~dark;
  // A negative t·b is summed as t + |t|(1 − b).
  const V t = distance(s, offset), negative = at_most(s, offset);
  const V pin = add_saturated(s - (t & negative), rounded(times(d, ~a) + times(t, b ^ negative)));
  const V kept = over(d, s, b);
  return at_most_new_alpha(max(kept ^ dark, pin ^ dark) ^ dark, a, b);
}

// s·d
template <class V>
V modulate(V s, V d, V, V, Roles<V>) {
  return product(s, d);
}

// d + s·b; d for alpha and where a = 0
template <class V>
V add_atop(V s, V d, V a, V b, Roles<V> roles) {
  return add_saturated(d, product(s & ~(roles.alpha | is_zero(a)), b));
}

// s·b + d·a; d for alpha
template <class V>
V tint(V s, V d, V a, V b, Roles<V> roles) {
  return rounded(times(s & ~roles.alpha, b) + times(d, a | roles.alpha));
}

// tint, with each product rounded
template <class V>
V twice_rounded_tint(V s, V d, V a, V b, Roles<V> roles) {
  return add_saturated(product(s & ~roles.alpha, b), product(d, a | roles.alpha));
}

// d·a; d where b = 0
template <class V>
V destination_in(V, V d, V a, V b, Roles<V>) {
  return product(d, a | is_zero(b));
}

// d + d(s − a); d where a = 0
template <class V>
V multiply_atop(V s, V d, V a, V, Roles<V>) {
  return less_or_more(at_most(s, a), d, product(d, distance(s, a) & ~is_zero(a)));
}

// multiply_atop, where a gain that only just rounds up is rounded down, as shifting a negative
// d(a − s) does: the undivided product is one less.
template <class V>
V shifted_multiply_atop(V s, V d, V a, V, Roles<V>) {
  const V less = at_most(s, a), factor = distance(s, a) & ~is_zero(a), unit = V{} - ~less;
  return less_or_more(less, d, factor - rounded(times(~d, factor) + times(unit, unit)));
}

// s + d(1 − a) where knocked out, else d + s(1 − b); s where b = 0
template <class V>
V overprint(V s, V d, V a, V b, Roles<V> roles) {
  const V knock = roles.knocked_out, there = d & ~is_zero(b);
  return over(select(knock, s, there), select(knock, there, s), select(knock, a, b));
}

}  // namespace integer_blend
