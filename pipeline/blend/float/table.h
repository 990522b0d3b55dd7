// From a kind of pixel and an operation known at run time to the loop that was compiled for them.
#pragma once

#include <array>
#include <utility>

#include "include/rasterizer_types/modes.h"
#include "pipeline/pixel_layout.h"
#include "platform/enum_range.h"

namespace float_blend {

template <class Entries, PixelKind kind, int... ops>
constexpr auto table_of(std::integer_sequence<int, ops...>) {
  return std::array{Entries::template entry<kind, BlendOp(ops)>()...};
}

template <class Entries, PixelKind kind>
constexpr auto table =
    table_of<Entries, kind>(std::make_integer_sequence<int, int(BlendOp::vivid_light) + 1>());

// Entries::entry<kind, op>(), or nulls for RGB8g and beyond vivid_light.
template <class Entries>
auto look_up(PixelKind kind, BlendOp op)
    -> decltype(Entries::template entry<PixelKind::RGB8, BlendOp::copy>()) {
  if (!is_up_to(op, BlendOp::vivid_light)) return {};
  switch (kind) {
    case PixelKind::RGB8: return table<Entries, PixelKind::RGB8>[int(op)];
    case PixelKind::RGB16: return table<Entries, PixelKind::RGB16>[int(op)];
    case PixelKind::DeviceN8: return table<Entries, PixelKind::DeviceN8>[int(op)];
    case PixelKind::DeviceN16: return table<Entries, PixelKind::DeviceN16>[int(op)];
    default: return {};
  }
}

}  // namespace float_blend
