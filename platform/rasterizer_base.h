// What any rasterizer has, however it draws: ten operations, and who is whose pixel source.
#pragma once

#include "include/rasterizer.h"

struct Light {
  float direction[3]{};
  float factor{};  // Scales z before normals are taken.
};

class RasterizerBase : public Rasterizer {
 public:
  void TestPerformance() override {}
  bool FinishAsync(const RectI* rect, bool first_only, void (*callback)(void*, void*, void*),
                   void* first, void* second, void* third) override {
    Resolve(rect, first_only);
    if (callback) callback(first, second, third);
    return true;
  }
  bool FinishAsyncIsComplete() override { return true; }
  void ResetFinishAsync() override {}
  void DisconnectFromCurrentThread() override {}
  PointI& GetMaxDimensions(PointI& size) override { return size = {16384, 16384}; }
  int GetMaxTextureDimension() override { return max_texture_dimension; }
  bool SetBlendFunc(enumBlendFunc function) override { return SetBlendOp(function); }
  void SetLightParams(const QelPointZ& direction, float factor) override {
    light_ = {{float(direction.x), float(direction.y), float(direction.z)}, factor};
  }
  void GetLineOptions(bool& cap_ends, bool& second) override {
    cap_ends = line_options_[0];
    second = line_options_[1];
  }

 protected:
  ~RasterizerBase() = default;

  // A source knows its users, so that none is left pointing at it when it goes.
  void AddThisToListOfPixelSourceUsers(RasterizerBase& source) {
    next_user_ = source.pixel_source_users_;
    source.pixel_source_users_ = this;
  }
  void RemoveThisFromListOfPixelSourceUsers(RasterizerBase& source) {
    RasterizerBase** link = &source.pixel_source_users_;
    while (*link != this) link = &(*link)->next_user_;
    *link = next_user_;
  }
  void RemoveThisPixelSourceFromAll() {
    while (pixel_source_users_) pixel_source_users_->ReleasePixelSource();
  }

  bool line_options_[2] = {};
  Light light_;

 private:
  RasterizerBase* pixel_source_users_ = nullptr;
  RasterizerBase* next_user_ = nullptr;  // Of the same source.
};
