// A framebuffer whose pipeline always matches the drawing state. The state can be changed through
// `Change` only, so no setter can forget a step.
#pragma once

#include "framebuffer/frame_buffer.h"
#include "rasterizer/drawing_state.h"
#include "rasterizer/scan/target.h"
#include "texture/color_interpolator.h"
#include "texture/texture.h"

class Canvas final : RecordSink {
 public:
  // Starts afresh on new memory. A failure changes nothing.
  bool Attach(void* pixels, PointI size, const FrameBufferFormat& format);

  const DrawingState& state() const { return state_; }
  FrameBuffer& framebuffer() { return framebuffer_; }
  // The pipeline is selected when it is needed, so any number of changes cost one selection.
  void BringUpToDate() {
    if (stale_ || standing_in_ != selected_standing_in_) UpdatePipeline();
  }
  Pipeline& pipeline() {
    BringUpToDate();
    return framebuffer_.pipeline();
  }
  // The blend operation as it will be carried out.
  BlendOp op() const;

  // For anything that can alter what a drawn pixel looks like, in the state, the framebuffer or a
  // bound texture. Gives back what `edit(state)` does.
  template <class Edit>
  auto Change(Edit edit) {
    stale_ = true;
    framebuffer_.commit_dirty_box();
    return edit(state_);
  }

  // Changes one field. It cannot fail, but answers true so that a setter can be written as
  // `return is_valid(value) && Set(field, value)`.
  template <class Value>
  bool Set(Value DrawingState::*field, Value value) {
    if (state_.*field != value) Change([&](DrawingState& state) { state.*field = value; });
    return true;
  }

  // Draws with a change to the state that is undone afterwards.
  template <class Edit, class Draw>
  void DrawWith(Edit edit, Draw draw) {
    const DrawingState before = state_;
    Change(edit);
    draw();
    Change([&](DrawingState& state) { state = before; });
  }

  // These draw from another source than stage 0's texture. An image ignores stage 1 too.
  template <class Draw>
  void DrawFrom(const ColorInterpolator& colors, Draw draw) {
    draw_standing_in({colors.GetFetchFunctions(), colors.draws_opaque(), true}, draw);
  }
  template <class Draw>
  void DrawFrom(Texture_SW& image, Draw draw) {
    draw_standing_in({image.GetFetchFunctions(kept_taps_), image.draws_opaque(), false}, draw);
  }

  // Spans have the constant depth, or that of the plane, which must last while they are drawn.
  ScanTarget target(const DepthSlope* depth_plane = nullptr);
  Affine to_device(const Affine& user) const {
    return DeviceTransform(user, framebuffer_.sub_scanline_count());
  }

 private:
  // A source that takes the place of stage 0's texture for one shape. The next shape's is mostly
  // equal to it, and then needs no new selection.
  struct StandIn {
    SourceUnit unit;
    bool opaque = false, combines = true;

    bool operator==(const StandIn& other) const {
      return opaque == other.opaque && unit == other.unit && combines == other.combines;
    }
  };

  template <class Draw>
  void draw_standing_in(const StandIn& source, Draw draw) {
    if (!(stand_in_ == source)) stand_in_ = source, stale_ = true;
    standing_in_ = true;
    draw();
    standing_in_ = false;
  }

  void UpdatePipeline();
  CombineMode combine_mode() const {
    return !standing_in_ || stand_in_.combines ? state_.combine_mode : CombineMode::combine_none;
  }
  const Color& paint() const;
  void DrawSpans(const Span* spans, int count) override;
  void DrawRect(const RectI& pixels) override { pipeline().draw_rect(pixels); }
  void DrawPoints(const PixelPoint* points, int count) override;

  DrawingState state_;
  FrameBuffer framebuffer_;
  StandIn stand_in_;  // The latest; it is in use only while `standing_in_`.
  bool standing_in_ = false, selected_standing_in_ = false;
  const DepthSlope* depth_plane_ = nullptr;
  PipelineSetup setup_;
  bool stale_ = true;  // Something has changed since the pipeline was selected.
  sampling::KeptTaps kept_taps_;
};
