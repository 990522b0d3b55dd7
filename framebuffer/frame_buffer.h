// The pixel store of one rasterizer, with the colours, clip levels and pipeline that draw into it.
// Until storage is attached it is an RGB8 image without pixels, on which everything is harmless.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "framebuffer/clip_stack.h"
#include "framebuffer/color.h"
#include "framebuffer/effects/layer_effects.h"
#include "framebuffer/resolve.h"
#include "framebuffer/storage.h"
#include "pipeline/pipeline.h"
#include "platform/owned_image.h"

class FrameBuffer {
 public:
  // On a new object only.
  [[nodiscard]] bool attach_storage(const FrameBufferFormat& format, PointI size, void* pixels);
  bool set_channel_count(int count, void* pixels);

  const Storage& storage() const { return storage_; }
  bool attached() const { return storage_.image().data(); }
  PixelLayout layout() const { return storage_.surface().layout; }
  int sub_scanline_count() const { return storage_.surface().sub_scanline_count; }
  bool process_colors() const {
    return storage_.format().color_model == ColorModel::DeviceNProcess;
  }

  // A null record changes nothing.
  bool set_foreground_color(const void* record) { return set_color(foreground_, record); }
  bool set_background_color(const void* record) { return set_color(background_, record); }
  void get_foreground_color(void* record) const { get_color(foreground_, record); }
  void get_background_color(void* record) const { get_color(background_, record); }
  const Color& foreground() const { return foreground_; }
  const Color& background() const { return background_; }

  bool set_linear_blending(bool on);
  bool get_linear_blending() const { return linear_blending_; }
  bool set_coverage_levels(int count);
  int coverage_level_count() const { return coverage_level_count_; }

  // The first comes before a change to the settings above or to the clip levels: it books what the
  // pipeline wrote into the planes. The second comes before the next drawing: it adds the
  // framebuffer's share to the setup.
  void commit_dirty_box();
  void select_pipeline(PipelineSetup& setup, ClipCombineMode clip_mode, const Color& paint);
  Pipeline& pipeline() { return pipeline_; }
  ClipStack& clip_stack() { return clip_stack_; }

  // These bypass the pipeline and its tests. Rectangles are in pixels, and are cut to the image.
  void fill_rect(const RectI& rect, const void* record);
  void fill_depth_rect(const RectI& rect, uint16_t depth);
  void clear_depth_dirty();
  void resolve_into_image(const RectI* rect, bool first_only) const;

  bool set_layer_effects(LayerEffectList list) {
    return effects_.set(list, layout(), storage_.image().size());
  }

  // Blends the layer's pixels from `corner` on into `rect`, through the effects and the selected
  // clip and depth tests. Both areas lie inside their images, whose layouts are the same.
  bool compose_layer(const RectI& rect, const FrameBuffer& layer, PointI corner, BlendOp form,
                     float opacity);

 private:
  bool set_color(Color& color, const void* record) const;
  void get_color(const Color& color, void* record) const;
  void fill_depth_rows(const RectI& samples, uint16_t depth);
  Samples& samples() const { return *storage_.surface().samples; }
  Average average() const {
    return linear_blending_ || layout().kind == PixelKind::RGB8g ? Average::Light : Average::Values;
  }
  std::optional<bitmap_image_array> layer_image(const FrameBuffer& layer, const RectI& rect);

  Storage storage_;
  Pipeline pipeline_;
  ClipStack clip_stack_;
  RectI depth_dirty_rect_;  // All depths outside it are the farthest.
  bool writes_depth_ = false, writes_clip_ = false;

  Color foreground_ = white_color({}), background_ = foreground_;
  bool linear_blending_ = false;
  int coverage_level_count_ = 256;
  std::array<uint8_t, 256> coverage_levels_{};  // Used when there are fewer.

  LayerEffects effects_;
  OwnedImage layer_copy_;
  Samples layer_row_;
};
