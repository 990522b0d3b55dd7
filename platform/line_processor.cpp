// The ends of thin segments and the rectangles of wide ones.
#include "platform/line_processor.h"

#include <cmath>

// A thin line's cap is its end pixel, so the ends stay where they are: moved, they would also bend
// a polyline at its joints.
bool LineProcessor::AdjustCaps(PointD segment[2], bool, bool) const {
  return segment[0] != segment[1];
}

bool LineProcessor::MakeRect(PointD corners[4], const PointD& p0, bool cap0, const PointD& p1,
                             bool cap1) const {
  const PointD delta = p1 - p0;
  const double length = std::sqrt(delta.x * delta.x + delta.y * delta.y);
  if (!std::isnormal(length)) return false;

  const PointD along = PointD{delta.x / length, delta.y / length} * 0.5;
  const PointD across{-along.y, along.x};
  const PointD start = cap0 ? p0 - along : p0;
  const PointD end = cap1 ? p1 + along : p1;
  corners[0] = start - across;
  corners[1] = end - across;
  corners[2] = end + across;
  corners[3] = start + across;
  return true;
}
