// The wrap modes, four pixels at a time.
#include "texture/axis.h"

#include <cmath>

#include "texture/double_lanes.h"

namespace sampling {
namespace {

// Adding this leaves a number rounded to an integer in the low bits of the sum; adding a 2^n-th
// of it, rounded to n binary places.
constexpr double rounder = 0x1.8p52;

constexpr bool periodic(WrapMode wrap) {
  return wrap == WrapMode::Repeat || wrap == WrapMode::Mirror;
}

constexpr uint32_t texels_per_period(WrapMode wrap, uint32_t size) {
  return wrap == WrapMode::Mirror ? 2 * size : size;
}

// Positions are 32.32 fixed point.
U32x4 whole_parts(U64x2 low, U64x2 high) {
  return U32x4(_mm_shuffle_ps(F32x4(low), F32x4(high), 0xDD));
}
U32x4 fractions(U64x2 low, U64x2 high) {
  return U32x4(_mm_shuffle_ps(F32x4(low), F32x4(high), 0x88));
}

// Where in a period of `steps` a coordinate lies, after going back by `bias` / 2^32 periods.
U64x2 position_in_period(F64x2 periods, uint32_t bias, uint32_t steps) {
  const F64x2 fraction = periods - ((periods + rounder) - rounder);
  const U32x4 phase = U32x4(fraction + rounder * 0x1p-32) - bias;
  return U64x2(_mm_mul_epu32(bits(phase), _mm_set1_epi32(int(steps))));
}

// The texel for an index from -1 (Border only) to one past the texture or the period. Indices are
// small enough for the minimum and maximum of 16-bit lanes, the only ones that SSE2 has.
template <WrapMode wrap>
U32x4 wrapped(U32x4 index, uint32_t size) {
  const auto least = [](U32x4 p, U32x4 q) { return U32x4(min(I16x8(p), I16x8(q))); };
  switch (wrap) {
    case WrapMode::Repeat: return index & U32x4(I32x4(index) < int(size));
    case WrapMode::Clamp: return least(index, U32x4{} + (size - 1));
    case WrapMode::Mirror: return U32x4(max(I16x8(least(index, 2 * size - 1 - index)), I16x8{}));
    default: return U32x4(min(U16x8(index), U16x8(U32x4{} + size)));  // Unsigned, -1 is large.
  }
}

template <WrapMode wrap>
void locate_nearest(const Axis& axis, int x, int y, int count, Taps& taps) {
  const PlaneRow coordinate(axis.coordinate, y);
  const uint32_t size = axis.size;
  const double tolerance = axis.edge_tolerance;
  const auto position = [&](F64x2 columns) {
    const F64x2 u = coordinate(columns);
    if constexpr (periodic(wrap))
      return position_in_period(u, 0, texels_per_period(wrap, size));
    else if constexpr (wrap == WrapMode::Clamp)
      return at_most(at_least(u + tolerance, 0), size - 1);
    else
      return u >= -tolerance ? at_most(u + tolerance, size) : F64x2{} + double(size);
  };
  for_each_four_columns(x, count, [&](int i, F64x2 low, F64x2 high) {
    if constexpr (wrap == WrapMode::Mirror)
      store(taps.first + i, wrapped<wrap>(whole_parts(position(low), position(high)), size));
    else if constexpr (wrap == WrapMode::Repeat)
      store(taps.first + i, whole_parts(position(low), position(high)));
    else
      store(taps.first + i, truncate(position(low), position(high)));
  });
}

// A function from coordinates to positions in steps, counted from the centre of the first step.
template <WrapMode wrap>
auto step_positions(const Axis& axis) {
  if constexpr (periodic(wrap)) {
    const uint32_t texels = texels_per_period(wrap, axis.size);
    const uint32_t half_step = (((1u << 31) + texels / 2) / texels) >> axis.shift;
    return [=, steps = texels << axis.shift](F64x2 u) {
      return position_in_period(u, half_step, steps);
    };
  } else {
    const double step = 1.0 / (1 << axis.shift);
    const double low = (wrap == WrapMode::Clamp ? step : -step) / 2;
    const double high = (wrap == WrapMode::Clamp ? axis.size - 1 : axis.size) + step / 2;
    const double to_fixed = (rounder / full_weight - 0.5) * step;
    return [=](F64x2 u) {
      return U64x2(at_most(at_least(u, low), high) + to_fixed) << (32 - weight_bits);
    };
  }
}

template <WrapMode wrap>
void locate_filtered(const Axis& axis, int x, int y, int count, Taps& taps) {
  const PlaneRow coordinate(axis.coordinate, y);
  const auto position = step_positions<wrap>(axis);
  const uint32_t size = axis.size;
  const int shift = axis.shift;
  for_each_four_columns(x, count, [&](int i, F64x2 low_columns, F64x2 high_columns) {
    const U64x2 low = position(coordinate(low_columns)), high = position(coordinate(high_columns));
    const U32x4 step = whole_parts(low, high);
    U32x4 first = step >> shift;
    if (wrap == WrapMode::Border || wrap == WrapMode::Mirror) first = wrapped<wrap>(first, size);
    store(taps.first + i, first);
    store(taps.second + i, wrapped<wrap>((step + 1) >> shift, size));
    store(taps.weights + i, weight_pairs(fractions(low, high) >> (32 - weight_bits)));
  });
}

using LocateFn = void (*)(const Axis&, int x, int y, int count, Taps&);

template <WrapMode wrap>
constexpr LocateFn locators[2] = {locate_nearest<wrap>, locate_filtered<wrap>};

constexpr const LocateFn* locators_by_wrap[] = {
    locators<WrapMode::Repeat>, locators<WrapMode::Clamp>, locators<WrapMode::Mirror>,
    locators<WrapMode::Border>};

}  // namespace

void Axis::locate(int x, int y, int count, Taps& taps) const {
  locators_by_wrap[int(wrap)][filtered](*this, x, y, count, taps);
}

std::optional<int> Axis::texel_offset() const {
  // Only a power of two divides the phase evenly; with other sizes a texel's centre can be missed.
  if (coordinate.dy != 0 || (filtered && periodic(wrap) && (size & (size - 1)))) return {};
  // The tolerances let through the rounding of a reciprocal, and nothing that could move a tap.
  const Plane texels = coordinate * (periodic(wrap) ? texels_per_period(wrap, size) : 1);
  if (!(std::abs(texels.dx - 1) < 1e-15 && std::abs(texels.origin) < 1e6)) return {};
  const double offset = std::floor(texels.origin);
  if (std::abs(texels.origin - offset - 0.5) > 1e-11) return {};
  return int(offset);
}

}  // namespace sampling
