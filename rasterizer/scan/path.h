// Shapes of any number of closed figures, which may be concave and cross each other.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "include/rasterizer_types/paths.h"
#include "rasterizer/scan/edge.h"
#include "rasterizer/scan/target.h"

// Keeps its memory for the next fill. A fill fails, with nothing drawn, if memory is exhausted or a
// coordinate is not a number.
class PathFiller {
 public:
  bool FillPolyPolygon(const ScanTarget& target, const Affine& to_device,
                       const PointD* const* polygons, const uint32_t* counts,
                       uint32_t polygon_count, bool non_zero);
  bool FillLinearPath(const ScanTarget& target, const Affine& to_device,
                      const Corvane::LinearPath::View& path);
  bool FillSegmentPath(const ScanTarget& target, const Affine& to_device,
                       const Corvane::SegmentPath::View& path);

 private:
  struct PathEdge : Edge {
    int winding;  // 1 downwards, −1 upwards.
    int column;   // In the current row.
  };
  struct WaitingEdge {
    PathEdge edge;
    int first_row;
    size_t next;  // The next one that starts in the same row.
  };

  template <class AddSides>
  bool fill(const ScanTarget& target, bool non_zero, AddSides add_sides);
  void add_figure(const RectI& clip, const Affine& to_device, const PointD* points, uint32_t count);
  void add_side(const RectI& clip, PointD from, PointD to);
  void prepare_scan(const ScanTarget& target);
  template <class Cross>
  static void cross_by_sorting(PathEdge* first, PathEdge* last, Cross cross);
  template <class Cross>
  void cross_by_marking(const PathEdge* first, const PathEdge* last, Cross cross);
  void scan(const ScanTarget& target, int rule_mask);

  bool all_numbers_ = true;
  int first_row_ = 0, end_row_ = 0;
  std::vector<WaitingEdge> waiting_;
  std::vector<size_t> first_waiting_;  // For each row from first_row_ on.
  std::vector<PathEdge> active_;
  std::vector<Span> spans_;  // Room for the batch.

  // By how much the winding number changes at each column, and a bit for each column that an edge
  // crosses. Reading these from the left takes the place of sorting, and leaves them zero again.
  std::vector<int> winding_steps_;
  std::vector<uint64_t> crossed_;
};
