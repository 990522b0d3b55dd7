// Every colour transform is a matrix and an offset; one routine applies them to four pixels at a
// time, with a register for each channel.
#include "framebuffer/effects/color_transform.h"

#include <cmath>

#include "framebuffer/effects/pixel_quads.h"

namespace {

using Matrix = float[3][3];

ColorTransformRecord scale_and_offset(float scale, float offset) {
  return {{{scale, 0, 0}, {0, scale, 0}, {0, 0, scale}}, offset};
}

// p·identity + (1 − p)·matrix. `rest` is 1 less the diagonal, as a constant rounds it.
ColorTransformRecord towards_identity(const Matrix& matrix, const float (&rest)[3], float p) {
  ColorTransformRecord record;
  // At p = 0 this is the matrix, at 1 the identity. With a diagonal entry of 0.213 and a p of 0.5
  // it gives 0.213 + 0.787 · 0.5 = 0.6065, while the entries beside the diagonal are halved.
  for (int x = 0; x < 3; ++x)
    for (int y = 0; y < 3; ++y)
      record.matrix[x][y] = matrix[x][y] + (x == y ? rest[x] : -matrix[x][y]) * p;
  return record;
}

// With three equal rows, p = 0 gives every channel the same weighted sum, a grey. Above 1 the
// entries beside the diagonal turn negative, which drives the channels apart.
ColorTransformRecord saturation(float r, float g, float b, const float (&rest)[3], float p) {
  return towards_identity({{r, g, b}, {r, g, b}, {r, g, b}}, rest, p);
}

ColorTransformRecord sepia(float p) {
  constexpr Matrix full = {
      {0.393f, 0.769f, 0.189f}, {0.349f, 0.686f, 0.168f}, {0.272f, 0.534f, 0.131f}};
  return towards_identity(full, {0.607f, 0.314f, 0.869f}, p);
}

// The rows of both matrices add up to 0 and the luma weights to 1, so greys keep their value at
// every angle. At 0 degrees luma and by_cosine add up to the identity.
ColorTransformRecord hue_rotation(float degrees) {
  constexpr float luma[3] = {0.213f, 0.715f, 0.072f};
  constexpr Matrix by_cosine = {
      {0.787f, -0.715f, -0.072f}, {-0.213f, 0.285f, -0.072f}, {-0.213f, -0.715f, 0.928f}};
  constexpr Matrix by_sine = {
      {-0.213f, -0.715f, 0.928f}, {0.143f, 0.140f, -0.283f}, {-0.787f, 0.715f, 0.072f}};
  // Rounded from double, these are the same with every run-time library.
  const double angle = degrees * 0.017453292f;
  float sine = float(std::sin(angle)), cosine = float(std::cos(angle));
  // At a quarter turn the sine rounds to 1 but the cosine keeps a tiny remainder, as the angle
  // isn't exact. Clearing it gives the exact matrix; half turns do the same for the sine.
  if (std::abs(sine) == 1) cosine = 0;
  if (std::abs(cosine) == 1) sine = 0;

  ColorTransformRecord record;
  for (int x = 0; x < 3; ++x)
    for (int y = 0; y < 3; ++y)
      record.matrix[x][y] = luma[y] + by_cosine[x][y] * cosine + by_sine[x][y] * sine;
  return record;
}

// The record for channels in the order of memory, where RGB formats have blue first.
struct TransformLanes {
  F32x4 matrix[3][3], offset;

  TransformLanes(const ColorTransformRecord& record, bool blue_first)
      : offset(splat(record.offset)) {
    // Rows and columns are both reversed, so that blue, first in memory, gets the record's last
    // row and is weighted by its last column.
    for (int x = 0; x < 3; ++x)
      for (int y = 0; y < 3; ++y)
        matrix[x][y] = splat(blue_first ? record.matrix[2 - x][2 - y] : record.matrix[x][y]);
  }

  F32x4 channel(int x, const F32x4 (&colors)[3], F32x4 alpha) const {
    const auto term = [&](int y) { return matrix[x][y % 3] * colors[y % 3]; };
    // The channel's own term comes first, then the others in a fixed order, which decides the
    // rounding. Premultiplied colours need the offset scaled by alpha; straight ones pass 1.
    return term(x) + term(x + 2) + term(x + 1) + offset * alpha;
  }
};

template <PixelKind kind, class Quad>
void transform_quad(const Quad& quad, uint8_t* row, const TransformLanes& transform) {
  constexpr PixelLayout layout{kind};
  constexpr int channel_bits = 8 * layout.channel_size(), per_word = 32 / channel_bits;
  constexpr unsigned top = (1 << channel_bits) - 1, complement = layout.device_n() ? top : 0;

  const F32x4 alpha = to_float(I32x4(quad.read(row + last_word(quad)) >> (32 - channel_bits)));
  // Three 8-bit channels fit in one word; of 16-bit ones the third is in the second word.
  U32x4 words[2] = {quad.read(row), per_word == 2 ? quad.read(row + 4) : U32x4{}};
  F32x4 colors[3];
#pragma GCC unroll 3
  for (int x = 0; x < 3; ++x) {
    colors[x] =
        to_float(I32x4((words[x / per_word] >> x % per_word * channel_bits & top) ^ complement));
    // RGB8 transforms straight colours. What 0 / 0 gives doesn't matter: alpha limits it below.
    if (kind == PixelKind::RGB8) colors[x] = min(colors[x] / alpha, splat(1));
  }

  // Clears just the three colour channels. The fourth, which is alpha in RGB formats and an ink in
  // DeviceN, is written back unchanged.
  words[0] = per_word == 2 ? U32x4{} : words[0] & 0xFF000000;
  words[1] &= 0xFFFF0000;
#pragma GCC unroll 3
  for (int x = 0; x < 3; ++x) {
    const F32x4 color = kind == PixelKind::RGB8 ? transform.channel(x, colors, splat(1)) * alpha
                                                : transform.channel(x, colors, alpha);
    // Premultiplied colour mustn't exceed its alpha: doubling 100 at alpha 128 gives 128, not 200.
    // RGB16 is limited by the channel's range alone.
    const F32x4 limit = kind == PixelKind::RGB16 ? splat(top) : alpha;
    // The limit also keeps each value within its bits, so the shift below can't spill into a
    // neighbour.
    const U32x4 stored = U32x4(round_to_int(limited_to(color, limit))) ^ complement;
    words[x / per_word] |= stored << x % per_word * channel_bits;
  }
  quad.write(row, words[0]);
  if (per_word == 2) quad.write(row + 4, words[1]);
}

template <PixelKind kind>
void transform_row(PixelLayout layout, uint8_t* row, int count,
                   const ColorTransformRecord& record) {
  const TransformLanes transform(record, !layout.device_n());
  for_each_quad(layout.pixel_size(), count,
                [&transform, row](auto quad) { transform_quad<kind>(quad, row, transform); });
}

}  // namespace

ColorTransformRecord color_transform_for(const LayerEffect& effect) {
  using Type = LayerEffectType;
  // For grayscale, sepia and saturation the amount is what remains of the original: 1 changes
  // nothing and 0 is the full effect. For invert it is the other way round, and for hue rotation
  // it is an angle in degrees.
  const float p = effect.amount;
  switch (effect.type) {
    case Type::Brightness: return scale_and_offset(p, 0);
    // The offset keeps 0.5 fixed: at p = 2, 0.5 stays and 0.75 becomes 1.
    case Type::Contrast: return scale_and_offset(p, 0.5f - 0.5f * p);
    case Type::Invert: return scale_and_offset(1 - 2 * p, p);
    case Type::Grayscale:
      return saturation(0.2126f, 0.7152f, 0.0722f, {0.7874f, 0.2848f, 0.9278f}, p);
    case Type::Saturate: return saturation(0.213f, 0.715f, 0.072f, {0.787f, 0.285f, 0.928f}, p);
    case Type::Sepia: return sepia(p);
    case Type::HueRotation: return hue_rotation(p);
    default: return {};
  }
}

void color_transform_row(PixelLayout layout, uint8_t* row, int count,
                         const ColorTransformRecord& transform) {
  using Kind = PixelKind;
  switch (layout.kind) {
    case Kind::RGB8: return transform_row<Kind::RGB8>(layout, row, count, transform);
    case Kind::RGB16: return transform_row<Kind::RGB16>(layout, row, count, transform);
    case Kind::DeviceN8: return transform_row<Kind::DeviceN8>(layout, row, count, transform);
    case Kind::DeviceN16: return transform_row<Kind::DeviceN16>(layout, row, count, transform);
    // Rows of this kind are left as they are.
    case Kind::RGB8g: return;
  }
}
