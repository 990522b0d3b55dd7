/*
 * Ties a framebuffer's storage to the pipeline, clip stack and colours that depend on it:
 * replacing the storage attaches the first two again and remakes the colours. For drawing,
 * `select_pipeline` completes a setup and notes whether it writes clip or depth.
 * `commit_dirty_box` goes by those notes to pass on the touched area, so it must run before the
 * next selection. The fills work without a selection, and `fill_depth_rect` records its own area
 * for `clear_depth_dirty`.
 */
#include "framebuffer/frame_buffer.h"

#include <algorithm>
#include <cstring>

#include "pipeline/blend/blend.h"

bool FrameBuffer::attach_storage(const FrameBufferFormat& format, PointI size, void* pixels) {
  if (!storage_.attach(format, size, pixels) || !pipeline_.attach(storage_.surface())) return false;
  clip_stack_.attach(storage_.surface());
  foreground_ = background_ = white_color(layout());
  return true;
}

bool FrameBuffer::set_channel_count(int count, void* pixels) {
  if (!layout().device_n() || count < layout().colorants || count > max_colorants) return false;
  if (count == layout().colorants) return true;
  std::optional<Storage> grown = storage_.with_colorants(count, pixels);
  if (!grown || !pipeline_.attach(grown->surface())) return false;
  storage_ = std::move(*grown);
  clip_stack_.attach(storage_.surface());
  // The paint was computed for the old layout, so each colour is made anew from its own record,
  // once the new storage is in place.
  for (Color* color : {&foreground_, &background_}) *color = make_color(layout(), color->record);
  effects_.release_images();
  return true;
}

bool FrameBuffer::set_color(Color& color, const void* record) const {
  if (!record) return true;
  if (!accepts_color(layout(), process_colors(), record)) {
    // Setting the colour that stands succeeds: a framebuffer starts with bare paper in process
    // inks, even one that accepts no process inks.
    const size_t without_padding = 5 * layout().channel_size() + 1;
    return std::memcmp(color.record, record, without_padding) == 0;
  }
  color = make_color(layout(), record);
  return true;
}

void FrameBuffer::get_color(const Color& color, void* record) const {
  std::memcpy(record, color.record, color_record_size(layout()));
}

bool FrameBuffer::set_linear_blending(bool on) {
  if (layout().kind != PixelKind::RGB8) return false;
  linear_blending_ = on;
  return true;
}

bool FrameBuffer::set_coverage_levels(int count) {
  if (count < 3 || count > 256) return false;
  const int top = count - 1;
  for (int coverage = 0; coverage < 256; ++coverage) {
    // Rounds to the nearest level, then back to 0–255. With 3 levels, `top` is 2: coverage 100
    // gives 655 / 510 = 1, then 512 / 4 = 128. Coverage up to 63 becomes 0, and from 192 on 255.
    const int level = (2 * coverage * top + 255) / 510;
    coverage_levels_[coverage] = uint8_t((510 * level + top) / (2 * top));
  }
  coverage_level_count_ = count;
  return true;
}

void FrameBuffer::commit_dirty_box() {
  if (!writes_clip_ && !writes_depth_) return;
  const RectI box = pipeline_.take_dirty_box();
  if (writes_clip_) clip_stack_.note_drawn(box);
  if (writes_depth_) depth_dirty_rect_ = unite_rect(depth_dirty_rect_, box);
}

void FrameBuffer::select_pipeline(PipelineSetup& setup, ClipCombineMode clip_mode,
                                  const Color& paint) {
  // Toggling writes the clip by way of the depth mode, whatever `output` says.
  const bool toggling = toggles_clip(setup.depth_mode);
  writes_clip_ = toggling || setup.output == PipelineOutput::ClipBits;
  writes_depth_ = writes_depth(setup.depth_mode);

  setup.clip = clip_stack_.clip_test(toggling);
  setup.clip_write_op = clip_stack_.clip_write_op(clip_mode);
  // These point into `paint`, which must stay in place while they are in use.
  setup.paint_straight = &paint.straight;
  setup.paint_premultiplied = &paint.premultiplied;
  setup.paint_opaque = paint.opaque;
  setup.paint_selector = paint.selector;
  // At 256 levels every coverage would map to itself, so no table is passed.
  setup.coverage_levels = coverage_level_count_ < 256 ? coverage_levels_.data() : nullptr;
  setup.linear_blending = linear_blending_;
  setup.channel_mask =
      setup.source.source ? channel_mask_of(setup.source.format) : paint.channel_mask;
  pipeline_.select(setup);
}

void FrameBuffer::fill_rect(const RectI& rect, const void* record) {
  if (!record || !accepts_color(layout(), process_colors(), record)) return;
  const Color color = make_color(layout(), record);
  const RectI area = intersect_rect(rect, storage_.bounds());
  if (area.empty()) return;
  BlendContext context;
  context.colorants = layout().colorants;
  samples().blend(
      area,
      {{blend_for(layout(), BlendOp::copy).solid}, &context, {color.premultiplied.bytes}, true});
}

void FrameBuffer::fill_depth_rect(const RectI& rect, uint16_t depth) {
  // Clipped in pixels first, then turned into samples, the unit in which the dirty rectangle is
  // kept.
  const RectI area = storage_.samples_of(intersect_rect(rect, storage_.bounds()));
  fill_depth_rows(area, depth);
  depth_dirty_rect_ = unite_rect(depth_dirty_rect_, area);
}

void FrameBuffer::clear_depth_dirty() {
  fill_depth_rows(std::exchange(depth_dirty_rect_, {}), farthest_depth);
}

void FrameBuffer::fill_depth_rows(const RectI& samples, uint16_t depth) {
  for (int y = samples.y0; y < samples.y1; ++y) {
    LazyRow<uint16_t>& row = storage_.surface().rows[y].depth;
    // Relies on a blank row standing for the farthest depth, so clearing leaves untouched rows
    // blank.
    if (row.blank() && depth == farthest_depth) continue;
    std::fill_n(row.write(storage_.surface().width) + samples.x0, samples.width(), depth);
  }
}

void FrameBuffer::resolve_into_image(const RectI* rect, bool first_only) const {
  // A null rectangle, or one without width or height, means the whole framebuffer. One that has an
  // area but lies outside the bounds is different: `area` comes out empty and nothing is resolved.
  const bool whole = !rect || rect->x0 == rect->x1 || rect->y0 == rect->y1;
  const RectI area = whole ? storage_.bounds() : intersect_rect(*rect, storage_.bounds());
  if (sub_scanline_count() == 1 || area.empty()) return;
  resolve_rect(storage_.image(), storage_.surface(), area,
               first_only ? Average::FirstSample : average());
}
