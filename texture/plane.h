// Values that change linearly over the device, as texture coordinates and vertex colours do.
#pragma once

#include <type_traits>

#include "include/rasterizer_types/geometry.h"
#include "platform/rounding.h"

namespace sampling {

// dx·x + dy·y + origin
struct Plane {
  double dx = 0, dy = 0, origin = 0;

  Plane operator*(double factor) const { return {dx * factor, dy * factor, origin * factor}; }
};

// Finds the planes that take given values at three points.
class PlaneSolver {
 public:
  explicit PlaneSolver(const PointD p[3]) : p_(p) {
    const double area =
        (p[2].y - p[1].y) * p[0].x + (p[0].y - p[2].y) * p[1].x + (p[1].y - p[0].y) * p[2].x;
    if (area != 0) inverse_area_ = 1 / area;
  }

  // Points on one line give level planes through the first value.
  bool degenerate() const { return inverse_area_ == 0; }

  // Each coefficient is rounded to `Precision` before it is used further.
  template <class Precision>
  Plane Solve(float v0, float v1, float v2) const {
    const auto rounded = [](double v) {
      return std::is_same_v<Precision, float> ? to_single(v) : v;
    };
    const double dx =
        rounded(((v1 - v2) * p_[0].y + (v2 - v0) * p_[1].y + (v0 - v1) * p_[2].y) * inverse_area_);
    const double dy =
        rounded(((v2 - v1) * p_[0].x + (v0 - v2) * p_[1].x + (v1 - v0) * p_[2].x) * inverse_area_);
    return {dx, dy, rounded(v0 - dx * p_[0].x - dy * p_[0].y)};
  }

 private:
  const PointD* p_;
  double inverse_area_ = 0;
};

}  // namespace sampling
