// A rounding that no optimiser can leave out.
#pragma once

// For a value that is widened again afterwards. GCC 12's vectoriser takes two such conversions side
// by side for no change at all and deletes them; the empty instruction hides the float from it.
inline float to_single(double value) {
  float single = float(value);
  asm("" : "+x"(single));
  return single;
}
