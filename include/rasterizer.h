// The one header that a host, the program that uses this library, needs: everything that it can ask
// of a rasterizer. docs/guide.md shows how the operations work together.
//
// No exception leaves an operation: what is refused, or finds no memory, answers false or null.
// Some of DrawImage's refusals are also reported on standard error. A rasterizer is used by one
// thread at a time.
//
// A colour is passed straight (not multiplied by its alpha), as a pointer to the type that suits
// the attached format: Pixel_ARGB8, Pixel_ARGB16, Color_sRGBA8, DeviceNColor8 or DeviceNColor16.
// A stride is the number of bytes from one row to the next.
//
// One library serves hosts of every compiler, because these rules leave them nothing to differ in:
// - The order of the operations is the binary interface. The classes have no data and no bases.
// - No two operations share a name, and no destructor is virtual: compilers disagree on the slots
//   that these get in the table of virtual functions.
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

// A handle. The texture belongs to the rasterizer that made it, and lasts until DeleteTexture or
// that rasterizer's end.
class Texture {
 public:
  virtual int ReservedQuery() = 0;  // Always 0.

 protected:
  virtual void Destroy(uint32_t flags) = 0;  // Not for hosts: they call DeleteTexture.
  ~Texture() = default;
};

constexpr int max_image_dimension = 8192;
constexpr int max_texture_dimension = 2048;

class Rasterizer {
 public:
  Rasterizer(const Rasterizer&) = delete;
  Rasterizer& operator=(const Rasterizer&) = delete;

  // Ends the rasterizer and its textures. Pass 1: without bit 0 the object's memory isn't freed.
  virtual void Destroy(uint32_t flags) = 0;

  // Pixel memory. It stays the host's. Without anti-aliasing every call draws right into it; with
  // it, calls draw into samples that the library keeps, and only Resolve writes the pixels.

  // In bytes; 0 for a refused format. Without anti-aliasing it includes the host's image: 7 for a
  // pixel of 8-bit RGB, of which Attach takes 3. With anti-aliasing it is too low even without
  // the host's: for a large image Attach reserves up to twice as much at level 1, and up to 1.6
  // times as much at the others.
  virtual uint64_t EstimateMemorySize(const FrameBufferFormat& format, uint32_t width,
                                      uint32_t height) = 0;
  // Resets blending, depth and the bound textures, and makes both colours opaque white. The clip
  // region is then EMPTY, so that nothing is painted: see ResetClipMask.
  virtual bool Attach(void* pixels, PointI size, const FrameBufferFormat& format) = 0;
  // DeviceN only: raises the number of inks, and takes memory with room for them. Without
  // anti-aliasing the host must have copied the picture there. With an unchanged count it answers
  // true and keeps the OLD memory, which the host must then not free.
  virtual bool SetChannelCount(int count, void* pixels) = 0;
  // The attached memory.
  virtual const bitmap_image_array* GetImageArray() = 0;
  virtual void TestPerformance() = 0;  // Does nothing.
  virtual void Flush() = 0;            // Does nothing: every call has drawn when it returns.
  // Writes the average of each pixel's samples, or its first one, to the attached memory. A null
  // rectangle, or one with a side of 0, means the whole image.
  virtual void Resolve(const RectI* rect, bool first_only) = 0;
  // Resolves and calls back before it returns, so the three calls after it have nothing to do.
  virtual bool FinishAsync(const RectI* rect, bool first_only,
                           void (*callback)(void*, void*, void*), void* first, void* second,
                           void* third) = 0;
  virtual bool FinishAsyncIsComplete() = 0;
  virtual void ResetFinishAsync() = 0;
  virtual void DisconnectFromCurrentThread() = 0;
  // A size that Attach accepts in every format, memory allowing. Fills in `size` and returns it.
  virtual PointI& GetMaxDimensions(PointI& size) = 0;
  // The longest side of DrawImage's source rectangle, and of a texture.
  virtual int GetMaxImageDimension() = 0;
  virtual int GetMaxTextureDimension() = 0;
  // 8-bit RGB only: coverage masks and Resolve work in linear light.
  virtual bool SetLinearBlending(bool on) = 0;
  virtual bool GetLinearBlending() = 0;

  // Layers. A layer is the picture of another rasterizer, whose format may differ from this one's
  // only in anti-aliasing. All three calls are made on the destination, not on the layer.

  // Chooses the layer. Null, as at first, is this rasterizer itself.
  virtual bool SetPixelSource(Rasterizer* source) = 0;
  // Puts the top left of `source_rect` at `position`, whatever the transform. The layer needn't be
  // resolved. `form` is a blend operation up to vivid_light, `opacity` from 0 to 1.
  virtual bool DrawPixelSource(const PointI& position, const RectI& source_rect, BlendOp form,
                               float opacity) = 0;
  // Applied in their order to every layer drawn from now on. An effect that the format lacks (see
  // LayerEffectType) is passed over, and every call still answers true.
  virtual bool SetLayerEffects(const LayerEffectList& effects) = 0;

  // Modes.

  virtual bool SetDrawingMode(DrawingMode mode) = 0;
  // There is one feature level: 1.
  virtual int GetFeatureLevel() = 0;
  virtual bool SupportsFeatureLevel(int level) = 0;
  // Between Begin and End, filled shapes count the samples that pass instead of painting them.
  // z is ignored: all lie at the depth of SetDepthValue, so a hidden polygon can count in full.
  virtual bool GetPixelCount(uint32_t* count) = 0;
  virtual void BeginPixelCount() = 0;
  virtual void EndPixelCount() = 0;

  // Clipping. There is a stack of levels, each with a region, and paint lands only inside the
  // topmost, the current one. Shapes filled in ClipMaskMode make its region. ResetClipMask,
  // PushClip and PopClip work only in that mode. It refuses images, coverage masks and layers, and
  // ignores z: all shapes lie at the depth of SetDepthValue.

  // After Attach, call this with ClipReset::Everything.
  virtual bool ResetClipMask(ClipReset how) = 0;
  virtual bool SetClipCombineMode(ClipCombineMode mode) = 0;
  // Opens an empty level, until EndClip. With keep_previous the level below goes on clipping too.
  virtual bool BeginClip(bool keep_previous) = 0;
  // Opens a level that starts with a copy of the current one's region.
  virtual bool BeginClipFromCurrent() = 0;
  virtual bool EndClip() = 0;
  // Opens an empty level, to build one region out of several. Six can be nested.
  virtual bool PushClip(ClipMergeMode mode) = 0;
  // Merges the last pushed level, or all of them, into the one below; or discards them. Leaving
  // ClipMaskMode merges all.
  virtual bool PopClip(bool all, bool discard) = 0;

  // Depth. Every sample has one, from 0, the nearest, to 65535.

  // Within a group each sample is painted once at most, so translucent shapes don't darken where
  // they overlap. Groups use the depths, so a group and EnableDepth end each other.
  virtual void BeginOverlapFreeGroup() = 0;
  virtual void EndOverlapFreeGroup() = 0;
  // Sets all depths to 65535. From then on a sample is painted, and takes the new depth, only where
  // that is less. The calls from SetDepthValue to SetColorWrite work only while depth is enabled.
  virtual void EnableDepth() = 0;
  virtual void DisableDepth() = 0;
  // The depth of all that has no z of its own; 0 at first.
  virtual void SetDepthValue(uint32_t value) = 0;
  virtual void FillDepthRect(const RectI& rect, uint16_t value) = 0;
  virtual bool SetDepthFunc(DepthFunc function) = 0;
  virtual bool SetDepthWrite(bool on) = 0;
  virtual bool SetColorWrite(bool on) = 0;

  // Placement. The transform takes a shape's points to pixels: x to the right, y down. Of the calls
  // that add to it, the last acts on the points first.

  // In pixels, whatever the transform. It clips besides the levels; EndClip restores it.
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

  // Colours. Shapes have the foreground colour; circle outlines and drop shadows the background.

  // Fills the clip rectangle, whatever the clip levels, depth and blend operation. Begin a DeviceN
  // page with this, and a DeviceN layer too, the layer to alpha 0. New samples and zeroed memory
  // are no ink at alpha 0, which is not transparent: as a layer it wipes the inks off the page.
  virtual void Clear(const void* color) = 0;
  virtual bool SetForegroundColor(const void* color) = 0;
  virtual void GetForegroundColor(void* color) = 0;
  virtual bool SetBackgroundColor(const void* color) = 0;
  virtual void GetBackgroundColor(void* color) = 0;
  // DeviceN only: paint replaces the inks that it names (see DeviceNColor, PixelFormat) and leaves
  // the others. While it is on, it takes the place of any blend operation but `none`. It doesn't
  // apply to layers.
  virtual bool SetOverprint(bool on) = 0;
  // The same as SetBlendOp.
  virtual bool SetBlendFunc(enumBlendFunc function) = 0;
  // 8-bit RGB only: a texture is only a mask, through whose alpha the foreground colour is painted.
  virtual bool SetColorizeSource(bool on) = 0;
  virtual bool GetColorizeSource() = 0;

  // Masks and images. A mask says where to paint, and lies on pixels whatever the transform.

  // A bit for each pixel, the leftmost in the highest bit.
  virtual bool DrawMonochromeBitmap(const PointI& position, const PointI& size, const uint8_t* bits,
                                    int stride) = 0;
  // A byte for each pixel, from 0 for no paint to 255 for all of it.
  virtual bool DrawCoverageBitmap(const PointI& position, const PointI& size,
                                  const uint8_t* coverage, int stride) = 0;
  // 8-bit RGB rounds coverage to so many levels, 3 to 256.
  virtual bool SetCoverageLevels(int levels) = 0;
  virtual int GetCoverageLevels() = 0;
  // For DrawImage; Nearest at first. `minified` is used with mip levels, `magnified` without.
  virtual bool SetImageFilters(TextureFilter minified, TextureFilter magnified) = 0;
  // Draws the part `src` of an image into `dst`, under the transform. `format` is that of its
  // colours. `source_format` is None, or an Index format if the pixels are indices into `palette`.
  // Shrink with the transform, which below half size uses mip levels: a small `dst` aliases, unless
  // the transform mirrors x or y and doesn't turn. The foreground's alpha doesn't fade an image:
  // draw the image into a layer, and the layer with an opacity.
  virtual bool DrawImage(const RectD& dst, const RectI& src, const PointI& image_size,
                         const void* pixels, int stride, bool premultiplied, PixelFormat format,
                         PixelFormat source_format, const void* palette, int palette_count) = 0;

  // Shapes. Counts are of points; `colors` has a colour for each, `uv` two texture coordinates.
  // `colors` is ignored while stage 0 has a texture, which takes its place, and while stage 1 is
  // the active one. With depth enabled, textured triangles and FillDepthPolygon paint at the depth
  // of their z; it is evaluated half a pixel left of each sample.

  virtual void FillRectangle(const RectD& rect) = 0;
  virtual void FillShadedTriangles(const PointD* points, const void* colors, uint32_t count) = 0;
  virtual void FillTriangles(const PointD* points, uint32_t count) = 0;
  virtual void FillShadedTriangleStrip(const PointD* points, const void* colors,
                                       uint32_t count) = 0;
  virtual void FillTriangleStrip(const PointD* points, uint32_t count) = 0;
  virtual void FillShadedTriangleFan(const PointD* points, const void* colors, uint32_t count) = 0;
  virtual void FillTriangleFan(const PointD* points, uint32_t count) = 0;
  // If the list has convex polygons, `scratch` must have room for three points or more.
  virtual void FillTriangleList(const Corvane::TriangleList::View& list, PointD* scratch,
                                size_t scratch_bytes) = 0;
  virtual bool FillConvexPolygon(const PointD* points, uint32_t count) = 0;
  virtual void FillTexturedTriangles(const QelPointZ* points, const float* uv, uint32_t count) = 0;
  virtual void FillTexturedTriangleStrip(const QelPointZ* points, const float* uv,
                                         uint32_t count) = 0;
  virtual void FillTexturedTriangleFan(const QelPointZ* points, const float* uv,
                                       uint32_t count) = 0;
  // 8-bit RGB only, plain or gamma-encoded: the foreground colour, the brighter the more a triangle
  // faces the light. Here z gives the normal, not the depth.
  virtual void FillLitTriangles(const QelPointZ* points, uint32_t count) = 0;
  // `direction` isn't normalised for you; `factor` scales z before the normals are taken.
  virtual void SetLightParams(const QelPointZ& direction, float factor) = 0;
  // The polygon must be convex and flat.
  virtual bool FillDepthPolygon(const QelPointZ* points, uint32_t count) = 0;
  virtual bool FillLinearPath(const Corvane::LinearPath::View& path) = 0;
  virtual bool FillSegmentPath(const Corvane::SegmentPath::View& path) = 0;
  virtual bool FillPolyPolygon(const PointD* const* polygons, const uint32_t* counts,
                               uint32_t polygon_count, bool non_zero) = 0;
  // The transform moves only a circle's centre: its radius and the outline's width are in pixels.
  virtual void FillCircle(const PointD& centre, float radius) = 0;
  virtual void FillCircleWithOutline(const PointD& centre, float radius, float width) = 0;
  virtual void DrawCircleOutline(const PointD& centre, float radius, float width) = 0;
  // On at first: circles are centred on a pixel and their sizes rounded.
  virtual void SetSnapToPixel(bool on) = 0;
  virtual bool GetSnapToPixel() = 0;
  // Lines are one pixel wide. LineMode::Wide takes effect although it answers false.
  virtual bool SetLineMode(LineMode mode) = 0;
  // With cap_ends, wide lines reach half a pixel beyond their ends. `second` has no effect.
  virtual void SetLineOptions(bool cap_ends, bool second) = 0;
  virtual void GetLineOptions(bool& cap_ends, bool& second) = 0;
  // A line for each pair of points.
  virtual bool DrawLines(const PointD* points, uint32_t count) = 0;
  virtual bool DrawPolyline(const PointD* points, uint32_t count, bool closed) = 0;

  // Textures. Their pixels, the texels, are premultiplied. There are two stages to bind one to:
  // that of stage 0 is painted instead of the foreground colour, and that of stage 1 alters the
  // paint (see CombineMode). A new texture is bound to the active stage at once, and the calls that
  // name no texture act on the one bound there.
  // A shape without uv is one flat colour until its texture has a transform (SetTextureTransform).

  virtual bool SetActiveTextureStage(int stage) = 0;
  // Stage 1 does nothing until this is set, which needs its texture bound. It never alters thin
  // lines, masks, DrawImage or layers.
  virtual bool SetTextureCombineMode(CombineMode mode) = 0;
  // The ramp's 2 to 2048 texels run from distance *focus to distance 1 from the origin of the
  // texture's space. A null focus gives no texture: point to a 0. For linear, see GradientMode.
  virtual Texture* CreateGradientTexture(GradientMode mode, const float* focus, PixelFormat format,
                                         const void* ramp, int count) = 0;
  virtual bool SetTextureGradientFocus(const float* focus) = 0;
  virtual Texture* CreateTexture(bool build_mip_levels, const PointI& size, PixelFormat format) = 0;
  // Copies the pixels, which are described as for DrawImage.
  virtual Texture* CreateTextureFromPixels(bool build_mip_levels, const PointI& size,
                                           const void* pixels, int stride, PixelFormat format,
                                           PixelFormat source_format, const void* palette,
                                           int palette_count) = 0;
  // Copies `rect` of the attached memory to `position` in the texture. Resolve first.
  virtual bool CopyImageToTexture(const PointI& position, const RectI& rect) = 0;
  virtual bool SetTextureSubImage(const PointI& position, const PointI& size, const void* pixels,
                                  int stride, PixelFormat format, PixelFormat source_format,
                                  const void* palette, int palette_count) = 0;
  virtual bool GetTextureImage(void* pixels, int stride) = 0;
  virtual bool DeleteTexture(Texture* texture) = 0;
  virtual bool IsTexture(const Texture* texture) = 0;
  // Null unbinds, so that shapes have the foreground colour again.
  virtual bool BindTexture(Texture* texture) = 0;
  // Both are Bilinear at first.
  virtual bool SetTextureFilters(TextureFilter minified, TextureFilter magnified) = 0;
  virtual bool GetTextureFilters(TextureFilter* minified, TextureFilter* magnified) = 0;
  // These limit the mip levels that are used. Level 0 is the full size.
  virtual bool SetTextureMinLevel(int level) = 0;
  virtual bool SetTextureMaxLevel(int level) = 0;
  virtual bool GetTextureLevelRange(int* min_level, int* max_level) = 0;
  virtual bool SetTextureWrap(WrapMode u, WrapMode v) = 0;
  virtual bool GetTextureWrap(WrapMode* u, WrapMode* v) = 0;
  virtual bool SetTextureBorderColor(const void* texel) = 0;
  virtual bool GetTextureBorderColor(void* texel) = 0;
  virtual bool ResetTextureTransform() = 0;
  // Takes the image's pixels, or a textured triangle's uv, to the space where the whole texture is
  // 1 by 1. The shapes' transform has no part in it. To show w by h texels on as many pixels, scale
  // by 1 / w and 1 / h.
  virtual bool SetTextureTransform(const Affine& transform) = 0;
  virtual bool MultiplyTextureTransform(const Affine& factor) = 0;
  virtual bool RotateTextureTransform(double radians) = 0;
  virtual bool ScaleTextureTransform(double sx, double sy) = 0;
  virtual bool TranslateTextureTransform(double tx, double ty) = 0;

  // Makes this rasterizer its own pixel source again.
  virtual void ReleasePixelSource() = 0;
  // How paint is mixed with what is there; source_over at first.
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
