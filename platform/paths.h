// Shapes as the host's geometry library keeps them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/geometry.h"

namespace Corvane {

// Parts, each a header and then its coordinates: x and y of one point after the other.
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

  std::vector<DataCoord> elements;

  void AddPart(Kind kind, const std::vector<PointD>& points) {
    elements.push_back({{kind, uint32_t(2 * points.size())}});
    for (const PointD& point : points) {
      elements.emplace_back().coordinate = point.x;
      elements.emplace_back().coordinate = point.y;
    }
  }
};

// Yields a list's elements one by one, and then null.
class TriangleIterator {
 public:
  explicit TriangleIterator(const TriangleList& list) : list_(list) {}

  const TriangleList::DataCoord* GetFirst() {
    next_ = 0;
    return GetNext();
  }
  const TriangleList::DataCoord* GetNext() {
    return next_ < list_.elements.size() ? &list_.elements[next_++] : nullptr;
  }

 private:
  const TriangleList& list_;
  size_t next_ = 0;
};

// In a path's flags: fill by the non-zero winding rule instead of even-odd.
constexpr uint32_t non_zero_winding = 0x40000;

// Closed figures with straight sides.
class LinearPath {
 public:
  uint32_t flags = 0;

  void AddFigure(const std::vector<PointD>& points) {
    points_.insert(points_.end(), points.begin(), points.end());
    point_counts_.push_back(uint32_t(points.size()));
  }

  // Those of all figures, one figure after the other.
  const PointD* GetPoints() const { return points_.data(); }
  uint32_t GetFigureCount() const { return uint32_t(point_counts_.size()); }
  uint32_t GetFigurePointCount(uint32_t figure) const { return point_counts_[figure]; }

 private:
  std::vector<PointD> points_;
  std::vector<uint32_t> point_counts_;
};

// Figures as a pen draws them.
struct SegmentPath {
  struct Element {
    // The kind is the low five bits of the word. Filling passes over all but these two.
    static constexpr uint32_t kind_mask = 31, line_to = 1, move_to = 8;

    PointD point;
    uint32_t kind_word;
  };

  uint32_t flags = 0;
  std::vector<Element> elements;

  void MoveTo(PointD point) { elements.push_back({point, Element::move_to}); }
  void LineTo(PointD point) { elements.push_back({point, Element::line_to}); }
};

}  // namespace Corvane
