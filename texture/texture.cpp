// What a texture holds: its storage, uploads, referenced images and the border colour.
#include "texture/texture.h"

#include <algorithm>
#include <cstring>

#include "platform/assertion.h"

using namespace sampling;

namespace {

// Manages where a texture's texels come from, with content_ telling which: nothing yet, its own
// storage, or a caller's image that is only pointed to. A new size drops the content, and the
// first upload makes it Owned. Uploads write level 0 alone and set built_levels_ back to 1, so
// that built_level derives the smaller levels again when they are needed. Every stored level has a
// guard column and a guard row holding the border sample. Changes to content, border or focus
// clear setup_valid, which PrepareSampling sets again.
PointI level_size(PointI size, int level) {
  return {std::max(size.x >> level, 1), std::max(size.y >> level, 1)};
}

// The position of the longer side's highest bit: 300 by 200 gives 8, the first level at which both
// sides are 1. The sides must be positive, as __builtin_clz is undefined for 0.
int last_level_of(PointI size, bool mip_levels) {
  return mip_levels ? 31 - __builtin_clz(std::max(size.x, size.y)) : 0;
}

// The pixels are colours of the image's format, or indices.
bool readable(const SourceImage& image) {
  return image.format_of_pixels() == image.format || image.format_of_pixels().indexed();
}

TexelRows texel_rows(const SourceImage& image) {
  const enumPixelFormat type = image.format_of_pixels().type;
  const TexelForm form = type == enumPixelFormat::Index1    ? TexelForm::Index1
                         : type == enumPixelFormat::Index8  ? TexelForm::Index8
                         : type == enumPixelFormat::Index16 ? TexelForm::Index16
                                                            : TexelForm::Direct;
  // The count becomes unsigned, so a negative one would let nearly any index through. Callers
  // first check the image with accepts, which refuses indexed images without a positive count.
  return {form,
          static_cast<const uint8_t*>(image.pixels),
          image.stride,
          image.palette,
          unsigned(image.palette_count),
          image.first_bit};
}

}  // namespace

bool Texture_SW::valid_size(PointI size) {
  return size.x > 0 && size.y > 0 && size.x <= max_side && size.y <= max_side;
}

// False is the cautious answer: it is given for all referenced images, whatever their pixels. The
// border counts only where a wrap mode can show it, which a gradient does not use.
bool Texture_SW::draws_opaque() const {
  const bool shows_border = (wrap_u == WrapMode::Border || wrap_v == WrapMode::Border) &&
                            sampler_.gradient.mode == GradientMode::None;
  return content_ == Content::Owned && !may_have_transparency_ && (border_opaque_ || !shows_border);
}

// Puts filters, wrap modes and levels back to their defaults along with the size.
// build_mip_levels_ must be set before, as last_level depends on it.
void Texture_SW::take_size(PointI size) {
  levels_[0].size = size;
  content_ = Content::Nothing;
  min_filter = mag_filter = TextureFilter::Bilinear;
  wrap_u = wrap_v = WrapMode::Repeat;
  min_level = 0;
  max_level = last_level = last_level_of(size, build_mip_levels_);
  setup_valid = false;
}

// All levels lie in one block, which only grows.
bool Texture_SW::AllocateStorage(PointI size) {
  const int count = last_level_of(size, build_mip_levels_) + 1;
  size_t starts[max_level_count + 1] = {};
  for (int level = 0; level < count; ++level) {
    // Room for the guards. With mip levels, 4 by 2 takes 5*3, 3*2 and 2*2 texels, so the levels
    // start at texels 0, 15 and 21, and 25 are reserved.
    const PointI guarded = level_size(size, level) + PointI{1, 1};
    starts[level + 1] = starts[level] + size_t(guarded.x) * guarded.y * texel_size_;
  }
  // On failure, levels_ still has its former entries.
  if (!storage_.reserve(starts[count])) return false;
  for (int level = 0; level < count; ++level) {
    const PointI sides = level_size(size, level);
    levels_[level] = {&storage_[starts[level]], (sides.x + 1) * texel_size_, sides};
  }
  return true;
}

bool Texture_SW::SetSize(PointI new_size) {
  // Compared first, because AllocateStorage writes the new size into levels_[0]. An unchanged size
  // keeps the content and settings.
  const bool changes = new_size != size();
  if (!valid_size(new_size) || !AllocateStorage(new_size)) return false;
  if (changes) take_size(new_size);
  return true;
}

void Texture_SW::fill_guards() {
  for (int index = 0; index <= last_level; ++index) {
    const MipLevel& level = levels_[index];
    const auto fill = [&](int x, int y) {
      std::memcpy(level.row(y) + x * texel_size_, border_sample_, texel_size_);
    };
    for (int y = 0; y < level.size.y; ++y) fill(level.size.x, y);
    // Running up to and including size.x fills the corner too. For a 4 by 2 level, column 4 of
    // rows 0 and 1 comes first, then columns 0 to 4 of row 2.
    for (int x = 0; x <= level.size.x; ++x) fill(x, level.size.y);
  }
}

bool Texture_SW::accepts(const SourceImage& image) const {
  return image.format.type == pixel_format.type && !image.lacks_palette();
}

bool Texture_SW::SetSubImage(PointI position, PointI image_size, const SourceImage& image) {
  if (!accepts(image) || !readable(image)) return false;
  if (position.x < 0 || position.y < 0 || position.x >= size().x || position.y >= size().y)
    return false;
  const PointI room = size() - position;
  // Clips at the right and bottom: 20 columns placed at 90 in a width of 100 leave 10. If nothing
  // is left, the call succeeds and changes nothing.
  const PointI copied{std::min(image_size.x, room.x), std::min(image_size.y, room.y)};
  if (copied.x <= 0 || copied.y <= 0) return true;

  const MipLevel& level = levels_[0];
  const bool whole = copied == size();
  if (content_ != Content::Owned) {
    if (!AllocateStorage(size())) return false;
    // Texels outside a partial first upload must read as transparent, which is all zero. This also
    // wipes guard columns, so the guards are filled afterwards.
    if (!whole) std::memset(level.texels, 0, level.stride * level.size.y);
    fill_guards();
    content_ = Content::Owned;
    may_have_transparency_ = true;
  }
  const MipLevel block{level.row(position.y) + position.x * texel_size_, level.stride, copied};
  const bool opaque = ImportPixels(block, texel_rows(image));
  // An opaque upload proves the texture opaque only if it covers all of it. An opaque part leaves
  // the flag as it was, and a part with transparency sets it.
  may_have_transparency_ = !opaque || (may_have_transparency_ && !whole);
  built_levels_ = 1;
  setup_valid = false;
  return true;
}

bool Texture_SW::GetImage(void* dst, ptrdiff_t stride) const {
  if (content_ != Content::Owned) return false;
  ExportPixels(levels_[0], dst, stride);
  return true;
}

bool Texture_SW::InitImage(const RectI& rect, const PointI* origin, const SourceImage& image) {
  if (!accepts(image) || !VERIFY(readable(image), "Invalid pixel format")) return false;
  // In 64 bits, since the difference of two ints can overflow. All checks come before the first
  // change, so a refused image leaves the texture as it was.
  const int64_t width = int64_t(rect.x1) - rect.x0, height = int64_t(rect.y1) - rect.y0;
  if (rect.empty() || std::max(width, height) > max_side) return false;

  pixel_format = image.format;
  build_mip_levels_ = false;
  levels_[0].size = rect.size();
  min_level = max_level = last_level = 0;
  wrap_u = wrap_v = WrapMode::Clamp;
  content_ = origin ? Content::ReferencedAtOffset : Content::Referenced;
  setup_valid = false;

  // The pixels are not copied, so they must outlive their use here. Without an origin, the
  // rectangle's corner becomes texel (0, 0); with one, rows and columns still count from the
  // image's own start, as AtOffset expects.
  sampler_.texels = origin ? texel_rows(image) : texel_rows(image.starting_at({rect.x0, rect.y0}));
  if (origin) {
    sampler_.image_origin = *origin;
    const int size = GetSizeOfPixelInBytes(image.format_of_pixels().type);
    // The rectangle's first pixel, and where the rectangle lands among the drawn pixels: columns
    // 10 to 20 with an origin of 4 land on 6 to 16.
    lent_ = {sampler_.texels.row(rect.y0) + ptrdiff_t{rect.x0} * size,
             image.stride,
             size,
             {rect.x0 - origin->x, rect.y0 - origin->y, rect.x1 - origin->x, rect.y1 - origin->y}};
  }
  return true;
}

void Texture_SW::SetBorderColor(const void* color) {
  std::memcpy(border_color_, color, GetSizeOfPixelInBytes(pixel_format.type));
  // Converted as an image of one pixel, so the stride of 0 is never stepped by. The caller's form
  // is kept beside it for GetBorderColor.
  border_opaque_ = ImportPixels({border_sample_, 0, {1, 1}}, {TexelForm::Direct, border_color_});
  // Otherwise the guards wait for SetSubImage, which fills them when the texture gets its own
  // texels.
  if (content_ == Content::Owned) fill_guards();
  setup_valid = false;
}

void Texture_SW::GetBorderColor(void* color) const {
  std::memcpy(color, border_color_, GetSizeOfPixelInBytes(pixel_format.type));
}

bool Texture_SW::InitGradient(GradientMode mode, const float* focus, const void* ramp) {
  sampler_.gradient.mode = mode;
  // The mode has to be set already, as SetGradientFocus refuses None, and then no ramp is
  // uploaded. The ramp is one row, so its stride is 0.
  return SetGradientFocus(focus) && SetSubImage({}, size(), {ramp, 0, pixel_format, pixel_format});
}

bool Texture_SW::SetGradientFocus(const float* focus) {
  if (sampler_.gradient.mode == GradientMode::None) return false;
  // Reads one float, so `focus` must not be null once a gradient mode is set.
  sampler_.gradient.SetFocus(*focus);
  setup_valid = false;
  return true;
}
