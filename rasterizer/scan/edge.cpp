// Sides whose x may not fit fixed point. Each becomes up to three edges: the part between the clip
// rectangle's left and right sides, and before and after it an upright one along those sides.
#include "rasterizer/scan/edge.h"

Edge SetupFarEdge(PointD upper, PointD lower, int row, int end_row, const RectI& clip) {
  const FarLine line(upper, lower);
  const double x = line.x_at(row + 0.5);
  const double left = clip.x0, right = clip.x1;
  const Fixed visible_x = ToFixed(std::min(std::max(x, left), right));
  const double slope = line.slope();
  const auto row_reaching = [&](double bound) { return RowAt(line.y_at(bound), row + 1, end_row); };

  if (x < left) return {visible_x, 0, slope > 0 ? row_reaching(left) : end_row};
  if (x > right) return {visible_x, 0, slope < 0 ? row_reaching(right) : end_row};
  if (slope == 0) return {visible_x, 0, end_row};
  return {visible_x, ToFixed(slope), row_reaching(slope > 0 ? right : left)};
}
