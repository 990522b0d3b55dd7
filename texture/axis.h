// From device pixels to texel indices and weights along one axis of a texture. This is all that
// wrap modes and filters differ in; it knows no type of texel.
#pragma once

#include <cstdint>
#include <optional>

#include "include/rasterizer_types/modes.h"
#include "pipeline/source_unit.h"
#include "texture/plane.h"

namespace sampling {

// Spans are worked in batches of this many pixels.
constexpr int batch_size = 256;

constexpr int weight_bits = 10;
constexpr int full_weight = 1 << weight_bits;

// For each pixel of a batch. Nearest sampling has only `first`.
struct alignas(16) Taps {
  uint32_t first[batch_size], second[batch_size];
  uint32_t weights[batch_size];  // The first's in the low half, the second's in the high half.
};

struct Axis {
  // In periods for Repeat, in double periods for Mirror, else in texels.
  Plane coordinate;
  WrapMode wrap = WrapMode::Clamp;
  int size = 1;  // Border gives this index for what lies outside.

  // A filter mixes neighbouring steps, of which a texel has 2^shift. With one step that is
  // bilinear; with more, only the last of a texel's steps has a neighbour of another colour.
  bool filtered = false;
  int shift = 0;

  // Unfiltered, a coordinate this little before a texel's edge counts as on it.
  double edge_tolerance = 0;

  // Fills in the taps of at most batch_size pixels, rounded up to fours. They lie inside the
  // texture whatever the coordinates are. A stepped run needs Repeat, or Clamp with a shift of 0.
  void Locate(const SampleRun& run, Taps& taps) const;

  // Where the columns of every row fall on the centres of successive texels: column 0's texel.
  std::optional<int> texel_offset() const;
};

}  // namespace sampling
