// Unless a texture is turned, the columns of every row fall on the same texels. So their taps are
// kept, with all that they were located from: nobody has to say when they are out of date.
#pragma once

#include "texture/axis.h"

namespace sampling {

struct ColumnTaps : Taps {
  uint32_t lowest, highest;  // Of the texels that a filter's taps name.
};

class KeptTaps {
 public:
  // As Axis::Locate. The result lasts until the next call.
  const ColumnTaps& Locate(const Axis& axis, const SampleRun& run);

 private:
  struct Entry {
    Axis axis;
    SampleRun run{};
    ColumnTaps taps;
  };
  // One for each batch of a row of 4096 pixels.
  static constexpr unsigned entry_count = 16;

  Entry entries_[entry_count];
};

}  // namespace sampling
