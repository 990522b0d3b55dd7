// A host's image is drawn as a rectangle, with the image as its texture.
#pragma once

#include <memory>

#include "platform/temp_image_buffer.h"
#include "rasterizer/canvas.h"
#include "texture/texture.h"

struct HostImage {
  SourceImage source;
  PointI size;
  bool premultiplied;
};

// Keeps its textures and buffers for the next image.
class ImageDrawer {
 public:
  // Shows `src` of the image in `dst`, which is in user space.
  bool Draw(Canvas& canvas, const Affine& user_transform, const RectD& dst, const RectI& src,
            const HostImage& image);

 private:
  // The pixels that a texture gets to see, premultiplied: `rect` of `source`.
  struct Window {
    SourceImage source;
    RectI rect;
  };

  bool open_window(Window& window, const HostImage& image, const RectI& sampling_rect);
  Texture_SW* refer_to(const Window& window, const PointI* origin);
  Texture_SW* upload_with_mip_levels(const Window& window);
  bool draw_one_to_one(Canvas& canvas, const RectD& on_grid, const RectI& src,
                       const HostImage& image);
  bool draw_resampled(Canvas& canvas, const Affine& user_transform, const RectD& dst,
                      const RectI& src, const HostImage& image);

  std::unique_ptr<Texture_SW> image_texture_, mip_image_texture_;
  TempImageBuffer temp_image_, palette_;
};
