// Shapes that need more than scan conversion: a colour, mapping or depth plane for each triangle,
// the background colour for an outline, a group around a polyline.
#pragma once

#include <cstdint>

#include "platform/memory.h"
#include "platform/rasterizer_base.h"
#include "rasterizer/canvas.h"
#include "rasterizer/scan/circle.h"
#include "rasterizer/scan/line.h"
#include "rasterizer/scan/triangles.h"

// `user` is the host's transform.
void FillTriangles(Canvas& canvas, const Affine& user, Topology topology, const PointD* points,
                   uint32_t count);
void FillShadedTriangles(Canvas& canvas, const Affine& user, Topology topology,
                         const PointD* points, const void* colors, uint32_t count);
void FillTexturedTriangles(Canvas& canvas, const Affine& user, Topology topology,
                           const QelPointZ* points, const float* uv, uint32_t count);
void FillLitTriangles(Canvas& canvas, const Affine& user, const Light& light,
                      const QelPointZ* points, uint32_t count);

// False if the scratch can't grow.
bool FillConvexPolygon(Canvas& canvas, const Affine& user, const PointD* points, uint32_t count,
                       Buffer<PointD>& scratch);
bool FillDepthPolygon(Canvas& canvas, const Affine& user, const QelPointZ* points, uint32_t count,
                      Buffer<PointD>& scratch);

// In the background colour, without stage 0's texture.
void DrawCircleOutline(Canvas& canvas, const Circle& circle);

bool DrawLines(Canvas& canvas, const Affine& user, bool cap_ends, const PointD* points,
               uint32_t count);
bool DrawPolyline(Canvas& canvas, const Affine& user, bool cap_ends, const PointD* points,
                  uint32_t count, bool closed);
