// Every side waits as an edge for its first row. In each row the active edges then say where the
// winding number changes, and these places, taken from the left, make the spans.
#include "rasterizer/scan/path.h"

#include <algorithm>
#include <utility>

#include "platform/column_marks.h"
#include "platform/memory.h"
#include "rasterizer/scan/batch.h"

namespace {

constexpr size_t no_edge = SIZE_MAX;
constexpr int few_edges = 6;

// Never shrinks, so that a fill doesn't pay for the size of the one before.
template <class T>
void grow_to(std::vector<T>& values, size_t size) {
  if (values.size() < size) values.resize(size);
}

}  // namespace

template <class AddSides>
bool PathFiller::fill(const ScanTarget& target, bool non_zero, AddSides add_sides) {
  waiting_.clear();
  all_numbers_ = true;
  first_row_ = target.clip.y1;
  end_row_ = target.clip.y0;
  if (!try_grow(add_sides) || !all_numbers_) return false;
  if (waiting_.empty() || target.clip.empty()) return true;
  if (!try_grow([&] { prepare_scan(target); })) return false;
  scan(target, non_zero ? ~0 : 1);
  return true;
}

bool PathFiller::FillPolyPolygon(const ScanTarget& target, const Affine& to_device,
                                 const PointD* const* polygons, const uint32_t* counts,
                                 uint32_t polygon_count, bool non_zero) {
  return fill(target, non_zero, [&] {
    for (uint32_t i = 0; i < polygon_count; ++i) {
      add_figure(target.clip, to_device, polygons[i], counts[i]);
    }
  });
}

bool PathFiller::FillLinearPath(const ScanTarget& target, const Affine& to_device,
                                const Corvane::LinearPath::View& path) {
  return fill(target, path.flags & Corvane::non_zero_winding, [&] {
    const PointD* points = path.points;
    for (uint32_t i = 0; i < path.figure_count; ++i) {
      const uint32_t count = path.point_counts[i];
      add_figure(target.clip, to_device, points, count);
      points += count;
    }
  });
}

bool PathFiller::FillSegmentPath(const ScanTarget& target, const Affine& to_device,
                                 const Corvane::SegmentPath::View& path) {
  using Element = Corvane::SegmentPath::Element;
  if (path.count == 0) return true;
  return fill(target, path.flags & Corvane::non_zero_winding, [&] {
    PointD start = to_device(path.elements[0].point), pen = start;
    bool open = false;
    for (size_t i = 0; i < path.count; ++i) {
      const Element& element = path.elements[i];
      const uint32_t kind = element.kind_word & Element::kind_mask;
      if (kind == Element::line_to) {
        const PointD from = std::exchange(pen, to_device(element.point));
        add_side(target.clip, from, pen);
        open = true;
      } else if (kind == Element::move_to) {
        if (std::exchange(open, false)) add_side(target.clip, pen, start);
        start = pen = to_device(element.point);
      }
    }
    if (open) add_side(target.clip, pen, start);
  });
}

void PathFiller::add_figure(const RectI& clip, const Affine& to_device, const PointD* points,
                            uint32_t count) {
  if (count == 0) return;
  PointD pen = to_device(points[count - 1]);
  for (uint32_t i = 0; i < count; ++i) {
    const PointD from = std::exchange(pen, to_device(points[i]));
    add_side(clip, from, pen);
  }
}

void PathFiller::add_side(const RectI& clip, PointD from, PointD to) {
  all_numbers_ &= IsNumber(from) && IsNumber(to);
  if (!all_numbers_) return;
  const int winding = to.y > from.y ? 1 : -1;
  if (winding < 0) std::swap(from, to);

  const int end_row = RowAt(to.y, clip);
  for (int row = RowAt(from.y, clip); row < end_row; row = waiting_.back().edge.end_row) {
    waiting_.push_back({{SetupEdge(from, to, row, end_row, clip), winding, 0}, row, no_edge});
    first_row_ = std::min(first_row_, row);
    end_row_ = std::max(end_row_, end_row);
  }
}

// Takes all the memory that the scan needs, and files the edges under their first rows.
void PathFiller::prepare_scan(const ScanTarget& target) {
  const RectI& clip = target.clip;
  const size_t most_in_a_row = std::min<size_t>(waiting_.size(), clip.width() + 1) / 2;
  grow_to(spans_, batch_capacity + most_in_a_row * target.sub_scanlines);
  grow_to(active_, waiting_.size());
  grow_to(winding_steps_, size_t(clip.x1) + 1);
  grow_to(crossed_, size_t(clip.x1) / 64 + 1);
  first_waiting_.assign(end_row_ - first_row_, no_edge);
  for (size_t i = 0; i < waiting_.size(); ++i) {
    waiting_[i].next = std::exchange(first_waiting_[waiting_[i].first_row - first_row_], i);
  }
}

// These two call cross(column, change of the winding number) from left to right, once for each
// column that edges cross.

// For a few edges. They mostly keep their order from row to row, so there is seldom any to move.
template <class Cross>
void PathFiller::cross_by_sorting(PathEdge* first, PathEdge* last, Cross cross) {
  for (PathEdge* edge = first; edge != last; ++edge) {
    for (PathEdge* at = edge; at != first && at[-1].column > at->column; --at)
      std::swap(at[-1], *at);
  }
  for (int change = 0; first != last; ++first) {
    change += first->winding;
    if (first + 1 == last || first[1].column != first->column)
      cross(first->column, std::exchange(change, 0));
  }
}

// For many edges, which would take long to sort.
template <class Cross>
void PathFiller::cross_by_marking(const PathEdge* first, const PathEdge* last, Cross cross) {
  int* const winding_steps = winding_steps_.data();
  ColumnMarks crossed(crossed_.data(), first->column);
  for (; first != last; ++first) {
    const unsigned column = first->column;
    winding_steps[column] += first->winding;
    crossed.mark(column);
  }
  crossed.drain([&](int column) { cross(column, std::exchange(winding_steps[column], 0)); });
}

// A sample is inside where its winding number has a bit of the mask.
void PathFiller::scan(const ScanTarget& target, int rule_mask) {
  const RectI clip = target.clip;
  SpanBatch batch(target, spans_.data(), spans_.size());
  PathEdge *const active = active_.data(), *active_end = active;

  for (int row = first_row_; row < end_row_; ++row) {
    for (size_t i = first_waiting_[row - first_row_]; i != no_edge; i = waiting_[i].next) {
      *active_end++ = waiting_[i].edge;
    }

    const uint32_t offset = target.sample_offsets[row];
    const auto ends = [=](const PathEdge& edge) { return edge.end_row == row + 1; };
    bool some_end = false;
    for (PathEdge* edge = active; edge != active_end; ++edge) {
      edge->column = std::min(std::max(edge->Step(offset), clip.x0), clip.x1);
      some_end |= ends(*edge);
    }

    int winding = 0, span_start = 0;
    const auto cross = [&](int column, int change) {
      const bool was_inside = winding & rule_mask;
      winding += change;
      batch.Push({span_start, column, row}, was_inside & !(winding & rule_mask));
      span_start = was_inside ? span_start : column;
    };
    if (active_end - active <= few_edges) {
      cross_by_sorting(active, active_end, cross);
    } else {
      cross_by_marking(active, active_end, cross);
    }
    if (some_end) active_end = std::remove_if(active, active_end, ends);
  }
}
