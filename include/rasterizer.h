// The one header that a host needs: everything that it can ask of a rasterizer.
//
// No exception leaves an operation: what is refused, or finds no memory, answers false or null. A
// rasterizer is used by one thread at a time.
//
// A colour is passed straight, in the record of the attached format: Pixel_ARGB8, Pixel_ARGB16,
// Color_sRGBA8, DeviceNColor8 or DeviceNColor16. Strides are in bytes.
//
// One library serves hosts of every compiler, because these rules leave them nothing to differ in:
// - The order of the operations is the binary interface. The classes have no data and no bases.
// - No two operations share a name, and no destructor is virtual: compilers would give them other
//   places, or more of them, in the table.
// - No operation returns a struct, and only plain values and pointers cross, never a container.
// - Memory is freed on the side that took it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "rasterizer_types/geometry.h"
#include "rasterizer_types/image.h"
#include "rasterizer_types/layer_effect.h"
#include "rasterizer_types/modes.h"
#include "rasterizer_types/paths.h"
#include "rasterizer_types/pixel_format.h"

// Belongs to the rasterizer that made it, and ends with that or by DeleteTexture.
class Texture {
 public:
  virtual int ReservedQuery() = 0;  // Always 0.

 protected:
  virtual void Destroy(uint32_t flags) = 0;  // As a rasterizer's.
  ~Texture() = default;
};

constexpr int max_image_dimension = 8192;
constexpr int max_texture_dimension = 2048;

class Rasterizer {
 public:
  Rasterizer(const Rasterizer&) = delete;
  Rasterizer& operator=(const Rasterizer&) = delete;

  // Ends the rasterizer. Bit 0 of the flags also frees its memory, which a host always wants.
  virtual void Destroy(uint32_t flags) = 0;

  // Pixel memory. It stays the host's; with anti-aliasing only Resolve writes it.

  // 0 for a format that is refused.
  virtual uint64_t EstimateMemorySize(const FrameBufferFormat& format, uint32_t width,
                                      uint32_t height) = 0;
  // Resets the drawing state. The clip region is then EMPTY: see ResetClipMask.
  virtual bool Attach(void* pixels, PointI size, const FrameBufferFormat& format) = 0;
  // Adds colorants. Without anti-aliasing the new memory must hold the picture already.
  virtual bool SetChannelCount(int count, void* pixels) = 0;
  virtual const bitmap_image_array* GetImageArray() = 0;
  virtual void TestPerformance() = 0;
  virtual void Flush() = 0;
  // Averages each pixel's samples, or takes the first. Null or a side of 0 is the whole image.
  virtual void Resolve(const RectI* rect, bool first_only) = 0;
  // Resolves and calls back before it returns.
  virtual bool FinishAsync(const RectI* rect, bool first_only,
                           void (*callback)(void*, void*, void*), void* first, void* second,
                           void* third) = 0;
  virtual bool FinishAsyncIsComplete() = 0;
  virtual void ResetFinishAsync() = 0;
  virtual void DisconnectFromCurrentThread() = 0;
  // What Attach takes in every format, memory allowing. Fills in `size` and returns it.
  virtual PointI& GetMaxDimensions(PointI& size) = 0;
  virtual int GetMaxImageDimension() = 0;
  virtual int GetMaxTextureDimension() = 0;
  // 8-bit RGB only: coverage masks and Resolve work in linear light.
  virtual bool SetLinearBlending(bool on) = 0;
  virtual bool GetLinearBlending() = 0;

  // Layers: the pixels of a rasterizer with the same kind of pixel, by default this one.

  virtual bool SetPixelSource(Rasterizer* source) = 0;
  virtual bool DrawPixelSource(const PointI& position, const RectI& source_rect, BlendOp form,
                               float opacity) = 0;
  virtual bool SetLayerEffects(const LayerEffectList& effects) = 0;

  // Modes.

  virtual bool SetDrawingMode(DrawingMode mode) = 0;
  virtual int GetFeatureLevel() = 0;
  virtual bool SupportsFeatureLevel(int level) = 0;
  // Between Begin and End, filled shapes count the samples that pass instead of painting them.
  virtual bool GetPixelCount(uint32_t* count) = 0;
  virtual void BeginPixelCount() = 0;
  virtual void EndPixelCount() = 0;

  // Clip levels. Their regions are drawn in ClipMaskMode, which Reset, Push and Pop also need.

  virtual bool ResetClipMask(ClipReset how) = 0;
  virtual bool SetClipCombineMode(ClipCombineMode mode) = 0;
  // Opens an empty level. With keep_previous the level below goes on clipping too.
  virtual bool BeginClip(bool keep_previous) = 0;
  virtual bool BeginClipFromCurrent() = 0;
  virtual bool EndClip() = 0;
  // Opens an empty level, six at most, that PopClip merges into the current one.
  virtual bool PushClip(ClipMergeMode mode) = 0;
  virtual bool PopClip(bool all, bool discard) = 0;

  // Depth. A group paints each sample once at most; it and EnableDepth end each other.

  virtual void BeginOverlapFreeGroup() = 0;
  virtual void EndOverlapFreeGroup() = 0;
  // Clears the depth plane to 65535, the farthest. The five calls after DisableDepth need it.
  virtual void EnableDepth() = 0;
  virtual void DisableDepth() = 0;
  virtual void SetDepthValue(uint32_t value) = 0;
  virtual void FillDepthRect(const RectI& rect, uint16_t value) = 0;
  virtual bool SetDepthFunc(DepthFunc function) = 0;
  virtual bool SetDepthWrite(bool on) = 0;
  virtual bool SetColorWrite(bool on) = 0;

  // Placement. A new factor acts on points before the transform that is there.

  virtual bool SetClipRect(const RectI& rect) = 0;
  virtual void ResetTransform() = 0;
  virtual void SetTransform(const Affine& transform) = 0;
  virtual void MultiplyTransform(const Affine& factor) = 0;
  virtual void RotateTransform(double radians) = 0;
  virtual void ScaleTransform(double sx, double sy) = 0;
  virtual void TranslateTransform(double tx, double ty) = 0;
  virtual bool PushTransform() = 0;
  virtual bool PopTransform() = 0;
  virtual void GetTransform(Affine* transform) = 0;

  // Colours. The background is that of circle outlines and drop shadows.

  // Sets the whole clip rectangle, whatever the clip levels, depth and blend operation.
  virtual void Clear(const void* color) = 0;
  virtual bool SetForegroundColor(const void* color) = 0;
  virtual void GetForegroundColor(void* color) = 0;
  virtual bool SetBackgroundColor(const void* color) = 0;
  virtual void GetBackgroundColor(void* color) = 0;
  // DeviceN only: inks that the paint doesn't name stay as they are.
  virtual bool SetOverprint(bool on) = 0;
  virtual bool SetBlendFunc(enumBlendFunc function) = 0;
  // 8-bit RGB only: a texture gives its alpha to the foreground colour.
  virtual bool SetColorizeSource(bool on) = 0;
  virtual bool GetColorizeSource() = 0;

  // Masks, which lie on pixels whatever the transform, and images.

  virtual bool DrawMonochromeBitmap(const PointI& position, const PointI& size, const uint8_t* bits,
                                    int stride) = 0;
  virtual bool DrawCoverageBitmap(const PointI& position, const PointI& size,
                                  const uint8_t* coverage, int stride) = 0;
  // 8-bit RGB rounds coverage to so many levels, 3 to 256.
  virtual bool SetCoverageLevels(int levels) = 0;
  virtual int GetCoverageLevels() = 0;
  virtual bool SetImageFilters(TextureFilter minified, TextureFilter magnified) = 0;
  // The pixels are in `format`, or `source_format` says that they index a palette that is.
  virtual bool DrawImage(const RectD& dst, const RectI& src, const PointI& image_size,
                         const void* pixels, int stride, bool premultiplied, PixelFormat format,
                         PixelFormat source_format, const void* palette, int palette_count) = 0;

  // Shapes. Counts are of points; `colors` has a colour for each, `uv` two numbers.

  virtual void FillRectangle(const RectD& rect) = 0;
  virtual void FillShadedTriangles(const PointD* points, const void* colors, uint32_t count) = 0;
  virtual void FillTriangles(const PointD* points, uint32_t count) = 0;
  virtual void FillShadedTriangleStrip(const PointD* points, const void* colors,
                                       uint32_t count) = 0;
  virtual void FillTriangleStrip(const PointD* points, uint32_t count) = 0;
  virtual void FillShadedTriangleFan(const PointD* points, const void* colors, uint32_t count) = 0;
  virtual void FillTriangleFan(const PointD* points, uint32_t count) = 0;
  // Polygons among the parts need scratch for three points or more.
  virtual void FillTriangleList(const Corvane::TriangleList::View& list, PointD* scratch,
                                size_t scratch_bytes) = 0;
  virtual bool FillConvexPolygon(const PointD* points, uint32_t count) = 0;
  virtual void FillTexturedTriangles(const QelPointZ* points, const float* uv, uint32_t count) = 0;
  virtual void FillTexturedTriangleStrip(const QelPointZ* points, const float* uv,
                                         uint32_t count) = 0;
  virtual void FillTexturedTriangleFan(const QelPointZ* points, const float* uv,
                                       uint32_t count) = 0;
  // RGB of 8 bits only: the foreground colour, as bright as each triangle faces the light. Here z
  // gives the normal, not the depth.
  virtual void FillLitTriangles(const QelPointZ* points, uint32_t count) = 0;
  virtual void SetLightParams(const QelPointZ& direction, float factor) = 0;
  virtual bool FillDepthPolygon(const QelPointZ* points, uint32_t count) = 0;
  virtual bool FillLinearPath(const Corvane::LinearPath::View& path) = 0;
  virtual bool FillSegmentPath(const Corvane::SegmentPath::View& path) = 0;
  virtual bool FillPolyPolygon(const PointD* const* polygons, const uint32_t* counts,
                               uint32_t polygon_count, bool non_zero) = 0;
  // The transform moves a circle's centre; radius and width are in pixels.
  virtual void FillCircle(const PointD& centre, float radius) = 0;
  virtual void FillCircleWithOutline(const PointD& centre, float radius, float width) = 0;
  virtual void DrawCircleOutline(const PointD& centre, float radius, float width) = 0;
  // On at first: circles are centred on a pixel and their sizes rounded.
  virtual void SetSnapToPixel(bool on) = 0;
  virtual bool GetSnapToPixel() = 0;
  // Lines are one pixel wide. LineMode::Wide takes effect although it answers false.
  virtual bool SetLineMode(LineMode mode) = 0;
  // The second option is only kept.
  virtual void SetLineOptions(bool cap_ends, bool second) = 0;
  virtual void GetLineOptions(bool& cap_ends, bool& second) = 0;
  virtual bool DrawLines(const PointD* points, uint32_t count) = 0;
  virtual bool DrawPolyline(const PointD* points, uint32_t count, bool closed) = 0;

  // Textures, of premultiplied texels. Stage 0 replaces the foreground colour, and stage 1 is
  // combined with that. A new texture is bound to the active stage; settings go to the one there.

  virtual bool SetActiveTextureStage(int stage) = 0;
  virtual bool SetTextureCombineMode(CombineMode mode) = 0;
  // The ramp runs from distance *focus to distance 1 from the origin of the texture's space.
  virtual Texture* CreateGradientTexture(GradientMode mode, const float* focus, PixelFormat format,
                                         const void* ramp, int count) = 0;
  virtual bool SetTextureGradientFocus(const float* focus) = 0;
  virtual Texture* CreateTexture(bool build_mip_levels, const PointI& size, PixelFormat format) = 0;
  virtual Texture* CreateTextureFromPixels(bool build_mip_levels, const PointI& size,
                                           const void* pixels, int stride, PixelFormat format,
                                           PixelFormat source_format, const void* palette,
                                           int palette_count) = 0;
  // From the attached memory, so with anti-aliasing as of the last Resolve.
  virtual bool CopyImageToTexture(const PointI& position, const RectI& rect) = 0;
  virtual bool SetTextureSubImage(const PointI& position, const PointI& size, const void* pixels,
                                  int stride, PixelFormat format, PixelFormat source_format,
                                  const void* palette, int palette_count) = 0;
  virtual bool GetTextureImage(void* pixels, int stride) = 0;
  virtual bool DeleteTexture(Texture* texture) = 0;
  virtual bool IsTexture(const Texture* texture) = 0;
  virtual bool BindTexture(Texture* texture) = 0;
  virtual bool SetTextureFilters(TextureFilter minified, TextureFilter magnified) = 0;
  virtual bool GetTextureFilters(TextureFilter* minified, TextureFilter* magnified) = 0;
  virtual bool SetTextureMinLevel(int level) = 0;
  virtual bool SetTextureMaxLevel(int level) = 0;
  virtual bool GetTextureLevelRange(int* min_level, int* max_level) = 0;
  virtual bool SetTextureWrap(WrapMode u, WrapMode v) = 0;
  virtual bool GetTextureWrap(WrapMode* u, WrapMode* v) = 0;
  virtual bool SetTextureBorderColor(const void* texel) = 0;
  virtual bool GetTextureBorderColor(void* texel) = 0;
  // A texture's transform takes pixels, or a triangle's uv, to where the texture is 1 by 1.
  virtual bool ResetTextureTransform() = 0;
  virtual bool SetTextureTransform(const Affine& transform) = 0;
  virtual bool MultiplyTextureTransform(const Affine& factor) = 0;
  virtual bool RotateTextureTransform(double radians) = 0;
  virtual bool ScaleTextureTransform(double sx, double sy) = 0;
  virtual bool TranslateTextureTransform(double tx, double ty) = 0;

  // Makes this rasterizer its own pixel source again.
  virtual void ReleasePixelSource() = 0;
  virtual bool SetBlendOp(BlendOp op) = 0;

 protected:
  Rasterizer() = default;
  ~Rasterizer() = default;
};

// Lets a std::unique_ptr end a rasterizer. A bare `delete` doesn't compile.
template <>
struct std::default_delete<Rasterizer> {
  void operator()(Rasterizer* rasterizer) const { rasterizer->Destroy(1); }
};

// The library's one export. Null when memory is exhausted.
extern "C" Rasterizer* CreateRasterizer();
