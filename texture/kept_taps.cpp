#include "texture/kept_taps.h"

#include <algorithm>
#include <tuple>

#include "platform/lanes.h"

namespace sampling {
namespace {

bool same(const Axis& a, const Axis& b) {
  const auto fields = [](const Axis& axis) {
    const Plane& p = axis.coordinate;
    return std::tie(p.dx, p.dy, p.origin, axis.wrap, axis.size, axis.filtered, axis.shift,
                    axis.edge_tolerance);
  };
  return fields(a) == fields(b);
}

// Sets `lowest` and `highest`. Taps come in fours, and their indices fit the 16-bit lanes that SSE2
// has a minimum and a maximum for.
void find_extent(ColumnTaps& taps, int count) {
  I16x8 low = load<I16x8>(taps.first), high = low;
  for (int i = 0; i < count; i += 4) {
    const I16x8 first = load<I16x8>(taps.first + i), second = load<I16x8>(taps.second + i);
    low = min(low, min(first, second));
    high = max(high, max(first, second));
  }
  taps.lowest = std::min({low[0], low[2], low[4], low[6]});
  taps.highest = std::max({high[0], high[2], high[4], high[6]});
}

}  // namespace

const ColumnTaps& KeptTaps::Locate(const Axis& axis, const SampleRun& run) {
  // An anti-aliased row is stepped except at its ends. The two kinds of run start at different
  // entries, so that the ends don't push the rest out.
  const unsigned place = unsigned(run.x) / batch_size + (run.stepped() ? entry_count / 2 : 0);
  Entry& entry = entries_[place % entry_count];
  const bool same_columns = entry.run.x == run.x && entry.run.count == run.count &&
                            entry.run.stepped_from == run.stepped_from;
  if (!same_columns || !same(entry.axis, axis) || axis.coordinate.dy != 0) {
    entry.axis = axis;
    entry.run = run;
    axis.Locate(run, entry.taps);
    if (axis.filtered) find_extent(entry.taps, run.count);
  }
  return entry.taps;
}

}  // namespace sampling
