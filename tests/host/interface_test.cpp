// The binary interface: the tables of virtual functions, as hosts of any compiler call them.

#include "tests/host/host.h"

namespace {

// A pointer to a virtual function holds its offset in the table, plus one.
template <class Operation>
size_t slot_of(Operation operation) {
  size_t offset;
  std::memcpy(&offset, &operation, sizeof offset);
  return (offset - 1) / sizeof(void*);
}

template <class... Operations>
std::vector<size_t> slots_of(Operations... operations) {
  return {slot_of(operations)...};
}

// Calls a slot as a plain function, with the object as its first argument.
template <class Result, class... Arguments>
Result call_slot(void* object, int slot, Arguments... arguments) {
  Result (**table)(void*, Arguments...);
  std::memcpy(&table, object, sizeof table);
  return table[slot](object, arguments...);
}

// The slot that a derived class would get for its first function is the length of the table.
template <class Interface>
struct Extended : Interface {
  virtual void OneMore() = 0;
};

TEST(Interface, AllOperationsKeepTheirSlots) {
  using R = Rasterizer;
  const std::vector<size_t> slots = slots_of(
      // From slot 0:
      &R::Destroy, &R::EstimateMemorySize, &R::Attach, &R::SetChannelCount, &R::GetImageArray,
      &R::TestPerformance, &R::Flush, &R::Resolve, &R::FinishAsync, &R::FinishAsyncIsComplete,
      // From slot 10:
      &R::ResetFinishAsync, &R::DisconnectFromCurrentThread, &R::GetMaxDimensions,
      &R::GetMaxImageDimension, &R::GetMaxTextureDimension, &R::SetLinearBlending,
      &R::GetLinearBlending, &R::SetPixelSource, &R::DrawPixelSource, &R::SetLayerEffects,
      // From slot 20:
      &R::SetDrawingMode, &R::GetFeatureLevel, &R::SupportsFeatureLevel, &R::GetPixelCount,
      &R::BeginPixelCount, &R::EndPixelCount, &R::ResetClipMask, &R::SetClipCombineMode,
      &R::BeginClip, &R::BeginClipFromCurrent,
      // From slot 30:
      &R::EndClip, &R::PushClip, &R::PopClip, &R::BeginOverlapFreeGroup, &R::EndOverlapFreeGroup,
      &R::EnableDepth, &R::DisableDepth, &R::SetDepthValue, &R::FillDepthRect, &R::SetDepthFunc,
      // From slot 40:
      &R::SetDepthWrite, &R::SetColorWrite, &R::SetClipRect, &R::ResetTransform, &R::SetTransform,
      &R::MultiplyTransform, &R::RotateTransform, &R::ScaleTransform, &R::TranslateTransform,
      &R::PushTransform,
      // From slot 50:
      &R::PopTransform, &R::GetTransform, &R::Clear, &R::SetForegroundColor, &R::GetForegroundColor,
      &R::SetBackgroundColor, &R::GetBackgroundColor, &R::SetOverprint, &R::SetBlendFunc,
      &R::SetColorizeSource,
      // From slot 60:
      &R::GetColorizeSource, &R::DrawMonochromeBitmap, &R::DrawCoverageBitmap,
      &R::SetCoverageLevels, &R::GetCoverageLevels, &R::SetImageFilters, &R::DrawImage,
      &R::FillRectangle, &R::FillShadedTriangles, &R::FillTriangles,
      // From slot 70:
      &R::FillShadedTriangleStrip, &R::FillTriangleStrip, &R::FillShadedTriangleFan,
      &R::FillTriangleFan, &R::FillTriangleList, &R::FillConvexPolygon, &R::FillTexturedTriangles,
      &R::FillTexturedTriangleStrip, &R::FillTexturedTriangleFan, &R::FillLitTriangles,
      // From slot 80:
      &R::SetLightParams, &R::FillDepthPolygon, &R::FillLinearPath, &R::FillSegmentPath,
      &R::FillPolyPolygon, &R::FillCircle, &R::FillCircleWithOutline, &R::DrawCircleOutline,
      &R::SetSnapToPixel, &R::GetSnapToPixel,
      // From slot 90:
      &R::SetLineMode, &R::SetLineOptions, &R::GetLineOptions, &R::DrawLines, &R::DrawPolyline,
      &R::SetActiveTextureStage, &R::SetTextureCombineMode, &R::CreateGradientTexture,
      &R::SetTextureGradientFocus, &R::CreateTexture,
      // From slot 100:
      &R::CreateTextureFromPixels, &R::CopyImageToTexture, &R::SetTextureSubImage,
      &R::GetTextureImage, &R::DeleteTexture, &R::IsTexture, &R::BindTexture, &R::SetTextureFilters,
      &R::GetTextureFilters, &R::SetTextureMinLevel,
      // From slot 110:
      &R::SetTextureMaxLevel, &R::GetTextureLevelRange, &R::SetTextureWrap, &R::GetTextureWrap,
      &R::SetTextureBorderColor, &R::GetTextureBorderColor, &R::ResetTextureTransform,
      &R::SetTextureTransform, &R::MultiplyTextureTransform, &R::RotateTextureTransform,
      // From slot 120:
      &R::ScaleTextureTransform, &R::TranslateTextureTransform, &R::ReleasePixelSource,
      &R::SetBlendOp);
  ASSERT_EQ(slots.size(), 124u);
  for (size_t i = 0; i < slots.size(); ++i) EXPECT_EQ(slots[i], i);
  EXPECT_EQ(slot_of(&Extended<Rasterizer>::OneMore), 124u);
}

// Microsoft's layout has one slot for a destructor, and passes it whether to free the memory.
TEST(Interface, Slot0EndsARasterizerAndFreesItIfAsked) {
  for (uint32_t flags : {0, 1}) {
    Host page({1, 1}), layer({1, 1});
    layer.clear(red);
    ASSERT_TRUE(page->SetPixelSource(layer.rasterizer.get()));

    void* const ended = layer.rasterizer.release();
    call_slot<void>(ended, 0, flags);
    page->DrawPixelSource({}, {0, 0, 1, 1}, BlendOp::copy, 1);
    EXPECT_EQ(page.picture(), ".") << "A layer that has ended is no longer the pixel source.";

    // The sanitizer and valgrind see it if this frees twice, or if the other round leaks. On
    // Windows the memory is the DLL's, and stays.
#ifndef _WIN32
    if (flags == 0) operator delete(ended);
#endif
  }
}

// For a struct that is returned, it passes the result's address after `this`, and wants it back.
TEST(Interface, Slot12ReturnsThroughAHiddenPointer) {
  Host host({1, 1});
  PointI size;
  EXPECT_EQ(call_slot<PointI*>(host.rasterizer.get(), 12, &size), &size);
  EXPECT_EQ(size, (PointI{16384, 16384}));
}

TEST(Interface, ATextureHasTwoSlotsWithTheQueryFirst) {
  Host host({1, 1});
  EXPECT_EQ(slot_of(&Texture::ReservedQuery), 0u);
  EXPECT_EQ(slot_of(&Extended<Texture>::OneMore), 2u);
  EXPECT_EQ(call_slot<int>(host.texture({1, 1}, {red}), 0), 0);
  host->FillRectangle({0, 0, 1, 1});
  EXPECT_EQ(host.picture(), "R");
}

}  // namespace
