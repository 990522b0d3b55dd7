// Colours that are the same in every pixel format, and the picture's palette.
#pragma once

#include <cstdint>

// From 0 to 1, not premultiplied.
struct Color {
  double r = 0, g = 0, b = 0, a = 0;
};

constexpr Color rgb(uint32_t hex) {
  return {(hex >> 16) / 255.0, (hex >> 8 & 255) / 255.0, (hex & 255) / 255.0, 1};
}
constexpr Color with_alpha(Color color, double alpha) { return {color.r, color.g, color.b, alpha}; }
constexpr Color mix(Color from, Color to, double t) {
  return {from.r + t * (to.r - from.r), from.g + t * (to.g - from.g), from.b + t * (to.b - from.b),
          from.a + t * (to.a - from.a)};
}

namespace palette {
constexpr Color black = rgb(0x000000), night = rgb(0x0b0e17), slate = rgb(0x182033);
constexpr Color mist = rgb(0x94a3bf), pale = rgb(0xd8deea), white = rgb(0xffffff);
constexpr Color ice = rgb(0xa9d2f2), teal = rgb(0x089cbc);
constexpr Color coral = rgb(0xff452e), sand = rgb(0xf7d9a8);
}  // namespace palette
