// Textures and their stages.

#include "tests/host/host.h"

namespace {

using Type = enumPixelFormat;

// Checks textures from creation to deletion by drawing with them into small framebuffers and
// comparing pictures, pixels or bytes. A texture is made for the active stage and stays bound
// there until another is bound or it is deleted; wrap, transform and filter calls then apply to
// the bound one. Stage 0 supplies the paint and stage 1 alters it, so tests that use stage 1
// select it before they make the texture. The later tests cover what must be refused, and that a
// refusal leaves the settings as they were.
TEST(Textures, EveryChangeShowsInTheNextDrawing) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({5, 1}, format);
    const auto drawn_on_blue = [&] {
      // The ground is blue, so a transparent texel or border shows as B.
      host.clear(blue);
      host->FillRectangle({0, 0, 5, 1});
      return host.picture();
    };
    Texture* first = host.texture({2, 1}, {red, green});
    EXPECT_EQ(drawn_on_blue(), "RGRGR");
    host->SetTextureWrap(WrapMode::Mirror, WrapMode::Repeat);
    EXPECT_EQ(drawn_on_blue(), "RGGRR");
    // The shift applies to the lookup: pixel x now shows texel x - 1, so pixel 0 falls outside the
    // texture and clamping repeats the red.
    host->TranslateTextureTransform(-1, 0);
    host->SetTextureWrap(WrapMode::Clamp, WrapMode::Repeat);
    EXPECT_EQ(drawn_on_blue(), "RRGGG");
    host->SetTextureWrap(WrapMode::Border, WrapMode::Repeat);
    // Outside the texture the border is transparent until it is given a colour.
    EXPECT_EQ(drawn_on_blue(), "BRGBB");
    host->SetTextureBorderColor(host.texels({white}).data());
    EXPECT_EQ(drawn_on_blue(), "WRGWW");
    // The area of 9 by 9 overhangs the texture, and only one texel is supplied. Just texel 1 may
    // be read and written, and it turns transparent.
    EXPECT_TRUE(host->SetTextureSubImage({1, 0}, {9, 9}, host.texels({nothing}).data(), 0,
                                         host.texel_format(), {}, nullptr, 0));
    EXPECT_EQ(drawn_on_blue(), "WRBWW");
    // Both rectangles begin 2 pixels left of the edge and are cut together, so pixels 0 and 1,
    // white and red, become texels 0 and 1.
    EXPECT_TRUE(host->CopyImageToTexture({-2, 0}, {-2, 0, 2, 1}));
    EXPECT_EQ(drawn_on_blue(), "WWRWW");

    Bytes back(2 * host.texel_size());
    EXPECT_TRUE(host->GetTextureImage(back.data(), 0));
    EXPECT_EQ(back, host.texels({white, red}));
    EXPECT_TRUE(host->CreateTexture(true, {4, 4}, host.texel_format()));
    // A new texture without pixels is transparent, and it replaces the first as the bound one.
    EXPECT_EQ(drawn_on_blue(), "BBBBB");
    EXPECT_TRUE(host->BindTexture(first));
    // The first texture has kept its own border, wrap and transform while it was unbound.
    EXPECT_EQ(drawn_on_blue(), "WWRWW");
    EXPECT_TRUE(host->BindTexture(nullptr));
    EXPECT_EQ(drawn_on_blue(), "WWWWW");
  });
}

TEST(Textures, ANewFactorOfTheirTransformActsFirst) {
  Host host({2, 2});
  host.texture({2, 2}, {red, green, blue, white});
  // The turn is added last and acts first: (x, y) goes to (-y, x), then to (2 - y, x). The centre
  // of pixel (0, 0) reads (1.5, 0.5), the green texel. In the other order each lookup would be
  // left of the texture, in its border.
  EXPECT_TRUE(host->MultiplyTextureTransform({1, 0, 2, 0, 1, 0}) &&
              host->RotateTextureTransform(3.14159265358979 / 2));
  host->SetTextureWrap(WrapMode::Border, WrapMode::Clamp);
  host->FillRectangle({0, 0, 2, 2});
  EXPECT_EQ(host.picture(), "GW RB");

  WrapMode u, v;
  EXPECT_TRUE(host->GetTextureWrap(&u, &v));
  EXPECT_EQ(std::pair(u, v), std::pair(WrapMode::Border, WrapMode::Clamp));
}

TEST(Textures, GradientsFollowTheirFocus) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({6, 1}, format);
    const float centre = 0, far_out = 0.8f;
    ASSERT_TRUE(host->CreateGradientTexture(GradientMode::Radial, &centre, host.texel_format(),
                                            host.texels({red, green}).data(), 2));
    // Pixel centres fall on 0, 0.25, 0.5, 0.75, 1 and 1.25 of the radius, so the first is pure
    // red, the fifth is pure green, and the last lies beyond the end.
    host->SetTextureTransform({0.25, 0, -0.125, 0, 0, 0});
    host->FillRectangle({0, 0, 6, 1});
    EXPECT_EQ(host.picture(), "R???GG");
    EXPECT_TRUE(host->SetTextureGradientFocus(&far_out));
    host->FillRectangle({0, 0, 6, 1});
    // Up to the focus at 0.8 the first colour holds, which takes in the pixels at 0 to 0.75.
    EXPECT_EQ(host.picture(), "RRRRGG");
  });
}

TEST(Textures, TrianglesHaveTheirOwnMappingForAsLongAsTheyAreDrawn) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({4, 2}, format);
    host.texture({2, 1}, {red, green});
    host->SetTransform({2, 0, 2, 0, 1, 0});
    const QelPointZ corners[] = {{-1, 0}, {1, 0}, {-1, 1}, {1, 1}};
    // u runs backwards, from 2 on the left to 0 on the right, counted in texels. The first pixel
    // centre gets 1.75, the green texel.
    const float uv[] = {2, 0, 0, 0, 2, 1, 0, 1};
    host->FillTexturedTriangleStrip(corners, uv, 4);
    // The rectangle covers the whole second row. It must show the texture's own mapping again, one
    // texel to a pixel, and not that of the corners.
    host->FillRectangle({-1, 1, 1, 2});
    EXPECT_EQ(host.picture(), "GGRR RGRG");
  });
}

// Every third pixel has its centre exactly between two texels, where stepping would pick another.
TEST(Textures, ShapesWithZShowTheSameTexelsWithAndWithoutDepth) {
  const QelPointZ corners[] = {{0, 0}, {72, 0}, {0, 8}};
  const float uv[] = {0, 0, 16, 0, 0, 1};
  const std::string expected = "RRGBRRGBBRRGBRRGBBRRGBRR";
  using R = Rasterizer;
  // The three modes may take different paths through the drawing code but have to pick the same
  // texels.
  for (auto begin : {&R::EnableDepth, &R::DisableDepth, &R::BeginOverlapFreeGroup}) {
    Host triangle({24, 1}), polygon({24, 1});
    for (Host* host : {&triangle, &polygon}) {
      host->texture({3, 1}, {red, green, blue});
      (*host->rasterizer.*begin)();
    }
    // After the reset, u counts whole textures: 16 of 3 texels over 72 pixels, or 2/3 texel per
    // pixel. The centre of pixel 1 then falls on 1.5 * 2/3 = 1, exactly between red and green.
    triangle->ResetTextureTransform();
    triangle->FillTexturedTriangles(corners, uv, 3);
    EXPECT_EQ(triangle.picture(), expected);
    // A depth polygon takes no uv, so the same mapping is given as a transform.
    polygon->SetTextureTransform({16 / 72.0, 0, 0, 0, 1, 0});
    polygon->FillDepthPolygon(corners, 3);
    EXPECT_EQ(polygon.picture(), expected);
  }
}

TEST(Textures, StageOneMasksOrTintsThePaint) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({2, 1}, format);
    // Stage 0 is active at first, and it accepts no combine mode.
    EXPECT_FALSE(host->SetTextureCombineMode(CombineMode::combine_modulate));
    host->SetActiveTextureStage(1);
    Texture* mask = host.texture({2, 1}, {green, nothing});
    EXPECT_TRUE(host->SetTextureCombineMode(CombineMode::combine_modulate));
    host.fill(red);
    // Only the mask's alpha counts here: its green leaves the red as it is.
    EXPECT_EQ(host.picture(), "R.");
    EXPECT_TRUE(host->BindTexture(nullptr) && host->BindTexture(mask));
    host->SetTextureCombineMode(CombineMode::combine_tint);
    host.fill({255, 0, 255, 255});
    // Tinting adds the texel's green to the magenta, which makes white.
    EXPECT_EQ(host.picture(), "W.");
    host->SetActiveTextureStage(0);
    // The mask is still bound to stage 1 while stage 0 is active. Deleting it must unbind it there
    // too, or the second pixel would stay masked.
    EXPECT_TRUE(host->DeleteTexture(mask));
    host.fill(blue);
    EXPECT_EQ(host.picture(), "BB");
  });
}

TEST(Textures, PaintTintedAboveItsAlphaIsBlendedAsItIs) {
  // The tint lifts the colour to 255 while alpha stays 128, so the colour divided by alpha is
  // 1.99, and it is not capped at 1. For color_burn, 1 - (1 - 0.392) / 1.99 = 0.695; times 0.502,
  // plus the uncovered ground's 0.195, that is 139. With a cap the ground would stay at 100.
  for (const auto& [op, grey] : {std::pair{BlendOp::color_burn, 139}, {BlendOp::soft_light, 189}}) {
    Host host({1, 1});
    host.clear({100, 100, 100, 255});
    host->SetActiveTextureStage(1);
    host.texture({1, 1}, {white});
    host->SetTextureCombineMode(CombineMode::combine_tint);
    host->SetBlendOp(op);
    host.fill({255, 255, 255, 128});
    EXPECT_EQ(host.at(0, 0), (Rgba{grey, grey, grey, 255}));
  }
}

TEST(Textures, AColorizedOneIsOnlyAsOpaqueAsTheColor) {
  Host host({2, 1});
  host.texture({1, 1}, {green});
  host->SetColorizeSource(true);
  host.fill({0, 0, 1, 1}, {255, 0, 0, 128});
  // DrawImage brings its own texels, and the red set by the fill above must colour them in the
  // same way.
  host->DrawImage({1, 0, 2, 1}, {0, 0, 1, 1}, {1, 1}, host.texels({green}).data(), 4, true,
                  {Type::ARGB8}, {}, nullptr, 0);
  for (int x : {0, 1}) EXPECT_EQ(host.at(x, 0), (Rgba{128, 0, 0, 255}));
}

TEST(Textures, OneColorantInksOnlyThat) {
  Host host({2, 1}, {ColorModel::DeviceN, DepthKind::Bits8, 0, 5});
  const Pixel_AT8 texel{77, 255};
  ASSERT_TRUE(
      host->CreateTextureFromPixels(false, {1, 1}, &texel, 2, {Type::AT8, 4}, {}, nullptr, 0));
  host->FillRectangle({0, 0, 1, 1});
  // The byte is changed behind the rasterizer's back, so a 99 in the second pixel can only have
  // come through the copy into the texture.
  host.memory[4] = 99;
  EXPECT_TRUE(host->CopyImageToTexture({}, {0, 0, 1, 1}));
  host->FillRectangle({1, 0, 2, 1});
  EXPECT_EQ(host.memory, (Bytes{0, 0, 0, 0, 99, 255, 0, 0, 0, 0, 99, 255}));

  Host deep({1, 1}, inks16);
  deep.clear({10, 20, 30, 255});
  Pixel_AT16 yellow{};
  EXPECT_TRUE(deep->CreateTexture(false, {1, 1}, {Type::AT16, 2}) &&
              deep->CopyImageToTexture({}, {0, 0, 1, 1}) && deep->GetTextureImage(&yellow, 0));
  // Yellow is the complement of blue, 255 - 30 = 225, widened to 16 bits by 257.
  EXPECT_EQ(yellow.t, (255 - 30) * 257);
}

TEST(Textures, OneColorantTintsASpotColorInThatColorsInk) {
  Host host({1, 1}, {ColorModel::DeviceN, DepthKind::Bits8, 0, 6});
  const DeviceNColor8 spot{{0, 0, 0, 255}, 255, 4};
  const Pixel_AT8 texel{153, 255};
  host->SetForegroundColor(&spot);
  host->SetActiveTextureStage(1);
  ASSERT_TRUE(
      host->CreateTextureFromPixels(false, {1, 1}, &texel, 2, {Type::AT8, 0}, {}, nullptr, 0));
  host->SetTextureCombineMode(CombineMode::combine_tint);
  host->FillRectangle({0, 0, 1, 1});
  // The texel's 153 ends up in colorant 4, that of the spot colour, although the texture was made
  // for colorant 0.
  EXPECT_EQ(host.memory, (Bytes{0, 0, 0, 0, 153, 0, 255}));
}

TEST(Textures, MustFitTheFramebuffer) {
  const FrameBufferFormat spots{ColorModel::DeviceN, DepthKind::Bits8, 0, 4};
  const std::pair<FrameBufferFormat, PixelFormat> refused[] = {
      {rgb8, {Type::ARGB16}},   {rgb8, {Type::sRGBA8}},  {rgb8, {Type::Index8}},
      {rgb8g, {Type::ARGB8}},   {rgb16, {Type::AT16}},   {cmyk8, {Type::AT8, 4}},
      {cmyk8, {Type::ACMYK16}}, {spots, {Type::ACMYK8}}, {inks16, {Type(11)}}};
  const uint16_t texels[16] = {};
  const float focus = 0;
  // Each way to create a texture has to refuse the format by itself.
  for (const auto& [format, texel_format] : refused) {
    Host host({1, 1}, format);
    EXPECT_FALSE(host->CreateTexture(false, {1, 1}, texel_format));
    EXPECT_FALSE(
        host->CreateTextureFromPixels(false, {1, 1}, texels, 0, texel_format, {}, nullptr, 0));
    EXPECT_FALSE(
        host->CreateGradientTexture(GradientMode::Radial, &focus, texel_format, texels, 2));
  }
  Host host({1, 1});
  for (PointI size : {PointI{0, 5}, {-1, 1}, {1, 2049}})
    EXPECT_FALSE(host->CreateTexture(false, size, {Type::ARGB8}));
  // ARGB8 alone would fit this framebuffer. The refusal comes from the second format, ARGB16.
  EXPECT_FALSE(host->CreateTextureFromPixels(false, {1, 1}, texels, 0, {Type::ARGB8},
                                             {Type::ARGB16}, nullptr, 0));
}

TEST(Textures, BelongToTheirRasterizer) {
  Host host({1, 1}), other({1, 1});
  Texture *own = host.texture({1, 1}, {red}), *foreign = other.texture({1, 1}, {red});
  other.texture({1, 1}, {green});
  EXPECT_FALSE(host->IsTexture(foreign) || host->BindTexture(foreign) ||
               host->DeleteTexture(foreign));
  EXPECT_TRUE(host->IsTexture(own) && host->DeleteTexture(own) && host->DeleteTexture(nullptr));
  // Deleting the bound texture leaves none bound, so there is no transform to reset.
  EXPECT_FALSE(host->IsTexture(own) || host->DeleteTexture(own) || host->ResetTextureTransform());
}

TEST(Textures, SettingsAreKeptWithinRange) {
  Host host({1, 1});
  ASSERT_TRUE(host->CreateTexture(true, {2048, 3}, {Type::ARGB8}));
  int low, high;
  EXPECT_TRUE(host->SetTextureMinLevel(-3) && host->SetTextureMaxLevel(99) &&
              host->GetTextureLevelRange(&low, &high));
  // The levels are cut to what the size allows: 2048 can be halved 11 times.
  EXPECT_EQ(std::pair(low, high), std::pair(0, 11));

  TextureFilter minified, magnified;
  EXPECT_FALSE(host->SetTextureFilters(TextureFilter::EdgeSmoothed, TextureFilter::Nearest));
  host->GetTextureFilters(&minified, &magnified);
  // The refused call must not change the other filter either, so both still have their first
  // values.
  EXPECT_EQ(std::pair(minified, magnified),
            std::pair(TextureFilter::Bilinear, TextureFilter::Nearest));
  EXPECT_TRUE(host->SetTextureFilters(TextureFilter::Nearest, TextureFilter::EdgeSmoothed));
  host->GetTextureFilters(&minified, &magnified);
  EXPECT_EQ(std::pair(minified, magnified),
            std::pair(TextureFilter::Nearest, TextureFilter::EdgeSmoothed));

  const Bytes texels = host.texels({red, green});
  for (bool mips : {false, true}) {
    host->CreateTexture(mips, {2, 1}, {Type::ARGB8});
    EXPECT_TRUE(host->SetTextureMaxLevel(99) && host->GetTextureLevelRange(&low, &high));
    EXPECT_EQ(high, mips ? 1 : 0);
    // The second way to create a texture has to end at the same highest level without being asked:
    // 1 for two texels with mips, 0 without.
    host->CreateTextureFromPixels(mips, {2, 1}, texels.data(), 0, {Type::ARGB8}, {}, nullptr, 0);
    EXPECT_TRUE(host->GetTextureLevelRange(&low, &high));
    EXPECT_EQ(high, mips ? 1 : 0);
  }
}

}  // namespace
