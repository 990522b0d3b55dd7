// Yields the elements of a host's triangle list one by one, and then null.
#pragma once

#include "include/rasterizer_types/paths.h"

namespace Corvane {

class TriangleIterator {
 public:
  explicit TriangleIterator(TriangleList::View list) : list_(list) {}

  const TriangleList::DataCoord* GetFirst() {
    next_ = 0;
    return GetNext();
  }
  const TriangleList::DataCoord* GetNext() {
    return next_ < list_.count ? &list_.elements[next_++] : nullptr;
  }

 private:
  TriangleList::View list_;
  size_t next_ = 0;
};

}  // namespace Corvane
