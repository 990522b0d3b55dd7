// Arithmetic on one channel value. uint8_t and uint16_t run to their maximum; int16_t is linear
// light, where 8192 is 1.0.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

template <class Channel>
inline constexpr int channel_max = std::numeric_limits<Channel>::max();
template <>
inline constexpr int channel_max<int16_t> = 8192;

// x·y / maximum, rounded to nearest.
template <class Channel>
constexpr Channel product(uint32_t x, uint32_t y) {
  constexpr uint32_t max = channel_max<Channel>;
  return static_cast<Channel>((x * y + max / 2) / max);
}

constexpr uint8_t mul8(uint32_t x, uint32_t y) { return product<uint8_t>(x, y); }

// The straight form of a premultiplied byte, for an alpha above 0.
constexpr uint8_t unpremultiplied(uint8_t value, uint8_t alpha) {
  return uint8_t(std::min(value, alpha) * (255.0f / alpha) + 0.5f);
}
