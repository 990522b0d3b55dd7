/*
 * Creates textures, binds them to the two stages in the canvas's drawing state and edits the one
 * on the active stage. The map owns the textures while the stages hold plain pointers, so a
 * texture has to leave the stages before it is freed. Formats are checked against the canvas's
 * framebuffer both on creation and on binding. Changes to the drawing state or to a bound texture
 * go through the canvas, and an edit also marks the texture's setup as no longer valid.
 */
#include "rasterizer/texture_stages.h"

#include <algorithm>

#include "include/rasterizer.h"
#include "platform/enum_range.h"
#include "platform/owned_image.h"

namespace {

// Of DeviceN pixels, the colorants that texels of this format hold, and alpha.
void pick_colorants(const bitmap_image_array& texels, PixelFormat format,
                    const bitmap_image_array& pixels, PixelLayout layout) {
  // Offsets are in bytes. With six 8-bit colorants, a format that selects colorant 5 takes byte 5
  // and then the alpha at byte 6; a format of four takes bytes 0 to 3 and the same alpha.
  const int channel = layout.channel_size();
  const int first = format.single_colorant() ? format.selector * channel : 0;
  const int size = format.single_colorant() ? channel : 4 * channel;
  for (int y = 0; y < texels.height(); ++y) {
    const uint8_t* in = pixels.row(y);
    uint8_t* out = texels.row(y);
    for (int x = 0; x < texels.width(); ++x, in += layout.pixel_size()) {
      out = std::copy_n(in + first, size, out);
      out = std::copy_n(in + layout.colorants * channel, channel, out);
    }
  }
}

}  // namespace

bool SamplesFit(PixelFormat format, PixelLayout layout) {
  if (format.single_colorant() && format.selector >= layout.colorants) return false;
  switch (format.type) {
    case enumPixelFormat::ARGB8: return layout.kind == PixelKind::RGB8;
    case enumPixelFormat::ARGB16: return layout.kind == PixelKind::RGB16;
    case enumPixelFormat::sRGBA8: return layout.kind == PixelKind::RGB8g;
    case enumPixelFormat::ACMYK8:
    case enumPixelFormat::AT8: return layout.kind == PixelKind::DeviceN8;
    case enumPixelFormat::ACMYK16:
    case enumPixelFormat::AT16: return layout.kind == PixelKind::DeviceN16;
    default: return false;
  }
}

bool TextureStages::accepts(PixelFormat format) const {
  const FrameBuffer& framebuffer = canvas_.framebuffer();
  // On DeviceN pixels a format of four colorants also needs the framebuffer's process colours; a
  // single colorant needs only a selector in range.
  const bool process_inks = framebuffer.layout().device_n() && !format.single_colorant();
  return SamplesFit(format, framebuffer.layout()) &&
         (!process_inks || framebuffer.process_colors());
}

Texture* TextureStages::Create(bool build_mip_levels, PointI size, PixelFormat format,
                               const SourceImage* image) {
  if (std::min(size.x, size.y) < 1 || std::max(size.x, size.y) > max_texture_dimension ||
      !accepts(format))
    return nullptr;
  auto texture = CreateTextureForFormat(size, format, build_mip_levels);
  if (texture && image && !texture->SetSubImage({}, size, *image)) return nullptr;
  return adopt(std::move(texture));
}

Texture* TextureStages::CreateGradient(GradientMode mode, const float* focus, PixelFormat format,
                                       const void* ramp, int count) {
  return accepts(format) ? adopt(MakeGradientTexture(format, mode, focus, ramp, count)) : nullptr;
}

Texture* TextureStages::adopt(std::unique_ptr<Texture_SW> texture) {
  Texture_SW* const handle = texture.get();
  // The handle was read before the move, which empties `texture`. If the map can't grow, nothing
  // is bound. Otherwise the new texture takes the active stage at once, and the one it displaces
  // stays owned.
  if (!handle || !try_grow([&] { texture_list_.emplace(handle, std::move(texture)); }))
    return nullptr;
  put(canvas_.state().active_stage, handle);
  return handle;
}

bool TextureStages::Destroy(const Texture* texture) {
  if (!texture) return true;
  // A texture may be on both stages. Clearing them first keeps the drawing state from pointing to
  // freed memory. For a pointer that isn't in the map, erase returns 0 and the answer is false.
  for (int stage : {0, 1}) {
    if (canvas_.state().stage_textures[stage] == texture) put(stage, nullptr);
  }
  return texture_list_.erase(texture);
}

bool TextureStages::Bind(const Texture* texture) {
  Texture_SW* own = nullptr;
  if (texture) {
    // One that was made before another Attach may not fit any more.
    const auto found = texture_list_.find(texture);
    if (found == texture_list_.end() || !accepts(found->second->pixel_format)) return false;
    own = found->second.get();
  }
  put(canvas_.state().active_stage, own);
  return true;
}

void TextureStages::put(int stage, Texture_SW* texture) {
  canvas_.Change([&](DrawingState& state) {
    state.stage_textures[stage] = texture;
    // Upholds the rule that SetCombineMode checks: without a texture on stage 1, the mode is
    // combine_none.
    if (!state.stage_textures[1]) state.combine_mode = CombineMode::combine_none;
  });
}

bool TextureStages::SetCombineMode(CombineMode mode) {
  const bool possible = canvas_.state().stage_textures[1] || mode == CombineMode::combine_none;
  return possible && is_up_to(mode, CombineMode::combine_tint) &&
         canvas_.Set(&DrawingState::combine_mode, mode);
}

bool TextureStages::SetFilters(TextureFilter minified, TextureFilter magnified) {
  // A `magnified` out of range is refused before anything changes.
  return is_up_to(magnified, TextureFilter::EdgeSmoothed) && Edit([&](Texture_SW& texture) {
           texture.mag_filter = magnified;  // Even if the other one is refused.
           if (!is_up_to(minified, TextureFilter::Bilinear)) return false;
           texture.min_filter = minified;
           return true;
         });
}

bool TextureStages::SetWrap(WrapMode u, WrapMode v) {
  return is_up_to(u, WrapMode::Border) && is_up_to(v, WrapMode::Border) &&
         Edit([&](Texture_SW& texture) {
           texture.wrap_u = u;
           texture.wrap_v = v;
         });
}

bool TextureStages::SetLevel(int Texture_SW::*limit, int level) {
  // Levels out of range are clamped, not refused: with a last_level of 3, 7 becomes 3 and −1
  // becomes 0.
  return Edit(
      [&](Texture_SW& texture) { texture.*limit = std::clamp(level, 0, texture.last_level); });
}

bool TextureStages::CopyImage(PointI position, const RectI& rect) {
  return Edit([&](Texture_SW& texture) {
    const Storage& storage = canvas_.framebuffer().storage();
    const PixelLayout layout = storage.surface().layout;
    const RectI area = intersect_rect(rect, storage.bounds());
    if (area.empty()) return true;
    // The destination moves by what clipping cut off at the left and top: with rect.x0 = −5,
    // area.x0 = 0 and position.x = 2, x is 7. The 64-bit sums keep extreme positions from
    // overflowing.
    const int64_t x = int64_t{position.x} + area.x0 - rect.x0,
                  y = int64_t{position.y} + area.y0 - rect.y0;
    if (x < 0 || y < 0 || x >= texture.size().x || y >= texture.size().y) return false;
    // The start now lies inside the texture, so at least one pixel is left. At x = 60 in a texture
    // 64 wide, 10 columns are cut to 4.
    const PointI size{std::min(area.width(), texture.size().x - int(x)),
                      std::min(area.height(), texture.size().y - int(y))};

    bitmap_image_array texels = storage.image().part(area, layout.pixel_size());
    // Declared outside the branch because `texels` may come to refer to its memory, which has to
    // last until SetSubImage has read it.
    OwnedImage picked;
    if (layout.device_n()) {
      if (!picked.alloc(size.x, size.y, GetSizeOfPixelInBytes(texture.pixel_format.type)))
        return false;
      pick_colorants(picked, texture.pixel_format, texels, layout);
      texels = picked;
    }
    return texture.SetSubImage({int(x), int(y)}, size,
                               {texels.data(), texels.stride(), texture.pixel_format, {}});
  });
}
