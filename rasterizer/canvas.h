// A framebuffer whose pipeline always matches the drawing state. The state can be changed through
// `change` only, so no setter can forget a step.
#pragma once

#include "framebuffer/frame_buffer.h"
#include "rasterizer/drawing_state.h"
#include "rasterizer/scan/target.h"
#include "texture/color_interpolator.h"

class Canvas final : RecordSink {
 public:
  Canvas() { UpdatePipeline(); }

  // Starts afresh on new memory. A failure changes nothing.
  bool attach(void* pixels, PointI size, const FrameBufferFormat& format);

  const DrawingState& state() const { return state_; }
  FrameBuffer& framebuffer() { return framebuffer_; }
  BlendOp op() const { return effective_op_; }

  // For anything that can alter what a drawn pixel looks like, in the state, the framebuffer or a
  // bound texture. Gives back what `edit(state)` does.
  template <class Edit>
  auto change(Edit edit) {
    struct Reselect {
      Canvas& canvas;
      ~Reselect() { canvas.UpdatePipeline(); }
    } at_end{*this};
    framebuffer_.commit_dirty_box();
    return edit(state_);
  }

  // Always true, to end a setter's conditions with.
  template <class Value>
  bool set(Value DrawingState::*field, Value value) {
    if (state_.*field != value) change([&](DrawingState& state) { state.*field = value; });
    return true;
  }

  // Draws with a change to the state that is undone afterwards.
  template <class Edit, class Draw>
  void draw_with(Edit edit, Draw draw) {
    const DrawingState before = state_;
    change(edit);
    draw();
    change([&](DrawingState& state) { state = before; });
  }

  // Vertex colours take the place of stage 0's texture until they are set to null.
  void set_vertex_colors(const ColorInterpolator* colors) {
    change([&](DrawingState&) { vertex_colors_ = colors; });
  }

  // Spans have the constant depth, or that of the plane, which must last while they are drawn.
  ScanTarget target(const DepthSlope* depth_plane = nullptr);
  Affine to_device(const Affine& user) const {
    return device_transform(user, framebuffer_.sub_scanline_count());
  }

 private:
  void UpdatePipeline();
  void draw_spans(const Span* spans, int count) override;
  void draw_points(const PixelPoint* points, int count) override;

  DrawingState state_;
  FrameBuffer framebuffer_;
  const ColorInterpolator* vertex_colors_ = nullptr;
  const DepthSlope* depth_plane_ = nullptr;
  BlendOp effective_op_ = BlendOp::copy;
};
