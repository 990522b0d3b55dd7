// A host's colour record, and the paint that it stands for.
#pragma once

#include <cstdint>

#include "pipeline/color_record.h"

struct Color {
  AnyPixel straight, premultiplied;
  uint8_t record[sizeof(DeviceNColor16)];  // As it was given.
  bool opaque;
  uint8_t selector = process_selector;
  uint32_t channel_mask;  // The colorants that it names.
};

// For a record that is accepted.
Color make_color(PixelLayout layout, const void* record);

// Opaque white, or bare paper.
Color white_color(PixelLayout layout);

// The colorants that a source of this format names.
uint32_t channel_mask_of(PixelFormat format);
