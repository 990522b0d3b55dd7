// Sixteen 8-bit channels in single precision.
#pragma once

#include "platform/lanes.h"

struct ChannelFloats {
  F32x4 a, b, c, d;

  friend ChannelFloats operator+(const ChannelFloats& x, const ChannelFloats& y) {
    return {x.a + y.a, x.b + y.b, x.c + y.c, x.d + y.d};
  }
  friend ChannelFloats operator*(const ChannelFloats& x, const ChannelFloats& y) {
    return {x.a * y.a, x.b * y.b, x.c * y.c, x.d * y.d};
  }
  friend ChannelFloats operator*(const ChannelFloats& x, F32x4 y) {
    return {x.a * y, x.b * y, x.c * y, x.d * y};
  }
};

inline ChannelFloats to_channel_floats(U16x8 low, U16x8 high) {
  return {to_float(widen_low(low)), to_float(widen_high(low)), to_float(widen_low(high)),
          to_float(widen_high(high))};
}
inline ChannelFloats to_channel_floats(U8x16 bytes) {
  return to_channel_floats(widen_low(bytes), widen_high(bytes));
}

// One value for each of four pixels, in all four of its channels.
inline ChannelFloats for_all_channels(F32x4 v) {
  return {splat(v[0]), splat(v[1]), splat(v[2]), splat(v[3])};
}

// Saturates at 0 and 255, as long as the values fit an int.
inline U8x16 round_to_bytes(const ChannelFloats& v) {
  return narrow_to_bytes(round_to_int(v.a), round_to_int(v.b), round_to_int(v.c),
                         round_to_int(v.d));
}
