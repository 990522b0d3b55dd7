// Shapes that have one span in each row: triangles, convex polygons and rectangles.
#pragma once

#include <cstddef>

#include "include/rasterizer_types/paths.h"
#include "rasterizer/scan/target.h"

void FillTriangle(const ScanTarget& target, const PointD device[3]);

// Convexity isn't checked: each row is filled between the first sides that reach it on the two
// ways round from the top.
void ScanConvexPolygon(const ScanTarget& target, const PointD* device, size_t count);

void FillRectangle(const ScanTarget& target, const Affine& to_device, const RectD& user_rect);

// Only polygons use the scratch, and they need room for three points.
void FillTriangleList(const ScanTarget& target, const Affine& to_device,
                      const Corvane::TriangleList::View& list, PointD* scratch,
                      size_t scratch_bytes);
