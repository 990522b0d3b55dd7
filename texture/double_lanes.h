// Coordinates in double precision, two to a register.
#pragma once

#include "platform/lanes.h"
#include "texture/axis.h"
#include "texture/plane.h"

namespace sampling {

using F64x2 = double __attribute__((vector_size(16)));

// Where either is not a number, these give y.
inline F64x2 AtMost(F64x2 x, double y) { return _mm_min_pd(x, _mm_set1_pd(y)); }
inline F64x2 AtLeast(F64x2 x, double y) { return _mm_max_pd(x, _mm_set1_pd(y)); }

// What doesn't fit becomes the most negative number.
inline I32x4 Truncate(F64x2 low, F64x2 high) {
  return I32x4(_mm_unpacklo_epi64(_mm_cvttpd_epi32(low), _mm_cvttpd_epi32(high)));
}

inline U32x4 WeightPairs(U32x4 second) { return (full_weight - second) | second << 16; }

// A plane along one row. It is evaluated anew at each column, so that a value doesn't depend on
// where its span began. A stepped run takes only its start from here.
struct PlaneRow {
  PlaneRow(const Plane& plane, int y) : dx(plane.dx), row(y * plane.dy), origin(plane.origin) {}

  F64x2 operator()(F64x2 columns) const { return (columns * dx + row) + origin; }

  double dx, row, origin;
};

// Calls visit(i, columns x + i and the next, the two after) for every fourth i below count.
template <class Visit>
void ForEachFourColumns(int x, int count, Visit visit) {
  F64x2 columns = F64x2{0, 1} + double(x);
  for (int i = 0; i < count; i += 4, columns += 4) visit(i, columns, columns + 2);
}

}  // namespace sampling
