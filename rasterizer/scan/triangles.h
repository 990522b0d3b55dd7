// How an array of vertices makes triangles.
#pragma once

#include <cstdint>

enum class Topology { List, Strip, Fan };

// Calls f(i, j, k) with the vertex indexes of each triangle. Vertices left over are ignored.
template <class F>
void ForEachTriangle(Topology topology, uint32_t count, F f) {
  const bool fan = topology == Topology::Fan;
  const uint32_t step = topology == Topology::List ? 3 : 1;
  for (uint64_t newest = 2; newest < count; newest += step) {
    const uint32_t k = uint32_t(newest);
    // In a fan a vertex keeps its place in both its triangles: (0, 1, 2), (0, 3, 2), (0, 3, 4).
    const uint32_t swapped = fan ? k % 2 : 0;
    f(fan ? 0 : k - 2, k - 1 + swapped, k - swapped);
  }
}
