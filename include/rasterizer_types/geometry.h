// Points, rectangles and affine transforms.
#pragma once

#include <algorithm>

template <class T>
struct T_Vector2D {
  T x{}, y{};

  friend constexpr bool operator==(T_Vector2D p, T_Vector2D q) { return p.x == q.x && p.y == q.y; }
  friend constexpr bool operator!=(T_Vector2D p, T_Vector2D q) { return !(p == q); }
  friend constexpr T_Vector2D operator+(T_Vector2D p, T_Vector2D q) {
    return {p.x + q.x, p.y + q.y};
  }
  friend constexpr T_Vector2D operator-(T_Vector2D p, T_Vector2D q) {
    return {p.x - q.x, p.y - q.y};
  }
  friend constexpr T_Vector2D operator*(T_Vector2D p, T factor) {
    return {p.x * factor, p.y * factor};
  }
};

// From the top left (x0, y0) up to, but not including, (x1, y1).
template <class T>
struct T_Rect2D {
  T x0{}, y0{}, x1{}, y1{};

  constexpr T width() const { return x1 - x0; }
  constexpr T height() const { return y1 - y0; }
  constexpr T_Vector2D<T> size() const { return {width(), height()}; }
  constexpr bool empty() const { return !(x0 < x1 && y0 < y1); }

  friend constexpr bool operator==(const T_Rect2D& a, const T_Rect2D& b) {
    return a.x0 == b.x0 && a.y0 == b.y0 && a.x1 == b.x1 && a.y1 == b.y1;
  }
};

using PointI = T_Vector2D<int>;
using PointD = T_Vector2D<double>;
using RectI = T_Rect2D<int>;
using RectD = T_Rect2D<double>;

// A point with a depth: 0 is nearest, 65535 farthest.
struct QelPointZ {
  double x{}, y{}, z{};
};

// The parentheses around min and max keep the macros of <windows.h> away from them.

// The rectangle that both cover; all zero if they don't overlap.
template <class T>
constexpr T_Rect2D<T> intersect_rect(const T_Rect2D<T>& a, const T_Rect2D<T>& b) {
  const T_Rect2D<T> both{(std::max)(a.x0, b.x0), (std::max)(a.y0, b.y0), (std::min)(a.x1, b.x1),
                         (std::min)(a.y1, b.y1)};
  return both.empty() ? T_Rect2D<T>{} : both;
}

// The smallest rectangle that covers both.
template <class T>
constexpr T_Rect2D<T> unite_rect(const T_Rect2D<T>& a, const T_Rect2D<T>& b) {
  if (a.empty()) return b;
  if (b.empty()) return a;
  return {(std::min)(a.x0, b.x0), (std::min)(a.y0, b.y0), (std::max)(a.x1, b.x1),
          (std::max)(a.y1, b.y1)};
}

// x' = a·x + b·y + c,  y' = d·x + e·y + f
struct Affine {
  double a = 1, b = 0, c = 0, d = 0, e = 1, f = 0;

  constexpr PointD operator()(PointD p) const {
    return {a * p.x + b * p.y + c, d * p.x + e * p.y + f};
  }
  constexpr bool axis_aligned() const { return b == 0 && d == 0; }
};

// Makes m the transform that applies m first and n after it.
constexpr Affine& PreMultiplyMatrix(Affine& m, const Affine& n) {
  return m = {n.a * m.a + n.b * m.d, n.a * m.b + n.b * m.e, n.a * m.c + n.b * m.f + n.c,
              n.d * m.a + n.e * m.d, n.d * m.b + n.e * m.e, n.d * m.c + n.e * m.f + n.f};
}

// Makes m the transform that applies n first and m after it.
constexpr Affine& PostMultiplyMatrix(Affine& m, const Affine& n) {
  return m = {m.a * n.a + m.b * n.d, m.a * n.b + m.b * n.e, m.c + m.a * n.c + m.b * n.f,
              m.d * n.a + m.e * n.d, m.d * n.b + m.e * n.e, m.f + m.d * n.c + m.e * n.f};
}
