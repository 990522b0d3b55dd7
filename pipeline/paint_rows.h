// The arithmetic of the paint stage, on rows of paint of any kind.
#pragma once

#include <cstdint>

#include "pipeline/pixel_layout.h"

// These functions read and write up to this many bytes beyond the end of their rows. In the RGB
// kinds the result may take the place of an argument.
constexpr int paint_row_slack = 64;

// Where a channel goes as its factor falls from 1 to 0: always to where the blend has no effect.
enum class Fade : uint8_t {
  AllDown,
  AllUp,
  AlphaUp,    // And the colours down.
  AlphaDown,  // And the colours stay: straight RGB8 paint.
};

// A row of paint, or one colour for all columns.
struct PaintInput {
  const uint8_t* pixels;
  bool solid;
};

// Scales by a byte of coverage for each pixel.
void scale_by_coverage(PixelLayout layout, uint8_t* out, PaintInput paint, const uint8_t* coverage,
                       Fade fade, int count);

// Scales by the alpha of a sample for each pixel.
void scale_by_alpha(PixelLayout layout, uint8_t* out, PaintInput paint, const uint8_t* samples,
                    Fade fade, int count);

// Colours become paint · tint's alpha + tint · paint's alpha; the alpha stays the paint's.
void add_tint(PixelLayout layout, uint8_t* out, PaintInput paint, const uint8_t* tint, int count);

// DeviceN samples to paint. They ink the process colorants or, with a selector below
// process_selector, that one alone, if there is such a colorant. The others are bare paper.
void widen_samples(PixelLayout layout, uint8_t* out, const uint8_t* samples, uint8_t selector,
                   bool straight, int count);

// Of RGB8 paint, in place.
void unpremultiply_paint(uint8_t* paint, int count);
