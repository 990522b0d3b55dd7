// The transforms that a host asks for by name, and the stack that it puts them aside on.
#pragma once

#include <boost/container/deque.hpp>
#include <cmath>

#include "include/rasterizer_types/geometry.h"
#include "platform/memory.h"

inline Affine Rotation(double radians) {
  const double cos = std::cos(radians), sin = std::sin(radians);
  return {cos, -sin, 0, sin, cos, 0};
}
constexpr Affine Scaling(double sx, double sy) { return {sx, 0, 0, 0, sy, 0}; }
constexpr Affine Translation(double tx, double ty) { return {1, 0, tx, 0, 1, ty}; }

// All zero if there is none.
constexpr Affine Inverse(const Affine& m) {
  const double det = m.a * m.e - m.b * m.d;
  if (det == 0) return {0, 0, 0, 0, 0, 0};
  return {m.e / det,  -m.b / det, (m.b * m.f - m.e * m.c) / det,
          -m.d / det, m.a / det,  (m.d * m.c - m.a * m.f) / det};
}

class TransformStack {
 public:
  bool Push(const Affine& transform) {
    return try_grow([&] { saved_.push_back(transform); });
  }

  bool Pop(Affine& transform) {
    if (saved_.empty()) return false;
    transform = saved_.back();
    saved_.pop_back();
    return true;
  }

 private:
  boost::container::deque<Affine> saved_;
};
