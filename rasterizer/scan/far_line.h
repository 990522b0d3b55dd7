// Lines through points so far away that ordinary arithmetic would misplace their visible part.
#pragma once

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "include/rasterizer_types/geometry.h"

// Nearer than this, stepping in fixed point strays by less than a five-hundredth of a pixel.
inline bool IsFar(PointD p, PointD q) {
  return std::abs(p.x) + std::abs(p.y) + std::abs(q.x) + std::abs(q.y) > 0x1p24;
}

// The points with x·dy − y·dx = moment. Near the image the moment is a small difference of two huge
// products; quadruple precision is slow, but holds a product of doubles exactly.
class FarLine {
 public:
  FarLine(PointD p, PointD q)
      : dx_(widen(q.x) - widen(p.x)),
        dy_(widen(q.y) - widen(p.y)),
        moment_(widen(p.x) * widen(q.y) - widen(q.x) * widen(p.y)) {}

  double x_at(double y) const { return double((moment_ + y * dx_) / dy_); }
  double y_at(double x) const { return double((x * dy_ - moment_) / dx_); }
  double slope() const { return double(dx_ / dy_); }

 private:
  static __float128 widen(double value) { return std::clamp(value, -DBL_MAX, DBL_MAX); }

  __float128 dx_, dy_, moment_;
};
