// Textures: colour sources made of texels, their own or those of a caller's image.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "include/rasterizer.h"
#include "include/rasterizer_types/geometry.h"
#include "include/rasterizer_types/modes.h"
#include "include/rasterizer_types/pixel_format.h"
#include "pipeline/source_unit.h"
#include "platform/memory.h"
#include "texture/mip_level.h"
#include "texture/sampler.h"
#include "texture/source_image.h"

// The images that it is given are premultiplied.
class Texture_SW : public Texture {
 public:
  static constexpr int max_level_count = 14;
  static constexpr int max_side = 1 << (max_level_count - 1);
  static constexpr int max_ramp_size = 2048;

  virtual ~Texture_SW() = default;
  int ReservedQuery() final { return 0; }
  void Destroy(uint32_t flags) final { destroy(this, flags); }

  // Whoever changes one of these settings keeps it in range and clears `setup_valid`.
  PixelFormat pixel_format;  // Its type never changes.
  Affine user_matrix;  // Device pixels to a referenced image's pixels, else to the unit square.
  WrapMode wrap_u = WrapMode::Repeat, wrap_v = WrapMode::Repeat;
  TextureFilter min_filter = TextureFilter::Bilinear, mag_filter = TextureFilter::Bilinear;
  int min_level = 0, max_level = 0, last_level = 0;
  bool setup_valid = false;

  PointI size() const { return levels_[0].size; }

  // Whether every sample that it can deliver is opaque.
  bool draws_opaque() const;

  // Makes room for texels. Another size drops the old ones and resets filters, wraps and the level
  // range. A failure changes nothing.
  [[nodiscard]] bool SetSize(PointI size);

  // Copies what fits of the image to `position`, which must lie inside. Texels that were never
  // uploaded are transparent.
  bool SetSubImage(PointI position, PointI size, const SourceImage& image);

  // False before the first upload.
  bool GetImage(void* dst, ptrdiff_t stride) const;

  // Samples `rect` of the image where it lies, clamped at the edges. With an origin there is no
  // matrix and no clamping: device pixel p shows the image's pixel p + origin.
  bool InitImage(const RectI& rect, const PointI* origin, const SourceImage& image);

  // One texel, as callers hold them.
  void SetBorderColor(const void* color);
  void GetBorderColor(void* color) const;

  // The distance at which the ramp starts. False unless this is a gradient.
  bool SetGradientFocus(const float* focus);

  // Samples by `user_matrix`, unless a valid set-up stands. Many textures may share `kept_taps`.
  SourceUnit GetFetchFunctions(sampling::KeptTaps& kept_taps) {
    sampler_.kept_taps = &kept_taps;
    if (!setup_valid) PrepareSampling(user_matrix);
    return {&sampler_, fetch_span_,    pixel_format,
            false,     sampler_.steps, lends() ? &lent_ : nullptr};
  }

  // Sets sampling up so that the points show the coordinates `uv`, taken through `user_matrix`.
  // Points on one line change nothing.
  void SetTriangleMapping(const PointD points[3], const float uv[6]);

 protected:
  using TexelBytes = uint8_t[sizeof(Pixel_ACMYK16)];

  Texture_SW(PixelFormat format, int texel_size) : pixel_format(format), texel_size_(texel_size) {}

  // All that depends on the type of texel. ImportPixels tells whether all it stored is opaque.
  virtual bool ImportPixels(const sampling::MipLevel& to, const sampling::TexelRows&) const = 0;
  virtual void ExportPixels(const sampling::MipLevel& from, void* dst, ptrdiff_t stride) const = 0;
  virtual void BuildLevel(const sampling::MipLevel& to, const sampling::MipLevel& from,
                          bool opaque) const = 0;
  virtual SpanFetchFn FetchFor(sampling::Lookup, sampling::TexelForm) const = 0;

 private:
  friend std::unique_ptr<Texture_SW> CreateTextureForFormat(PointI, PixelFormat, bool);
  friend std::unique_ptr<Texture_SW> MakeGradientTexture(PixelFormat, GradientMode, const float*,
                                                         const void*, int);
  enum class Content : uint8_t { Nothing, Owned, Referenced, ReferencedAtOffset };

  bool InitGradient(GradientMode mode, const float* focus, const void* ramp);
  static bool valid_size(PointI size);
  void take_size(PointI size);
  bool lends() const {
    return content_ == Content::ReferencedAtOffset &&
           sampler_.texels.form == sampling::TexelForm::Direct && !pixel_format.single_colorant();
  }
  bool accepts(const SourceImage& image) const;
  bool AllocateStorage(PointI size);
  void fill_guards();

  void PrepareSampling(const Affine& matrix);
  sampling::Lookup prepare_lookup(const Affine& matrix);
  void prepare_axes(const sampling::Plane& u, const sampling::Plane& v);
  const sampling::MipLevel& built_level(int level);

  const int texel_size_;  // As stored.
  bool build_mip_levels_ = false;

  Content content_ = Content::Nothing;
  bool may_have_transparency_ = true;
  Buffer<uint8_t> storage_;
  sampling::MipLevel levels_[max_level_count];
  int built_levels_ = 0;  // The others are made when sampling first needs them.

  alignas(uint16_t) TexelBytes border_color_{}, border_sample_{};
  bool border_opaque_ = false;

  sampling::Sampler sampler_;
  LentImage lent_{};
  SpanFetchFn fetch_span_ = nullptr;
};

// These give null for a format that no texture has, a number out of range, or exhausted memory.

// Takes memory for its texels at the first upload.
std::unique_ptr<Texture_SW> CreateTextureForFormat(PointI size, PixelFormat format,
                                                   bool build_mip_levels);

// For InitImage.
std::unique_ptr<Texture_SW> CreateImageTexture(PixelFormat format);

// The ramp's colours run from the focus to distance 1 from the origin of texture space.
std::unique_ptr<Texture_SW> MakeGradientTexture(PixelFormat format, GradientMode mode,
                                                const float* focus, const void* ramp, int count);
