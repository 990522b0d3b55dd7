// Discs and rings. A transform moves a circle's centre, and leaves its size and shape alone.
#pragma once

#include "rasterizer/scan/target.h"

struct Circle {
  PointD centre;                     // In device space.
  float outer_radius, inner_radius;  // In pixels.
};

// The width is that of an outline centred on the radius; 0 for a plain disc.
Circle SetUpCircle(const Affine& user_transform, int sub_scanlines, bool snap_to_pixel,
                   PointD centre, float radius, float width);

void FillDisc(const ScanTarget& target, const Circle& circle);

// Inside and ring share no sample and leave none between them. Unless the inner radius is above 0,
// the ring is the whole disc.
void FillInside(const ScanTarget& target, const Circle& circle);
void FillRing(const ScanTarget& target, const Circle& circle);
