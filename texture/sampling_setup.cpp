// From a texture's settings and a matrix to a mip level, a filter and a fetch function.
#include <algorithm>
#include <cmath>

#include "texture/texture.h"

using namespace sampling;

namespace {

constexpr int max_magnification_shift = 18;

// Shorter runs of texels are gathered faster than they are copied.
constexpr int min_copied_width = 8;

// Rounded down, and kept from 0 to `most`.
int limited_log2(double value, int most) {
  return value >= 2 ? std::min(std::ilogb(value), most) : 0;
}

// The longer of the two distances, in texels, that a step along x and one along y cover.
double footprint(const Plane& u, const Plane& v) {
  return std::sqrt(std::max(u.dx * u.dx + v.dx * v.dx, u.dy * u.dy + v.dy * v.dy));
}

Plane at_pixel_centers(double dx, double dy, double origin) {
  return {dx, dy, origin + (dx + dy) * 0.5};
}

// Turns a coordinate that runs from 0 to 1 into the units of the wrap mode.
Axis owned_axis(const Plane& coordinate, WrapMode wrap, int size) {
  const double unit = wrap == WrapMode::Repeat ? 1 : wrap == WrapMode::Mirror ? 0.5 : size;
  Axis axis{coordinate * unit, wrap, size};
  axis.edge_tolerance = 0x1p-33;  // As if rounded to 32 binary places, like the periodic modes.
  return axis;
}

}  // namespace

const MipLevel& Texture_SW::built_level(int level) {
  for (; built_levels_ <= level; ++built_levels_)
    BuildLevel(levels_[built_levels_], levels_[built_levels_ - 1], !may_have_transparency_);
  return levels_[level];
}

void Texture_SW::prepare_axes(const Plane& u, const Plane& v) {
  const bool owned = content_ == Content::Owned;
  const double step = owned ? footprint(u * size().x, v * size().y) : footprint(u, v);
  const int level = std::max(min_level, limited_log2(step * std::sqrt(2.0), max_level));
  if (owned) {
    const MipLevel& mip = built_level(level);
    sampler_.texels = {TexelForm::Stored, mip.texels, mip.stride};
    sampler_.u = owned_axis(u, wrap_u, mip.size.x);
    sampler_.v = owned_axis(v, wrap_v, mip.size.y);
  } else {
    sampler_.u = {u, WrapMode::Clamp, size().x};
    sampler_.v = {v, WrapMode::Clamp, size().y};
  }

  // An edge-smoothed step is one to two pixels wide. Unmagnified, that leaves the bilinear filter.
  const TextureFilter filter = level == 0 ? mag_filter : min_filter;
  sampler_.u.filtered = sampler_.v.filtered = filter != TextureFilter::Nearest;
  if (filter == TextureFilter::EdgeSmoothed)
    sampler_.u.shift = sampler_.v.shift = limited_log2(1.1 / step, max_magnification_shift);
  const bool filtered_bits = sampler_.u.filtered && sampler_.texels.form == TexelForm::Index1;
  sampler_.steps = owned ? wrap_u == WrapMode::Repeat && wrap_v == WrapMode::Repeat
                         : sampler_.u.shift == 0 && !filtered_bits;
  sampler_.column_offset =
      sampler_.u.size >= min_copied_width ? sampler_.u.texel_offset() : std::nullopt;
}

Lookup Texture_SW::prepare_lookup(const Affine& matrix) {
  sampler_.steps = false;
  if (content_ == Content::Nothing) return Lookup::Transparent;
  if (content_ == Content::ReferencedAtOffset) return Lookup::Offset;

  const Plane u = at_pixel_centers(matrix.a, matrix.b, matrix.c);
  const Plane v = at_pixel_centers(matrix.d, matrix.e, matrix.f);
  Gradient& gradient = sampler_.gradient;
  if (gradient.mode == GradientMode::None) {
    prepare_axes(u, v);
    return Lookup::Mapped;
  }
  sampler_.texels = {TexelForm::Stored, levels_[0].texels};
  gradient.ramp_size = size().x;
  gradient.u = u;
  gradient.v = v;
  return Lookup::Gradient;
}

void Texture_SW::PrepareSampling(const Affine& matrix) {
  const Lookup lookup = prepare_lookup(matrix);
  fetch_span_ = FetchFor(lookup, sampler_.texels.form);
  setup_valid = true;
}

void Texture_SW::SetTriangleMapping(const PointD points[3], const float uv[6]) {
  const PlaneSolver solver(points);
  if (solver.degenerate()) return;
  const Plane u = solver.Solve<double>(uv[0], uv[2], uv[4]);
  const Plane v = solver.Solve<double>(uv[1], uv[3], uv[5]);
  Affine matrix{u.dx, u.dy, u.origin, v.dx, v.dy, v.origin};
  PrepareSampling(PreMultiplyMatrix(matrix, user_matrix));
}
