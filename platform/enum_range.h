// Any number can arrive from a host in an enumeration, and most of these go on to index a table.
#pragma once

#include <cstdint>

// Whether the value lies from 0 to `last`.
template <class Enum>
constexpr bool is_up_to(Enum value, Enum last) {
  return static_cast<uint32_t>(value) <= static_cast<uint32_t>(last);
}
