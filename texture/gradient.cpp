// Distances from a gradient's centre, four pixels at a time.
#include "texture/gradient.h"

#include <algorithm>

#include "texture/double_lanes.h"

namespace sampling {
namespace {

// Clears the sign bit of each lane, so -0.25 becomes 0.25.
F64x2 magnitude(F64x2 v) { return F64x2(U64x2(v) & INT64_MAX); }

template <GradientMode mode>
void locate_on_ramp(const Gradient gradient, int x, int y, int count, Taps& taps) {
  const PlaneRow u_at(gradient.u, y), v_at(gradient.v, y);
  // Positions are fixed point with weight_bits of fraction. On a ramp of 257 entries, 0.3 becomes
  // 78643: entry 76 with a remainder of 819, hence weights of 205 and 819.
  const double end = (gradient.ramp_size - 1) * full_weight;
  const auto position = [&](F64x2 columns) {
    const F64x2 u = u_at(columns), v = v_at(columns);
    const F64x2 distance = mode == GradientMode::Radial ? _mm_sqrt_pd(v * v + u * u)
                                                        : _mm_max_pd(magnitude(v), magnitude(u));
    // AtLeast goes first so that what is not a number becomes 0. The index then stays from 0 to
    // ramp_size - 1.
    return AtMost(AtLeast(distance * gradient.scale + gradient.offset, 0), 1) * end;
  };
  ForEachFourColumns(x, count, [&](int i, F64x2 low, F64x2 high) {
    const U32x4 fixed = U32x4(Truncate(position(low), position(high)));
    store(taps.first + i, fixed >> weight_bits);
    store(taps.weights + i, WeightPairs(fixed & (full_weight - 1)));
  });
}

}  // namespace

// A focus of 0.5 gives a scale of 2 and an offset of -1, so a distance of 0.75 lands at 0.5 and
// anything nearer than the focus at 0. The upper limit keeps the divisor above zero; what is not a
// number counts as 0.
void Gradient::SetFocus(float focus) {
  constexpr float last_focus = 0.99999899f;
  focus = focus > 0 ? std::min(focus, last_focus) : 0;
  scale = 1 / (1 - focus);
  offset = -scale * focus;
}

void Gradient::Locate(int x, int y, int count, Taps& taps) const {
  if (mode == GradientMode::Radial)
    locate_on_ramp<GradientMode::Radial>(*this, x, y, count, taps);
  else
    locate_on_ramp<GradientMode::Rectangular>(*this, x, y, count, taps);
}

}  // namespace sampling
