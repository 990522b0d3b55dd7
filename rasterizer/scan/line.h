// Lines: thin ones are walked pixel by pixel, wide ones are filled as rectangles.
#pragma once

#include <cstdint>

#include "platform/line_processor.h"
#include "rasterizer/scan/target.h"

struct LineStyle {
  bool wide = false;      // With anti-aliasing every line is wide.
  bool cap_ends = false;  // Where two segments join, both always have a cap.
  LineProcessor processor;
};

// From the first point to the second, from the third to the fourth, and so on.
void DrawLines(const ScanTarget& target, const Affine& user_transform, const LineStyle& style,
               const PointD* points, uint32_t count);

// Segments overlap where they join. Two points make one open segment.
void DrawPolyline(const ScanTarget& target, const Affine& user_transform, const LineStyle& style,
                  const PointD* points, uint32_t count, bool closed);
