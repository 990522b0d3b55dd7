// The texture class of each type of texel, and the functions that choose among them.

#include "texture/mip_reduction.h"
#include "texture/span_fetch.h"
#include "texture/texel_types.h"
#include "texture/texture.h"

using namespace sampling;

namespace {

// Tells whether each of `count` texels has the maximum alpha, which is the last channel, by ANDing
// the alphas together. One lower alpha clears a bit for good: 255 & 255 & 254 gives 254, so the
// answer is false. A count of zero gives true.
template <class Channel, size_t n>
bool all_opaque(const std::array<Channel, n>* texels, int count) {
  // No other alpha has all the bits of the maximum.
  Channel common = channel_max<Channel>;
  int x = 0;
  // Five-channel texels don't divide 16 bytes evenly, so their alphas would fall in different
  // lanes from block to block; they take the scalar loop alone. With four 8-bit channels a block
  // holds 4 texels.
  if constexpr (constexpr int per_block = sizeof(U8x16) / sizeof *texels; n != 5) {
    U8x16 block = ~U8x16{};
    for (; x + per_block <= count; x += per_block) block &= load<U8x16>(texels + x);
    // The other channels were ANDed too, but only the alpha of each lane group counts.
    for (const auto& texel : load<std::array<std::array<Channel, n>, per_block>>(&block))
      common &= texel.back();
  }
  // Finishes the texels that don't fill a block.
  for (; x < count; ++x) common &= texels[x].back();
  return common == channel_max<Channel>;
}

// Binds the virtual hooks of the base to one texel type. They work on whole levels or choose a
// function, so no virtual call is made per texel.
template <class Type>
class T_Texture_SW final : public Texture_SW {
  using Stored = typename Type::Stored;
  using Caller = typename Type::Caller;

 public:
  explicit T_Texture_SW(PixelFormat format) : Texture_SW(format, sizeof(Stored)) {
    // Done here because the base constructor doesn't know the texel type, and virtual calls made
    // there wouldn't reach these overrides.
    SetBorderColor(&transparent_texel<Type>);
  }

 private:
  bool ImportPixels(const MipLevel& to, const TexelRows& from) const override {
    const auto copy_run = WithReader<Type>(
        from.form, [](auto reader) { return &decltype(reader)::template CopyRun<sizeof(Stored)>; });
    bool opaque = true;
    for (int y = 0; y < to.size.y; ++y) {
      copy_run(from, from.row(y), 0, to.size.x, to.row(y));
      // Tests the texels as stored, after the copy. Once a row fails, later rows are still copied
      // but no longer scanned.
      opaque = opaque && all_opaque(to.row<Stored>(y), to.size.x);
    }
    return opaque;
  }

  void ExportPixels(const MipLevel& from, void* dst, ptrdiff_t stride) const override {
    for (int y = 0; y < from.size.y; ++y) {
      // The stride is signed, so rows may also run upwards in memory.
      uint8_t* out = static_cast<uint8_t*>(dst) + y * stride;
      for (int x = 0; x < from.size.x; ++x, out += sizeof(Caller)) {
        store(out, Type::Encode(from.row<Stored>(y)[x]));
        // Works in place on the encoded texel, so it must follow the store.
        ComplementInks<Type>(out);
      }
    }
  }

  void BuildLevel(const MipLevel& to, const MipLevel& from, bool opaque) const override {
    // One odd side above 1 sends the whole level to resampling: 6x1 is halved, 5x4 is not.
    const auto halves = [](int side) { return side == 1 || side % 2 == 0; };
    if (halves(from.size.x) && halves(from.size.y))
      HalveMipLevel<Stored>(to, from);
    else
      ResampleMipLevel<Stored>(to, from, opaque);
  }

  SpanFetchFn FetchFor(Lookup lookup, TexelForm form) const override {
    // These two lookups don't depend on the texel form, so they need no reader.
    if (lookup == Lookup::Transparent) return FetchTransparent<Type>;
    if (lookup == Lookup::Gradient) return FetchGradient<Type>;
    return WithReader<Type>(form, [&](auto reader) -> SpanFetchFn {
      using Fetch = TexelFetch<Type, decltype(reader)>;
      return lookup == Lookup::Offset ? Fetch::AtOffset : Fetch::Mapped;
    });
  }
};

}  // namespace

std::unique_ptr<Texture_SW> CreateImageTexture(PixelFormat format) {
  switch (format.type) {
    case enumPixelFormat::ARGB8: return try_make<T_Texture_SW<Texel_ARGB8>>(format);
    case enumPixelFormat::ARGB16: return try_make<T_Texture_SW<Texel_ARGB16>>(format);
    case enumPixelFormat::ACMYK8: return try_make<T_Texture_SW<Texel_ACMYK8>>(format);
    case enumPixelFormat::ACMYK16: return try_make<T_Texture_SW<Texel_ACMYK16>>(format);
    case enumPixelFormat::sRGBA8: return try_make<T_Texture_SW<Texel_sRGBA8>>(format);
    case enumPixelFormat::AT8: return try_make<T_Texture_SW<Texel_AT8>>(format);
    case enumPixelFormat::AT16: return try_make<T_Texture_SW<Texel_AT16>>(format);
    default: return nullptr;
  }
}

std::unique_ptr<Texture_SW> CreateTextureForFormat(PointI size, PixelFormat format,
                                                   bool build_mip_levels) {
  // The size is checked first, so a bad one allocates nothing.
  auto texture = Texture_SW::valid_size(size) ? CreateImageTexture(format) : nullptr;
  if (!texture) return nullptr;
  texture->build_mip_levels_ = build_mip_levels;
  texture->take_size(size);
  return texture;
}

std::unique_ptr<Texture_SW> MakeGradientTexture(PixelFormat format, GradientMode mode,
                                                const float* focus, const void* ramp, int count) {
  if (mode != GradientMode::Rectangular && mode != GradientMode::Radial) return nullptr;
  if (!focus || !ramp || count < 2 || count > Texture_SW::max_ramp_size) return nullptr;
  // The ramp becomes a one-row texture without mip levels, 256 colours making 256x1. InitGradient
  // gets no count, so the size set here carries it.
  auto texture = CreateTextureForFormat({count, 1}, format, false);
  if (!texture || !texture->InitGradient(mode, focus, ramp)) return nullptr;
  return texture;
}
