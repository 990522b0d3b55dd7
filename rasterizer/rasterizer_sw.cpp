// The object that the host drives. It only answers: the work is done by its members and by the
// files beside this one.

#include "platform/enum_range.h"
#include "platform/rasterizer_base.h"
#include "rasterizer/canvas.h"
#include "rasterizer/clip_levels.h"
#include "rasterizer/depth_groups.h"
#include "rasterizer/images.h"
#include "rasterizer/masks_and_layers.h"
#include "rasterizer/scan/convex.h"
#include "rasterizer/scan/path.h"
#include "rasterizer/shapes.h"
#include "rasterizer/texture_stages.h"
#include "rasterizer/transforms.h"

namespace {

// Turns the host's virtual calls into changes of state and into drawing. Drawing state is changed
// through canvas_.Set and SetWithDepth, and several framebuffer settings through change(), so that
// the canvas takes part in the edit. The user transform is kept here and handed over with a draw,
// so a change affects later draws alone. Many calls that return bool answer false when they refuse
// a value.
class RasterizerSW final : public RasterizerBase {
 public:
  ~RasterizerSW() {
    // Both ties are cut: the one to the rasterizer whose pixels this one draws, and those of the
    // rasterizers that draw this one's. pixel_source_ is a plain pointer, so a tie that outlived
    // its source would point at freed memory.
    ReleasePixelSource();
    RemoveThisPixelSourceFromAll();
  }

  void Destroy(uint32_t flags) override { destroy(this, flags); }

  // Pixel memory.

  uint64_t EstimateMemorySize(const FrameBufferFormat& format, uint32_t width,
                              uint32_t height) override {
    return estimate_memory_size(format, width, height);
  }
  bool Attach(void* pixels, PointI size, const FrameBufferFormat& format) override {
    // The source was matched against the old layout, so a new attachment drops it; if the canvas
    // refuses, && stops there and the source stays.
    return canvas_.Attach(pixels, size, format) && SetPixelSource(nullptr);
  }
  bool SetChannelCount(int count, void* pixels) override {
    return change([&] { return framebuffer_.set_channel_count(count, pixels); });
  }
  const bitmap_image_array* GetImageArray() override { return &framebuffer_.storage().image(); }
  void Flush() override {}  // Every call has drawn all its records when it returns.
  void Resolve(const RectI* rect, bool first_only) override {
    framebuffer_.resolve_into_image(rect, first_only);
  }
  int GetMaxImageDimension() override { return max_image_dimension; }
  bool SetLinearBlending(bool on) override {
    return change([&] { return framebuffer_.set_linear_blending(on); });
  }
  bool GetLinearBlending() override { return framebuffer_.get_linear_blending(); }

  // Layers.

  bool SetPixelSource(Rasterizer* source) override {
    // The old source goes first, so a refused one leaves none at all. Null and the object itself
    // both mean its own pixels and are stored as null, which keeps the object from being listed as
    // its own user.
    ReleasePixelSource();
    if (!source || source == this) return true;
    const auto layer = static_cast<RasterizerSW*>(source);
    if (!IsLayerFor(layer->framebuffer_, framebuffer_)) return false;
    // Here the tie is made on both sides: pixel_source_ points at the layer, and the layer's list
    // names this object. ReleasePixelSource undoes both.
    AddThisToListOfPixelSourceUsers(*(pixel_source_ = layer));
    return true;
  }
  void ReleasePixelSource() override {
    // The pointer is cleared before the list is touched, so a second call finds null and does
    // nothing.
    if (pixel_source_) RemoveThisFromListOfPixelSourceUsers(*std::exchange(pixel_source_, nullptr));
  }
  bool DrawPixelSource(const PointI& position, const RectI& source_rect, BlendOp form,
                       float opacity) override {
    // Without a source, the layer is this framebuffer itself, so a part of it can be composed onto
    // another part.
    return DrawLayer(canvas_, (pixel_source_ ? pixel_source_ : this)->framebuffer_, position,
                     source_rect, form, opacity);
  }
  bool SetLayerEffects(const LayerEffectList& effects) override {
    return framebuffer_.set_layer_effects(effects);
  }

  // Modes.

  bool SetDrawingMode(DrawingMode mode) override { return ::SetDrawingMode(canvas_, mode); }
  int GetFeatureLevel() override { return 1; }
  bool SupportsFeatureLevel(int level) override { return level == 1; }
  bool GetPixelCount(uint32_t* count) override {
    *count = framebuffer_.pipeline().pixel_count;
    return true;
  }
  void BeginPixelCount() override {
    // Zeroed before the mode is switched on, so nothing that was counted earlier gets in. While
    // the mode is on, ChoosePipeline sends the output to the count instead of to pixels or clip
    // bits, even in clip drawing.
    framebuffer_.pipeline().pixel_count = 0;
    canvas_.Set(&DrawingState::pixel_count_mode, true);
  }
  void EndPixelCount() override { canvas_.Set(&DrawingState::pixel_count_mode, false); }

  // Clipping.

  bool SetClipRect(const RectI& rect) override { return ::SetClipRect(canvas_, rect); }
  // The leading :: reaches the free function of the same name. Without it the name would find this
  // method, whose parameters don't fit.
  bool ResetClipMask(ClipReset how) override { return ::ResetClipMask(canvas_, how); }
  bool SetClipCombineMode(ClipCombineMode mode) override {
    // The host can pass any number as a mode, so the range is checked first; && keeps a bad one
    // out of the state.
    return is_up_to(mode, ClipCombineMode::Toggle) &&
           canvas_.Set(&DrawingState::clip_combine_mode, mode);
  }
  bool BeginClip(bool keep_previous) override { return ::BeginClip(canvas_, keep_previous); }
  bool BeginClipFromCurrent() override { return ::BeginClipFromCurrent(canvas_); }
  bool EndClip() override { return ::EndClip(canvas_); }
  bool PushClip(ClipMergeMode mode) override { return ::PushClip(canvas_, mode); }
  bool PopClip(bool all, bool discard) override { return ::PopClip(canvas_, all, discard); }

  // Depth.

  void BeginOverlapFreeGroup() override { ::BeginOverlapFreeGroup(canvas_); }
  void EndOverlapFreeGroup() override { ::EndOverlapFreeGroup(canvas_); }
  void EnableDepth() override { ::EnableDepth(canvas_); }
  void DisableDepth() override { ::DisableDepth(canvas_); }
  // The state keeps 32 bits but ChoosePipeline passes on the low 16, so 65536 reaches the pipeline
  // as 0.
  void SetDepthValue(uint32_t value) override {
    SetWithDepth(canvas_, &DrawingState::current_depth, value);
  }
  void FillDepthRect(const RectI& rect, uint16_t value) override {
    if (canvas_.state().depth_enabled) framebuffer_.fill_depth_rect(rect, value);
  }
  bool SetDepthFunc(DepthFunc function) override {
    // The function becomes an index into a table of four modes in pipeline_choice.cpp, which has
    // no check of its own.
    return is_up_to(function, DepthFunc::LessEqualToggle) &&
           SetWithDepth(canvas_, &DrawingState::depth_func, function);
  }
  bool SetDepthWrite(bool on) override {
    return SetWithDepth(canvas_, &DrawingState::depth_write_flag, on);
  }
  // Turning this off makes the operation none but leaves the depth mode alone, so shapes can be
  // drawn into depth only.
  bool SetColorWrite(bool on) override {
    return SetWithDepth(canvas_, &DrawingState::color_write_flag, on);
  }

  // Transforms.

  void ResetTransform() override { user_transform_ = {}; }
  void SetTransform(const Affine& transform) override { user_transform_ = transform; }
  // The factor acts on points before what is already there. After TranslateTransform(10, 0) and
  // ScaleTransform(2, 2), x = 3 is first doubled and then moved, which gives 16 and not 26.
  // Rotation, scaling and translation all come through here.
  void MultiplyTransform(const Affine& factor) override {
    PostMultiplyMatrix(user_transform_, factor);
  }
  void RotateTransform(double radians) override { MultiplyTransform(Rotation(radians)); }
  void ScaleTransform(double sx, double sy) override { MultiplyTransform(Scaling(sx, sy)); }
  void TranslateTransform(double tx, double ty) override { MultiplyTransform(Translation(tx, ty)); }
  bool PushTransform() override { return transform_stack_.Push(user_transform_); }
  bool PopTransform() override { return transform_stack_.Pop(user_transform_); }
  void GetTransform(Affine* transform) override { *transform = user_transform_; }

  // Colours and blending.

  void Clear(const void* color) override {
    // Takes nothing but the clip rectangle from the drawing state: the transform and the blend
    // operation aren't passed along.
    framebuffer_.fill_rect(canvas_.state().user_clip_rect, color);
  }
  bool SetForegroundColor(const void* color) override {
    return change([&] { return framebuffer_.set_foreground_color(color); });
  }
  void GetForegroundColor(void* color) override { framebuffer_.get_foreground_color(color); }
  bool SetBackgroundColor(const void* color) override {
    return framebuffer_.set_background_color(color);
  }
  void GetBackgroundColor(void* color) override { framebuffer_.get_background_color(color); }
  bool SetOverprint(bool on) override {
    // Only a layout with device_n() takes the flag, even to turn it off; others get false. While
    // it is set, ChoosePipeline replaces the operation by overprint unless colour writes are off.
    return framebuffer_.layout().device_n() && canvas_.Set(&DrawingState::overprint_flag, on);
  }
  bool SetBlendOp(BlendOp op) override {
    // The limit depends on the layout: overprint is accepted only with device_n(), and other
    // layouts stop at none.
    const BlendOp last = framebuffer_.layout().device_n() ? BlendOp::overprint : BlendOp::none;
    return is_up_to(op, last) && canvas_.Set(&DrawingState::blend_op, op);
  }
  bool SetColorizeSource(bool on) override {
    return canvas_.Set(&DrawingState::colorize_source, on);
  }
  bool GetColorizeSource() override { return canvas_.state().colorize_source; }

  // Masks and images.

  bool DrawMonochromeBitmap(const PointI& position, const PointI& size, const uint8_t* bits,
                            int stride) override {
    // The position counts pixels of the canvas: the user transform isn't passed, here or for
    // coverage.
    return ::DrawMonochromeBitmap(canvas_, position, size, bits, stride);
  }
  bool DrawCoverageBitmap(const PointI& position, const PointI& size, const uint8_t* coverage,
                          int stride) override {
    return ::DrawCoverageBitmap(canvas_, position, size, coverage, stride);
  }
  bool SetCoverageLevels(int levels) override {
    return change([&] { return framebuffer_.set_coverage_levels(levels); });
  }
  int GetCoverageLevels() override { return framebuffer_.coverage_level_count(); }
  bool SetImageFilters(TextureFilter minified, TextureFilter magnified) override {
    // Both filters are checked before either is stored, so a bad second one doesn't leave the
    // first changed. A resampled DrawImage copies the pair into its own texture; a texture that
    // the host made has filters of its own, set by SetTextureFilters.
    return is_up_to(minified, TextureFilter::Bilinear) &&
           is_up_to(magnified, TextureFilter::EdgeSmoothed) &&
           canvas_.Set(&DrawingState::image_min_filter, minified) &&
           canvas_.Set(&DrawingState::image_mag_filter, magnified);
  }
  bool DrawImage(const RectD& dst, const RectI& src, const PointI& image_size, const void* pixels,
                 int stride, bool premultiplied, PixelFormat format, PixelFormat source_format,
                 const void* palette, int palette_count) override {
    const SourceImage source{pixels, stride, format, source_format, palette, palette_count};
    return images_.Draw(canvas_, user_transform_, dst, src, {source, image_size, premultiplied});
  }

  // Triangles.

  void FillTriangles(const PointD* points, uint32_t count) override {
    ::FillTriangles(canvas_, user_transform_, Topology::List, points, count);
  }
  void FillTriangleStrip(const PointD* points, uint32_t count) override {
    ::FillTriangles(canvas_, user_transform_, Topology::Strip, points, count);
  }
  void FillTriangleFan(const PointD* points, uint32_t count) override {
    ::FillTriangles(canvas_, user_transform_, Topology::Fan, points, count);
  }
  void FillShadedTriangles(const PointD* points, const void* colors, uint32_t count) override {
    ::FillShadedTriangles(canvas_, user_transform_, Topology::List, points, colors, count);
  }
  void FillShadedTriangleStrip(const PointD* points, const void* colors, uint32_t count) override {
    ::FillShadedTriangles(canvas_, user_transform_, Topology::Strip, points, colors, count);
  }
  void FillShadedTriangleFan(const PointD* points, const void* colors, uint32_t count) override {
    ::FillShadedTriangles(canvas_, user_transform_, Topology::Fan, points, colors, count);
  }
  void FillTexturedTriangles(const QelPointZ* points, const float* uv, uint32_t count) override {
    ::FillTexturedTriangles(canvas_, user_transform_, Topology::List, points, uv, count);
  }
  void FillTexturedTriangleStrip(const QelPointZ* points, const float* uv,
                                 uint32_t count) override {
    ::FillTexturedTriangles(canvas_, user_transform_, Topology::Strip, points, uv, count);
  }
  void FillTexturedTriangleFan(const QelPointZ* points, const float* uv, uint32_t count) override {
    ::FillTexturedTriangles(canvas_, user_transform_, Topology::Fan, points, uv, count);
  }
  void FillLitTriangles(const QelPointZ* points, uint32_t count) override {
    ::FillLitTriangles(canvas_, user_transform_, light_, points, count);
  }
  // From here on some functions are given the target and the finished device transform, others the
  // canvas and the user transform. The two aren't interchangeable, though both transforms are of
  // type Affine and the compiler wouldn't notice a mix-up.
  void FillTriangleList(const Corvane::TriangleList::View& list, PointD* scratch,
                        size_t scratch_bytes) override {
    ::FillTriangleList(canvas_.target(), to_device(), list, scratch, scratch_bytes);
  }

  // Polygons and paths.

  void FillRectangle(const RectD& rect) override {
    ::FillRectangle(canvas_.target(), to_device(), rect);
  }
  bool FillConvexPolygon(const PointD* points, uint32_t count) override {
    return ::FillConvexPolygon(canvas_, user_transform_, points, count, scratch_points_);
  }
  bool FillDepthPolygon(const QelPointZ* points, uint32_t count) override {
    return ::FillDepthPolygon(canvas_, user_transform_, points, count, scratch_points_);
  }
  bool FillLinearPath(const Corvane::LinearPath::View& path) override {
    return paths_.FillLinearPath(canvas_.target(), to_device(), path);
  }
  bool FillSegmentPath(const Corvane::SegmentPath::View& path) override {
    return paths_.FillSegmentPath(canvas_.target(), to_device(), path);
  }
  bool FillPolyPolygon(const PointD* const* polygons, const uint32_t* counts,
                       uint32_t polygon_count, bool non_zero) override {
    return paths_.FillPolyPolygon(canvas_.target(), to_device(), polygons, counts, polygon_count,
                                  non_zero);
  }

  // Circles and lines.

  void FillCircle(const PointD& centre, float radius) override {
    FillDisc(canvas_.target(), circle(centre, radius, 0));
  }
  void FillCircleWithOutline(const PointD& centre, float radius, float width) override {
    if (width <= 0) return FillCircle(centre, radius);
    // The inside comes first and the outline after it. Both build their circle from the same three
    // values and settings, so they get the same centre and radius.
    FillInside(canvas_.target(), circle(centre, radius, width));
    DrawCircleOutline(centre, radius, width);
  }
  void DrawCircleOutline(const PointD& centre, float radius, float width) override {
    if (width > 0) ::DrawCircleOutline(canvas_, circle(centre, radius, width));
  }
  void SetSnapToPixel(bool on) override { snap_to_pixel_ = on; }
  bool GetSnapToPixel() override { return snap_to_pixel_; }
  bool SetLineMode(LineMode mode) override {
    return is_up_to(mode, LineMode::Wide) && canvas_.Set(&DrawingState::line_mode, mode) &&
           mode == LineMode::Thin;
  }
  void SetLineOptions(bool cap_ends, bool second) override {
    line_options_[0] = cap_ends;
    line_options_[1] = second;
  }
  bool DrawLines(const PointD* points, uint32_t count) override {
    return ::DrawLines(canvas_, user_transform_, line_options_[0], points, count);
  }
  bool DrawPolyline(const PointD* points, uint32_t count, bool closed) override {
    return ::DrawPolyline(canvas_, user_transform_, line_options_[0], points, count, closed);
  }

  // Textures.

  bool SetActiveTextureStage(int stage) override {
    // The stage is an index into stage_textures, which has two entries.
    return is_up_to(stage, 1) && canvas_.Set(&DrawingState::active_stage, stage);
  }
  bool SetTextureCombineMode(CombineMode mode) override { return textures_.SetCombineMode(mode); }
  // The texture stays the property of textures_; the host ends it with DeleteTexture and not with
  // delete.
  Texture* CreateGradientTexture(GradientMode mode, const float* focus, PixelFormat format,
                                 const void* ramp, int count) override {
    return textures_.CreateGradient(mode, focus, format, ramp, count);
  }
  Texture* CreateTexture(bool build_mip_levels, const PointI& size, PixelFormat format) override {
    // No image is given, so the pixels have to come later, from SetTextureSubImage or
    // CopyImageToTexture.
    return textures_.Create(build_mip_levels, size, format, nullptr);
  }
  Texture* CreateTextureFromPixels(bool build_mip_levels, const PointI& size, const void* pixels,
                                   int stride, PixelFormat format, PixelFormat source_format,
                                   const void* palette, int palette_count) override {
    const SourceImage image{pixels, stride, format, source_format, palette, palette_count};
    return textures_.Create(build_mip_levels, size, format, &image);
  }
  bool DeleteTexture(Texture* texture) override { return textures_.Destroy(texture); }
  bool IsTexture(const Texture* texture) override { return textures_.owns(texture); }
  bool BindTexture(Texture* texture) override { return textures_.Bind(texture); }

  bool CopyImageToTexture(const PointI& position, const RectI& rect) override {
    return textures_.CopyImage(position, rect);
  }
  bool SetTextureSubImage(const PointI& position, const PointI& size, const void* pixels,
                          int stride, PixelFormat format, PixelFormat source_format,
                          const void* palette, int palette_count) override {
    const SourceImage image{pixels, stride, format, source_format, palette, palette_count};
    // Edit is for what alters a texture and Read for what only looks. The lambda may return bool,
    // as here, or nothing, as for the border colour.
    return textures_.Edit([&](Texture_SW& t) { return t.SetSubImage(position, size, image); });
  }
  bool GetTextureImage(void* pixels, int stride) override {
    return textures_.Read([&](Texture_SW& t) { return t.GetImage(pixels, stride); });
  }

  bool SetTextureGradientFocus(const float* focus) override {
    return textures_.Edit([&](Texture_SW& t) { return t.SetGradientFocus(focus); });
  }
  bool SetTextureFilters(TextureFilter minified, TextureFilter magnified) override {
    return textures_.SetFilters(minified, magnified);
  }
  bool GetTextureFilters(TextureFilter* minified, TextureFilter* magnified) override {
    return textures_.Get(&Texture_SW::min_filter, minified, &Texture_SW::mag_filter, magnified);
  }
  bool SetTextureMinLevel(int level) override {
    return textures_.SetLevel(&Texture_SW::min_level, level);
  }
  bool SetTextureMaxLevel(int level) override {
    return textures_.SetLevel(&Texture_SW::max_level, level);
  }
  bool GetTextureLevelRange(int* min_level, int* max_level) override {
    return textures_.Get(&Texture_SW::min_level, min_level, &Texture_SW::max_level, max_level);
  }
  bool SetTextureWrap(WrapMode u, WrapMode v) override { return textures_.SetWrap(u, v); }
  bool GetTextureWrap(WrapMode* u, WrapMode* v) override {
    return textures_.Get(&Texture_SW::wrap_u, u, &Texture_SW::wrap_v, v);
  }
  bool SetTextureBorderColor(const void* texel) override {
    return textures_.Edit([&](Texture_SW& t) { t.SetBorderColor(texel); });
  }
  bool GetTextureBorderColor(void* texel) override {
    return textures_.Read([&](Texture_SW& t) { t.GetBorderColor(texel); });
  }

  bool ResetTextureTransform() override { return SetTextureTransform({}); }
  bool SetTextureTransform(const Affine& transform) override {
    return textures_.Edit([&](Texture_SW& t) { t.user_matrix = transform; });
  }
  bool MultiplyTextureTransform(const Affine& factor) override {
    // Same order as for the user transform. The matrix leads from what is drawn to the texture, so
    // scaling by 2 makes coordinates run twice as fast and the image appear half as large.
    return textures_.Edit([&](Texture_SW& t) { PostMultiplyMatrix(t.user_matrix, factor); });
  }
  bool RotateTextureTransform(double radians) override {
    return MultiplyTextureTransform(Rotation(radians));
  }
  bool ScaleTextureTransform(double sx, double sy) override {
    return MultiplyTextureTransform(Scaling(sx, sy));
  }
  bool TranslateTextureTransform(double tx, double ty) override {
    return MultiplyTextureTransform(Translation(tx, ty));
  }

 private:
  template <class Edit>
  bool change(Edit edit_framebuffer) {
    // The edit runs inside canvas_.Change, so the canvas can act on it. The lambda leaves the
    // DrawingState it is given alone, since only the framebuffer changes, and returns whether the
    // edit was accepted.
    return canvas_.Change([&](DrawingState&) { return edit_framebuffer(); });
  }
  // Worked out for each call and not kept, so it can't lag behind a new transform.
  Affine to_device() const { return canvas_.to_device(user_transform_); }
  Circle circle(PointD centre, float radius, float width) const {
    return SetUpCircle(user_transform_, framebuffer_.sub_scanline_count(), snap_to_pixel_, centre,
                       radius, width);
  }

  // Has to be declared before framebuffer_ and textures_: members are initialised in the order of
  // declaration, and both take hold of canvas_. It is also destroyed after them.
  Canvas canvas_;
  FrameBuffer& framebuffer_ = canvas_.framebuffer();
  RasterizerSW* pixel_source_ = nullptr;  // Null: this one itself.
  Affine user_transform_;
  TransformStack transform_stack_;
  TextureStages textures_{canvas_};
  ImageDrawer images_;
  PathFiller paths_;
  Buffer<PointD> scratch_points_;
  bool snap_to_pixel_ = true;
};

}  // namespace

#ifdef _WIN32
#define EXPORTED __declspec(dllexport)
#else
// Keeps the function visible when the rest is built with hidden symbols.
#define EXPORTED __attribute__((visibility("default")))
#endif

// extern "C" keeps the name plain, so a host can look it up in the loaded module. When memory for
// the object can't be had, the result is null instead of an exception.
extern "C" EXPORTED Rasterizer* CreateRasterizer() { return new (std::nothrow) RasterizerSW; }
