/*
 * Turns the host's vertex arrays into filled or outlined shapes, setting up for each triangle or
 * polygon what the pixels need besides coverage: interpolated colours, a texture mapping, a depth
 * slope or a lit colour. Points take two routes: `user` leads to pixel coordinates, where colours
 * and textures are mapped, and `canvas.to_device(user)` to sample rows, where filling and depth
 * slopes work. The canvas holds the shared state, so code that changes it between triangles asks
 * for a new target each time. The foreground colour is put back afterwards, and a texture's
 * borrowed mapping is marked as stale.
 */
#include "rasterizer/shapes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "platform/rounding.h"
#include "rasterizer/depth_groups.h"
#include "rasterizer/scan/convex.h"
#include "texture/plane.h"
#include "texture/texture.h"

namespace {

using Triangle = std::array<PointD, 3>;

template <class Point>
Triangle transformed(const Affine& m, const Point& p, const Point& q, const Point& r) {
  return {m({p.x, p.y}), m({q.x, q.y}), m({r.x, r.y})};
}

template <class Point>
bool transform_points(Buffer<PointD>& out, const Affine& m, const Point* points, uint32_t count) {
  if (!out.reserve(round_up(count, 256))) return false;
  std::transform(points, points + count, out.data(), [&](const Point& p) { return m({p.x, p.y}); });
  return true;
}

// Not a number comes out as `low`.
float clamped(float value, float low, float high) {
  return value > low ? std::min(value, high) : low;
}

// From a plane over device space whose coefficients are floats. Rows are sampled half a row down.
DepthSlope depth_slope(const sampling::Plane& z) {
  // Depths are scaled by 4096. With an origin of 10 and a dy of 2, z0 is 40960 + 8192 · 0.5 =
  // 45056, which is 11 · 4096, the depth at the middle of row 0.
  DepthSlope slope{float(z.dx) * 4096, float(z.dy) * 4096, 0, 0};
  slope.z0 = float(float(z.origin) * 4096 + slope.dz_dy * 0.5);
  // lrint has no defined result for a value that its return type can't hold, so the slope is
  // limited first. Not a number becomes −2³⁰.
  slope.step = int32_t(std::lrint(clamped(slope.dz_dx, -0x1p30f, 0x1p30f)));
  return slope;
}

// For a shape with z that has no plane: the constant depth, which may be a group's. With no slope
// at all its texture would be stepped (brush.cpp), and switching depth on would move texels.
DepthSlope flat_slope(const DrawingState& state) {
  return depth_slope({0, 0, double(int32_t(state.current_depth))});
}

// Nothing for points on one line.
std::optional<DepthSlope> triangle_slope(const Triangle& points, float z0, float z1, float z2) {
  const sampling::PlaneSolver solver(points.data());
  if (solver.degenerate()) return {};
  return depth_slope(solver.Solve<float>(z0, z1, z2));
}

// The plane that fits all vertices best; nothing for a polygon without area.
std::optional<DepthSlope> polygon_slope(const PointD* p, const QelPointZ* vertices,
                                        uint32_t count) {
  // Shoelace sums around the outline. `area` is twice the signed area and the other two are the
  // slopes times that, so the vertex order cancels out in the division. For (0, 0), (4, 0), (0, 2)
  // with z 0, 8, 0 they are 8, 16 for along_x and 0 for along_y: z rises by 2 per column and stays
  // level down the rows.
  double area = 0, along_x = 0, along_y = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t before = (i ? i : count) - 1, after = (i + 1) % count;
    area += p[i].x * (p[after].y - p[before].y);
    along_y += p[i].x * (vertices[after].z - vertices[before].z);
    along_x += p[i].y * (vertices[before].z - vertices[after].z);
  }
  // Also returns for fewer than three vertices, where both neighbours are the same one and the sum
  // is zero, so vertices[0] below is not read for an empty polygon.
  if (area == 0) return {};
  const float dx = to_single(along_x * (1 / area)), dy = to_single(along_y * (1 / area));
  // The slopes come from the whole outline, but the plane is anchored at the first vertex. If the
  // vertices don't lie in one plane, others may be off it.
  return depth_slope({dx, dy, vertices[0].z - dx * p[0].x - dy * p[0].y});
}

// From 0 where the triangle's normal points against the light, to 1 where it points along it.
float lit_intensity(const QelPointZ* p, const Light& light) {
  const auto from_middle = [&](const QelPointZ& to) {
    return std::array{float(to.x) - float(p[1].x), float(to.y) - float(p[1].y),
                      light.factor * float(to.z) - light.factor * float(p[1].z)};
  };
  const auto a = from_middle(p[0]), b = from_middle(p[2]);
  // The cross product a × b, a normal whose sign follows the vertex order: swapping p[0] and p[2]
  // turns an intensity of 0.75 into 0.25.
  const float x = b[2] * a[1] - b[1] * a[2], y = b[0] * a[2] - b[2] * a[0],
              z = b[1] * a[0] - b[0] * a[1];
  // A triangle without area has a zero normal. The result is then not a number, which `clamped` in
  // FillLitTriangles turns into a channel of 0.
  const float r = 1 / std::sqrt(y * y + x * x + z * z);
  return (r * y * light.direction[1] + r * x * light.direction[0] + r * z * light.direction[2] +
          1) *
         0.5f;
}

// Where segments overlap, a blend would show. A group prevents that if the depth plane is free.
template <class Draw>
void draw_without_overlap(Canvas& canvas, bool segments_meet, Draw draw) {
  // Copying needs no group, as painting a pixel twice leaves the same value. Inside a group or
  // with depth buffering on, the depth plane is in use, and the segments are drawn directly.
  const bool group = segments_meet && canvas.op() != BlendOp::copy &&
                     !canvas.state().group_active && !canvas.state().depth_enabled;
  if (group) BeginOverlapFreeGroup(canvas);
  draw();
  if (group) EndOverlapFreeGroup(canvas);
}

LineStyle line_style(Canvas& canvas, bool cap_ends) {
  return {
      canvas.state().line_mode == LineMode::Wide || canvas.framebuffer().sub_scanline_count() > 1,
      cap_ends,
      {}};
}

}  // namespace

void FillTriangles(Canvas& canvas, const Affine& user, Topology topology, const PointD* points,
                   uint32_t count) {
  const ScanTarget target = canvas.target();
  const Affine device = canvas.to_device(user);
  ForEachTriangle(topology, count, [&](uint32_t i, uint32_t j, uint32_t k) {
    FillTriangle(target, transformed(device, points[i], points[j], points[k]).data());
  });
}

void FillShadedTriangles(Canvas& canvas, const Affine& user, Topology topology,
                         const PointD* points, const void* colors, uint32_t count) {
  // Vertex colours stand in for the active stage's texture. On stage 1 nothing would combine them.
  const DrawingState& state = canvas.state();
  if (state.drawing_mode == DrawingMode::ClipMaskMode || state.stage_textures[0] ||
      state.active_stage == 1) {
    return FillTriangles(canvas, user, topology, points, count);
  }

  ColorInterpolator interpolator(canvas.framebuffer().layout(),
                                 canvas.framebuffer().process_colors());
  const bool premultiply = state.blend_op != BlendOp::tint || state.overprint_flag;
  const Affine device = canvas.to_device(user);
  const auto color = [&](size_t i) {
    return static_cast<const uint8_t*>(colors) + i * interpolator.record_size();
  };
  ForEachTriangle(topology, count, [&](uint32_t i, uint32_t j, uint32_t k) {
    const void* const corners[] = {color(i), color(j), color(k)};
    // Colours are set up in pixel coordinates, hence `user` and not `device`. The one interpolator
    // is set up anew for each triangle, so setup and drawing have to alternate. If setup fails,
    // the return leaves out this triangle only.
    if (!interpolator.SetupVertexColors(transformed(user, points[i], points[j], points[k]).data(),
                                        corners, premultiply))
      return;
    canvas.DrawFrom(interpolator, [&] {
      FillTriangle(canvas.target(), transformed(device, points[i], points[j], points[k]).data());
    });
  });
}

void FillTexturedTriangles(Canvas& canvas, const Affine& user, Topology topology,
                           const QelPointZ* points, const float* uv, uint32_t count) {
  Texture_SW* const texture = canvas.state().stage_textures[canvas.state().active_stage];
  const Affine device = canvas.to_device(user);
  const DepthSlope flat = flat_slope(canvas.state());
  ForEachTriangle(topology, count, [&](size_t i, size_t j, size_t k) {
    const QelPointZ &p = points[i], &q = points[j], &r = points[k];
    if (texture) {
      const float corners[] = {uv[2 * i],     uv[2 * i + 1], uv[2 * j],
                               uv[2 * j + 1], uv[2 * k],     uv[2 * k + 1]};
      canvas.Change([&](DrawingState&) {
        texture->SetTriangleMapping(transformed(user, p, q, r).data(), corners);
      });
    }
    // Without depth buffering the plane may belong to a group, which needs its constant depth.
    const Triangle triangle = transformed(device, p, q, r);
    // Stays empty with depth buffering off or for points on one line, and the flat depth takes its
    // place. It has to outlive the fill, since the target is given its address.
    std::optional<DepthSlope> slope;
    if (canvas.state().depth_enabled)
      slope = triangle_slope(triangle, to_single(p.z), to_single(q.z), to_single(r.z));
    FillTriangle(canvas.target(slope ? &*slope : &flat), triangle.data());
  });
  if (texture)
    canvas.Change([&](DrawingState&) { texture->setup_valid = false; });  // Its own mapping again.
}

void FillLitTriangles(Canvas& canvas, const Affine& user, const Light& light,
                      const QelPointZ* points, uint32_t count) {
  FrameBuffer& framebuffer = canvas.framebuffer();
  if (framebuffer.layout().kind != PixelKind::RGB8 && framebuffer.layout().kind != PixelKind::RGB8g)
    return;
  const auto paint = [&](Pixel_ARGB8 color) {
    canvas.Change([&](DrawingState&) { framebuffer.set_foreground_color(&color); });
  };

  // Each shade is computed from this saved colour, not from the shade before, or the triangles
  // would darken one after the other.
  Pixel_ARGB8 base;
  framebuffer.get_foreground_color(&base);
  const Affine device = canvas.to_device(user);
  ForEachTriangle(Topology::List, count, [&](uint32_t i, uint32_t j, uint32_t k) {
    const float intensity = lit_intensity(points + i, light);
    const auto lit = [&](uint8_t channel) {
      // Adding 0.5 rounds to the nearest value: 200 at an intensity of 0.75 gives 150.5, stored as
      // 150.
      return uint8_t(clamped(channel * intensity + 0.5f, 0, 255));
    };
    paint({lit(base.b), lit(base.g), lit(base.r), base.a});
    FillTriangle(canvas.target(), transformed(device, points[i], points[j], points[k]).data());
  });
  paint(base);
}

bool FillConvexPolygon(Canvas& canvas, const Affine& user, const PointD* points, uint32_t count,
                       Buffer<PointD>& scratch) {
  if (!transform_points(scratch, canvas.to_device(user), points, count)) return false;
  ScanConvexPolygon(canvas.target(), scratch.data(), count);
  return true;
}

bool FillDepthPolygon(Canvas& canvas, const Affine& user, const QelPointZ* points, uint32_t count,
                      Buffer<PointD>& scratch) {
  if (!transform_points(scratch, canvas.to_device(user), points, count)) return false;
  // x and y come from the transformed scratch, z from the host's array at the same index. With
  // depth buffering on, a polygon without area has no slope and isn't drawn, yet the result is
  // true, since false stands for lack of memory.
  const auto slope = canvas.state().depth_enabled ? polygon_slope(scratch.data(), points, count)
                                                  : flat_slope(canvas.state());
  if (slope) ScanConvexPolygon(canvas.target(&*slope), scratch.data(), count);
  return true;
}

void DrawCircleOutline(Canvas& canvas, const Circle& circle) {
  canvas.DrawWith(
      [&](DrawingState& state) {
        state.stage_textures[0] = nullptr;
        state.paints_background = true;
      },
      [&] { FillRing(canvas.target(), circle); });
}

bool DrawLines(Canvas& canvas, const Affine& user, bool cap_ends, const PointD* points,
               uint32_t count) {
  if (count % 2) return false;
  const LineStyle style = line_style(canvas, cap_ends);
  // A single pair has nothing to overlap, and only thin lines are grouped here. The target is
  // taken inside the callback, after a group may have begun, so that it reflects the state at that
  // moment.
  draw_without_overlap(canvas, count > 2 && !style.wide,
                       [&] { DrawLines(canvas.target(), user, style, points, count); });
  return true;
}

bool DrawPolyline(Canvas& canvas, const Affine& user, bool cap_ends, const PointD* points,
                  uint32_t count, bool closed) {
  if (count < 2) return false;
  const LineStyle style = line_style(canvas, cap_ends);
  draw_without_overlap(canvas, count > 2,
                       [&] { DrawPolyline(canvas.target(), user, style, points, count, closed); });
  return true;
}
