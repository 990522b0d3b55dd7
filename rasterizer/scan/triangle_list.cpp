// The host's triangle lists, read part by part.
#include "platform/triangle_iterator.h"
#include "rasterizer/scan/convex.h"

namespace {

using Corvane::TriangleList;

// Yields device points. A part may hold coordinates that make no point, and the list may end early.
class PartReader {
 public:
  PartReader(const TriangleList::View& list, const Affine& to_device)
      : elements_(list), to_device_(to_device) {}

  const TriangleList::Header* first_part() { return begin_part(elements_.GetFirst()); }

  // Passes over what is left of the current one.
  const TriangleList::Header* next_part() {
    for (double unused; read(unused);) continue;
    return begin_part(elements_.GetNext());
  }

  bool read(PointD& point) {
    PointD user;
    if (!read(user.x) || !read(user.y)) return false;
    point = to_device_(user);
    return true;
  }

 private:
  const TriangleList::Header* begin_part(const TriangleList::DataCoord* element) {
    if (!element) return nullptr;
    coordinates_left_ = element->header.coordinate_count;
    return &element->header;
  }

  bool read(double& coordinate) {
    const TriangleList::DataCoord* element = coordinates_left_ ? elements_.GetNext() : nullptr;
    if (!element) return false;
    --coordinates_left_;
    coordinate = element->coordinate;
    return true;
  }

  Corvane::TriangleIterator elements_;
  const Affine& to_device_;
  uint32_t coordinates_left_ = 0;
};

void fill_separate(const ScanTarget& target, PartReader& part) {
  PointD p[3];
  while (part.read(p[0]) && part.read(p[1]) && part.read(p[2])) FillTriangle(target, p);
}

void fill_strip(const ScanTarget& target, PartReader& part) {
  PointD p[3];
  if (!part.read(p[0]) || !part.read(p[1])) return;
  for (; part.read(p[2]); p[0] = p[1], p[1] = p[2]) FillTriangle(target, p);
}

// In slices of as many points as there is room for, each from the first point and the last one of
// the slice before.
void fill_slices(const ScanTarget& target, PartReader& part, PointD* slice, size_t room) {
  if (room < 3 || !part.read(slice[0]) || !part.read(slice[1])) return;
  for (;; slice[1] = slice[room - 1]) {
    size_t count = 2;
    while (count < room && part.read(slice[count])) ++count;
    ScanConvexPolygon(target, slice, count);
    if (count < room) return;
  }
}

void fill_fan(const ScanTarget& target, PartReader& part) {
  PointD triangle[3];
  fill_slices(target, part, triangle, 3);
}

}  // namespace

void FillTriangleList(const ScanTarget& target, const Affine& to_device,
                      const TriangleList::View& list, PointD* scratch, size_t scratch_bytes) {
  PartReader part(list, to_device);
  for (auto* header = part.first_part(); header; header = part.next_part()) {
    switch (header->kind) {
      case TriangleList::Kind::Triangles: fill_separate(target, part); break;
      case TriangleList::Kind::Strip: fill_strip(target, part); break;
      case TriangleList::Kind::Fan: fill_fan(target, part); break;
      case TriangleList::Kind::ConvexPolygon:
        fill_slices(target, part, scratch, scratch_bytes / sizeof(PointD));
        break;
    }
  }
}
