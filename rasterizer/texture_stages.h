// The textures that a rasterizer owns, and the two stages that they are bound to.
#pragma once

#include <map>
#include <memory>

#include "rasterizer/canvas.h"
#include "texture/texture.h"

// Whether a source of this format delivers the samples that such pixels are painted from.
bool SamplesFit(PixelFormat format, PixelLayout layout);

// What concerns one texture goes to that of the active stage, and is false without one.
class TextureStages {
 public:
  explicit TextureStages(Canvas& canvas) : canvas_(canvas) {}

  Texture* Create(bool build_mip_levels, PointI size, PixelFormat format, const SourceImage* image);
  Texture* CreateGradient(GradientMode mode, const float* focus, PixelFormat format,
                          const void* ramp, int count);
  bool owns(const Texture* texture) const { return texture_list_.count(texture); }
  bool Destroy(const Texture* texture);

  bool Bind(const Texture* texture);
  bool SetCombineMode(CombineMode mode);

  bool SetFilters(TextureFilter minified, TextureFilter magnified);
  bool SetWrap(WrapMode u, WrapMode v);
  bool SetLevel(int Texture_SW::*limit, int level);
  bool CopyImage(PointI position, const RectI& rect);

  // `action(texture)` may answer nothing, which counts as true.
  template <class Action>
  bool Read(Action action) const {
    Texture_SW* texture = canvas_.state().stage_textures[canvas_.state().active_stage];
    if (!texture) return false;
    if constexpr (std::is_void_v<decltype(action(*texture))>) {
      action(*texture);
      return true;
    } else {
      return action(*texture);
    }
  }

  template <class Action>
  bool Edit(Action action) {
    return canvas_.Change([&](DrawingState&) {
      return Read([&](Texture_SW& texture) {
        texture.setup_valid = false;
        return action(texture);
      });
    });
  }

  template <class Value>
  bool Get(Value Texture_SW::*first, Value* first_out, Value Texture_SW::*second,
           Value* second_out) const {
    return Read([&](const Texture_SW& texture) {
      *first_out = texture.*first;
      *second_out = texture.*second;
    });
  }

 private:
  bool accepts(PixelFormat format) const;
  Texture* adopt(std::unique_ptr<Texture_SW> texture);
  void put(int stage, Texture_SW* texture);

  Canvas& canvas_;
  // By the host's pointer, which is never followed before it has been found here.
  std::map<const Texture*, std::unique_ptr<Texture_SW>> texture_list_;
};
