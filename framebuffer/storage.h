// The memory of a framebuffer: its samples' colours, depths and clip bytes. All is taken at once,
// and little of it is touched before it is needed.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "pipeline/surface.h"
#include "platform/memory.h"
#include "platform/owned_image.h"

constexpr uint16_t farthest_depth = 65535;

// Nothing for a format that names none of the five kinds of pixel, or no anti-aliasing level.
std::optional<PixelLayout> layout_of(const FrameBufferFormat& format);

// Roughly what the samples, depths and clip bytes of such an image take; 0 for a refused format.
// It leaves out the image of equal samples and the padding of cells, so it errs on the low side.
// Without anti-aliasing the samples are the host's memory; with it, that memory comes on top.
uint64_t estimate_memory_size(const FrameBufferFormat& format, uint32_t width, uint32_t height);

class Storage {
 public:
  // On a new object only. Without anti-aliasing the host's rows are the sample rows.
  [[nodiscard]] bool attach(const FrameBufferFormat& format, PointI size, void* pixels);

  // The same depths, clip bytes and samples in pixels with more colorants, the new ones bare.
  std::optional<Storage> with_colorants(int colorants, void* pixels) const;

  const FrameBufferFormat& format() const { return format_; }
  const Surface& surface() const { return surface_; }
  const bitmap_image_array& image() const { return image_; }  // The host's memory.
  RectI bounds() const { return {0, 0, image_.width(), image_.height()}; }

  // For each sample row, what scan conversion adds to a 32.32 x before it takes the column.
  const uint32_t* sample_offsets() const { return sample_offsets_.data(); }

  // From pixel rows to sample rows.
  RectI samples_of(const RectI& rect) const {
    return {rect.x0, rect.y0 * surface_.sub_scanline_count, rect.x1,
            rect.y1 * surface_.sub_scanline_count};
  }

 private:
  FrameBufferFormat format_;
  Surface surface_;
  bitmap_image_array image_;
  std::unique_ptr<Samples> samples_;
  OwnedImage depth_plane_, clip_plane_;
  Buffer<SubScanlineRow> rows_;
  Buffer<uint32_t> sample_offsets_;
};
