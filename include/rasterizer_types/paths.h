// Shapes that a host builds up and then fills. Each converts implicitly to its View, plain pointers
// and counts, and only that reaches the rasterizer: containers differ between compilers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "geometry.h"

namespace Corvane {

// Triangles, fans, strips and convex polygons in one list. Each of these parts is stored as a
// header and then its coordinates: x and y of one point after the other.
struct TriangleList {
  enum class Kind : uint32_t { Triangles, Fan, ConvexPolygon, Strip };
  struct Header {
    Kind kind;
    uint32_t coordinate_count;
  };
  union DataCoord {
    Header header;
    double coordinate;
  };

  struct View {
    const DataCoord* elements;
    size_t count;
  };

  std::vector<DataCoord> elements;

  operator View() const { return {elements.data(), elements.size()}; }

  void AddPart(Kind kind, const std::vector<PointD>& points) {
    elements.push_back({{kind, uint32_t(2 * points.size())}});
    for (const PointD& point : points) {
      elements.emplace_back().coordinate = point.x;
      elements.emplace_back().coordinate = point.y;
    }
  }
};

// In a path's flags: fill by the non-zero winding rule instead of even-odd.
constexpr uint32_t non_zero_winding = 0x40000;

// Closed figures with straight sides.
class LinearPath {
 public:
  struct View {
    const PointD* points;  // Those of all figures, one figure after the other.
    const uint32_t* point_counts;
    uint32_t figure_count, flags;
  };

  uint32_t flags = 0;

  operator View() const { return {GetPoints(), point_counts_.data(), GetFigureCount(), flags}; }

  void AddFigure(const std::vector<PointD>& points) {
    points_.insert(points_.end(), points.begin(), points.end());
    point_counts_.push_back(uint32_t(points.size()));
  }

  const PointD* GetPoints() const { return points_.data(); }
  uint32_t GetFigureCount() const { return uint32_t(point_counts_.size()); }
  uint32_t GetFigurePointCount(uint32_t figure) const { return point_counts_[figure]; }

 private:
  std::vector<PointD> points_;
  std::vector<uint32_t> point_counts_;
};

// Figures as a pen draws them: MoveTo starts one, LineTo adds a side. Filling closes them.
struct SegmentPath {
  struct Element {
    // An element's kind is the low five bits of kind_word. Filling ignores all other kinds.
    static constexpr uint32_t kind_mask = 31, line_to = 1, move_to = 8;

    PointD point;
    uint32_t kind_word;
  };

  struct View {
    const Element* elements;
    size_t count;
    uint32_t flags;
  };

  uint32_t flags = 0;
  std::vector<Element> elements;

  operator View() const { return {elements.data(), elements.size(), flags}; }

  void MoveTo(PointD point) { elements.push_back({point, Element::move_to}); }
  void LineTo(PointD point) { elements.push_back({point, Element::line_to}); }
};

}  // namespace Corvane
