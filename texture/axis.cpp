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
U32x4 weights(U64x2 low, U64x2 high) {
  return U32x4(_mm_shuffle_ps(F32x4(low), F32x4(high), 0x88)) >> (32 - weight_bits);
}

// Where in a period of `steps` the phases in the even lanes lie. They count 2^32 to the period.
U64x2 position_of(U32x4 phases, uint32_t steps) {
  return U64x2(_mm_mul_epu32(bits(phases), _mm_set1_epi32(int(steps))));
}

// The same for a coordinate, after going back by `bias` / 2^32 periods.
U64x2 position_in_period(F64x2 periods, uint32_t bias, uint32_t steps) {
  const F64x2 fraction = periods - ((periods + rounder) - rounder);
  return position_of(U32x4(fraction + rounder * 0x1p-32) - bias, steps);
}

// Half of one of a texel's 2^shift steps, as a phase: 2^32 is a period of so many texels.
uint32_t half_step(uint32_t texels, int shift) {
  return (((1u << 31) + texels / 2) / texels) >> shift;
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
      return AtMost(AtLeast(u + tolerance, 0), size - 1);
    else
      return u >= -tolerance ? AtMost(u + tolerance, size) : F64x2{} + double(size);
  };
  ForEachFourColumns(x, count, [&](int i, F64x2 low, F64x2 high) {
    if constexpr (wrap == WrapMode::Mirror)
      store(taps.first + i, wrapped<wrap>(whole_parts(position(low), position(high)), size));
    else if constexpr (wrap == WrapMode::Repeat)
      store(taps.first + i, whole_parts(position(low), position(high)));
    else
      store(taps.first + i, Truncate(position(low), position(high)));
  });
}

// A function from coordinates to positions in steps, counted from the centre of the first step.
template <WrapMode wrap>
auto step_positions(const Axis& axis) {
  if constexpr (periodic(wrap)) {
    const uint32_t texels = texels_per_period(wrap, axis.size);
    return [bias = half_step(texels, axis.shift), steps = texels << axis.shift](F64x2 u) {
      return position_in_period(u, bias, steps);
    };
  } else {
    const double step = 1.0 / (1 << axis.shift);
    const double low = (wrap == WrapMode::Clamp ? step : -step) / 2;
    const double high = (wrap == WrapMode::Clamp ? axis.size - 1 : axis.size) + step / 2;
    const double to_fixed = (rounder / full_weight - 0.5) * step;
    return [=](F64x2 u) {
      return U64x2(AtMost(AtLeast(u, low), high) + to_fixed) << (32 - weight_bits);
    };
  }
}

// The taps of four pixels from i on, which lie `weight` of the way from a step to the next.
template <WrapMode wrap>
void store_filtered(Taps& taps, int i, U32x4 step, U32x4 weight, uint32_t size, int shift) {
  U32x4 first = step >> shift;
  if (wrap == WrapMode::Border || wrap == WrapMode::Mirror) first = wrapped<wrap>(first, size);
  store(taps.first + i, first);
  store(taps.second + i, wrapped<wrap>((step + 1) >> shift, size));
  store(taps.weights + i, WeightPairs(weight));
}

template <WrapMode wrap>
void locate_filtered(const Axis& axis, int x, int y, int count, Taps& taps) {
  const PlaneRow coordinate(axis.coordinate, y);
  const auto position = step_positions<wrap>(axis);
  const uint32_t size = axis.size;
  const int shift = axis.shift;
  ForEachFourColumns(x, count, [&](int i, F64x2 low_columns, F64x2 high_columns) {
    const U64x2 low = position(coordinate(low_columns)), high = position(coordinate(high_columns));
    store_filtered<wrap>(taps, i, whole_parts(low, high), weights(low, high), size, shift);
  });
}

// Calls visit(i, four pixels' coordinates) for every fourth i of a stepped run. The coordinates are
// fixed point in 32 bits, which wrap around; only the first and the step are rounded.
template <class Visit>
void for_each_four_steps(const Plane& coordinate, double unit, const SampleRun& run, Visit visit) {
  const auto fixed = [&](double value) { return uint32_t(_mm_cvtsd_si64(F64x2{value * unit})); };
  const uint32_t start = fixed(PlaneRow(coordinate, run.y)(F64x2{double(run.stepped_from)})[0]);
  const uint32_t step = fixed(coordinate.dx), first = start + (run.x - run.stepped_from) * step;
  U32x4 four = {first, first + step, first + 2 * step, first + 3 * step};
  U32x4 next = four + 4 * step;  // Two sums, so that no addition waits for the one before.
  for (int i = 0, count = run.count; i < count; i += 8, four += 8 * step, next += 8 * step) {
    visit(i, four);
    visit(i + 4, next);
  }
}

// Steps a phase, which wraps around as the texture repeats. Only its upper 21 bits count.
template <bool filtered>
void step_repeated(const Axis axis, const SampleRun& run, Taps& taps) {
  const uint32_t size = axis.size, steps = size << axis.shift;
  const uint32_t bias = filtered ? half_step(size, axis.shift) : 0;
  for_each_four_steps(axis.coordinate, 0x1p32, run, [&](int i, U32x4 four) {
    const __m128i phases = bits((four - bias) & ~0x7FFu);
    const U64x2 low = position_of(U32x4(_mm_unpacklo_epi32(phases, phases)), steps);
    const U64x2 high = position_of(U32x4(_mm_unpackhi_epi32(phases, phases)), steps);
    if (!filtered) return store(taps.first + i, whole_parts(low, high));
    store_filtered<WrapMode::Repeat>(taps, i, whole_parts(low, high), weights(low, high), size,
                                     axis.shift);
  });
}

// In 15.17 fixed point. A pixel that shows a part of an image lies within that range, unless the
// whole image is smaller than the pixel.
template <bool filtered>
void step_clamped(const Axis& axis, const SampleRun& run, Taps& taps) {
  constexpr int places = 17;
  const uint32_t size = axis.size;
  const I16x8 last = I16x8(U32x4{} + (size - 1));
  for_each_four_steps(axis.coordinate, 1 << places, run, [&](int i, U32x4 four) {
    const I32x4 position = I32x4(four - (filtered << (places - 1))), index = position >> places;
    const U32x4 texel = U32x4(min(max(I16x8(index), I16x8{}), last));
    if (!filtered) return store(taps.first + i, texel);
    const I32x4 weight = position >> (places - weight_bits) & (full_weight - 1);
    store_filtered<WrapMode::Clamp>(taps, i, texel, U32x4(weight & (index >= 0)), size, 0);
  });
}

using LocateFn = void (*)(const Axis&, int x, int y, int count, Taps&);

template <WrapMode wrap>
constexpr LocateFn locators[2] = {locate_nearest<wrap>, locate_filtered<wrap>};

constexpr const LocateFn* locators_by_wrap[] = {
    locators<WrapMode::Repeat>, locators<WrapMode::Clamp>, locators<WrapMode::Mirror>,
    locators<WrapMode::Border>};

}  // namespace

void Axis::Locate(const SampleRun& run, Taps& taps) const {
  if (!run.stepped()) {
    locators_by_wrap[int(wrap)][filtered](*this, run.x, run.y, run.count, taps);
  } else if (wrap == WrapMode::Repeat) {
    (filtered ? step_repeated<true> : step_repeated<false>)(*this, run, taps);
  } else {
    (filtered ? step_clamped<true> : step_clamped<false>)(*this, run, taps);
  }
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
