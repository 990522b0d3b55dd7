// Colours as a host passes them: for the foreground, the background and vertices.
#pragma once

#include "pipeline/pixel_layout.h"
#include "platform/lanes.h"

constexpr int color_record_size(PixelLayout layout) {
  if (!layout.device_n()) return layout.pixel_size();
  return layout.channel_size() == 1 ? sizeof(DeviceNColor8) : sizeof(DeviceNColor16);
}

// Of a DeviceN record.
inline uint8_t record_selector(PixelLayout layout, const void* record) {
  return layout.channel_size() == 1 ? load<DeviceNColor8>(record).selector
                                    : load<DeviceNColor16>(record).selector;
}

// A DeviceN record must name a colorant that is there, or process inks where there are such.
inline bool accepts_color(PixelLayout layout, bool process_colors, const void* record) {
  if (!layout.device_n()) return true;
  const int selector = record_selector(layout, record);
  return selector >= process_selector ? process_colors : selector < layout.colorants;
}
