// One rasterizer's pixels composed into another, or into itself.

#include <climits>

#include "tests/host/host.h"

namespace {

bool set_effects(Host& host, const std::vector<LayerEffect>& list) {
  return host->SetLayerEffects({list.data(), list.size()});
}

// Only the type, the amount and the shadow offset are filled in. A caller that wants Bloom sets
// its own parameters afterwards.
LayerEffect effect(LayerEffectType type, float amount, LayerEffect::Shadow offset = {}) {
  LayerEffect made;
  made.type = type;
  made.amount = amount;
  made.shadow = offset;
  return made;
}

// The layer becomes R.RRR: its clip rectangle limits the second clear to pixel 1. Clip mode then
// removes column 3 of the host, and a layer can't be drawn while in that mode.
TEST(Layers, LandWhereTheyShouldThroughClipAndDepth) {
  for_all_formats([](FrameBufferFormat format) {
    for (int layer_level : {0, 1, 4}) {
      Host host({6, 2}, format), layer({5, 1}, at_level(format, layer_level));
      layer.clear(red);
      layer->SetClipRect({1, 0, 2, 1});
      layer.clear(nothing);
      ASSERT_TRUE(host->SetPixelSource(layer.rasterizer.get()));
      host.in_clip_mode([&] {
        host->SetClipCombineMode(ClipCombineMode::Remove);
        host->FillRectangle({3, 0, 4, 2});
        EXPECT_FALSE(host->DrawPixelSource({}, {0, 0, 5, 1}, BlendOp::copy, 1));
      });
      host->EnableDepth();
      host->FillDepthRect({5, 0, 6, 2}, 0);
      // The rectangle starts outside the layer, and its corner (-2, -3) goes to (-1, -2), so layer
      // pixel (0, 0) lands on (1, 1). Of R.RRR in columns 1 to 5, column 3 falls to the clip mask
      // and column 5 to the depth of 0. An opacity of 7 must act like 1.
      EXPECT_TRUE(host->DrawPixelSource({-1, -2}, {-2, -3, 99, 99}, BlendOp::source_over, 7));
      // The differences between these coordinates don't fit an int. The call must succeed and draw
      // nothing.
      EXPECT_TRUE(host->DrawPixelSource({INT_MAX, 0}, {INT_MIN, 0, 5, 1}, BlendOp::copy, 1));
      EXPECT_EQ(host.picture(), "...... .R..R.");
      host.fill(green);  // The layer wrote its depth, also where it is transparent.
      EXPECT_EQ(host.picture(), "GGG.G. GR..R.");
    }
  });
}

// Yellow multiplied by cyan leaves green. Half of cyan over yellow gives a blue of 127.5, or 188
// where the blending is done in linear light and encoded again.
TEST(Layers, TakeFormAndOpacity) {
  for_all_formats([](FrameBufferFormat format) {
    Host host({2, 1}, format), layer({1, 1}, format);
    host.clear({255, 255, 0, 255});
    layer.clear({0, 255, 255, 255});
    host->SetPixelSource(layer.rasterizer.get());
    host->DrawPixelSource({0, 0}, {0, 0, 1, 1}, BlendOp::multiply, 1);
    host->DrawPixelSource({1, 0}, {0, 0, 1, 1}, BlendOp::source_over, 0.5f);
    EXPECT_EQ(host.at(0, 0), green);
    EXPECT_NEAR(host.at(1, 0)[2], format.depth_kind == DepthKind::Gamma8 ? 188 : 128, 1);
  });
}

// The white covers half of the pixel, so its value depends on how the samples are averaged. Linear
// blending is set on the layer alone, so the host must follow the layer's setting to get the same
// colour.
TEST(Layers, AnAntiAliasedOneLooksAsItResolves) {
  for_all_formats(
      [](FrameBufferFormat format) {
        for (bool linear : {false, true}) {
          Host host({1, 1}, format), layer({1, 1}, at_level(format, 4));
          layer->SetLinearBlending(linear);
          layer.fill({0, 0, 1, 0.5}, white);
          host->SetPixelSource(layer.rasterizer.get());
          host->DrawPixelSource({}, {0, 0, 1, 1}, BlendOp::copy, 1);
          EXPECT_EQ(host.at(0, 0), layer.at(0, 0)) << "linear " << linear;
        }
      },
      {0, 2});
}

// Without a pixel source a host draws from its own pixels. The other host draws the same from an
// untouched original, so a pixel that is overwritten before it is read makes the two differ. The
// shifts go both ways on each axis, as no single copying order suits them all.
TEST(Layers, AnImageCanBeMovedWithinItself) {
  for (int level : {0, 2}) {
    for (PointI shift : {PointI{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {2, 1}, {-2, -1}, {0, 0}}) {
      Host moved({24, 5}, at_level(rgb8, level)), copied({24, 5}, at_level(rgb8, level)),
          original({24, 5}, at_level(rgb8, level));
      for (Host* host : {&moved, &copied, &original}) {
        // Neighbouring stripes differ in colour and height, and their fractional edges leave
        // partly covered pixels when there is anti-aliasing.
        for (int i = 0; i < 24; ++i)
          host->fill({double(i), i % 7 * 0.6, i + 1.3, 5}, {10 * i, 255 - i, 99, 200});
      }
      copied->SetPixelSource(original.rasterizer.get());
      for (Host* host : {&moved, &copied}) {
        (*host)->DrawPixelSource(shift, {0, 0, 24, 5}, BlendOp::difference, 0.8f);
        (*host)->Resolve(nullptr, false);
      }
      EXPECT_EQ(moved.memory, copied.memory) << shift.x << ", " << shift.y;
    }
  }
}

// Inverted first, the cyan pixels turn red and their shadow keeps the blue of the background
// colour. In the other order the shadow would be inverted too. Pixel (20, 10) casts its shadow on
// (22, 11), which is (1, 1) in the host.
TEST(Layers, EffectsRunInOrderOnALayerOfAnySize) {
  for (FrameBufferFormat format : {rgb8, cmyk8, at_level(rgb8, 4), at_level(cmyk8, 4)}) {
    Host host({4, 2}, format), layer({30, 20}, at_level(format, 4));
    layer.clear(nothing);
    layer.fill({20, 10, 22, 11}, {0, 255, 255, 255});
    host->SetPixelSource(layer.rasterizer.get());
    host->SetBackgroundColor(host.records({blue}).data());
    EXPECT_TRUE(set_effects(host, {effect(LayerEffectType::Invert, 1),
                                   effect(LayerEffectType::DropShadow, 0, {2, 1})}));
    // The shadow of the first pixel comes from outside the rectangle.
    EXPECT_TRUE(host->DrawPixelSource({0, 0}, {21, 10, 25, 12}, BlendOp::source_over, 1));
    EXPECT_EQ(host.picture(), "R... .BB.");

    set_effects(host, {effect(LayerEffectType::Invert, 1)});
    host->DrawPixelSource({2, 0}, {21, 10, 23, 11}, BlendOp::source_over, 1);
    EXPECT_EQ(host.picture(), "R.R. .BB.");

    host->ReleasePixelSource();  // Its own pixels get the colour transforms alone.
    set_effects(host,
                {effect(LayerEffectType::GaussianBlur, 3), effect(LayerEffectType::Invert, 1)});
    // Pixel (1, 0) is still empty, and inverts to white. The blur before it in the list must be
    // skipped, or the red neighbours would tint the result.
    host->DrawPixelSource({0, 1}, {1, 0, 2, 1}, BlendOp::copy, 1);
    EXPECT_EQ(host.picture(), "R.R. WBB.");

    host->SetPixelSource(layer.rasterizer.get());
    host->SetBackgroundColor(host.records({{0, 0, 102, 100}}).data());
    // The shadow is cast to the left and downwards, then to the right and upwards, so its pixel
    // lies outside the drawn rectangle on different sides. The expected blue is multiplied by the
    // alpha: 102 * 100 / 255 = 40.
    for (const auto [dx, dy] : {PointI{-5, 1}, {1, -5}}) {
      set_effects(host, {effect(LayerEffectType::DropShadow, 0, {dx, dy})});
      host->DrawPixelSource({0, 0}, {20 + dx, 10 + dy, 21 + dx, 11 + dy}, BlendOp::copy, 1);
      EXPECT_EQ(host.at(0, 0), (Rgba{0, 0, 40, 100}));
    }
  }
}

TEST(Layers, APartLooksAsItDoesInTheWhole) {
  using Type = LayerEffectType;
  LayerEffect bloom = effect(Type::Bloom, 0.5f);
  bloom.bloom = {1, 0.2f};
  // These effects need pixels from beyond a part's edges. The shadow's offset of -17 even exceeds
  // the width of a part, which is 13.
  const std::vector<LayerEffect> lists[] = {
      {effect(Type::GaussianBlur, 2)},
      {effect(Type::GaussianBlur, 2.4f)},
      {effect(Type::GaussianBlur, 9)},
      {bloom},
      {effect(Type::DropShadow, 1, {-17, 9}), effect(Type::Sepia, 0),
       effect(Type::GaussianBlur, 3)}};
  Host layer({90, 80}, at_level(rgb8, 2));
  layer.clear(nothing);
  for (int i = 0; i < 60; ++i) {
    // The remainders scatter the rectangles: i = 3 gives x = 111 % 87 = 24 and y = 159 % 77 = 5.
    // Some extend past the right or bottom edge.
    const double x = i * 37 % 87, y = i * 53 % 77;
    layer.fill({x, y, x + 5.5, y + 7.5}, {4 * i, 255 - 4 * i, 255, 255});
  }
  for (const auto& list : lists) {
    Host whole({90, 80}), parts({90, 80});
    for (Host* host : {&whole, &parts}) {
      (*host)->SetPixelSource(layer.rasterizer.get());
      set_effects(*host, list);
    }
    whole->DrawPixelSource({}, {0, 0, 90, 80}, BlendOp::copy, 1);
    for (int y = 0; y < 80; y += 16) {
      for (int x = 0; x < 90; x += 13)
        parts->DrawPixelSource({x, y}, {x, y, x + 13, y + 16}, BlendOp::copy, 1);
    }
    EXPECT_TRUE(parts.memory == whole.memory) << "list " << &list - lists;
  }
}

// The pixels are compared when the source is set and again when it is drawn, because either side
// can change its channel count in between. With 31 channels a pixel takes 32 bytes.
TEST(Layers, MustHaveTheSameKindOfPixel) {
  Host host({1, 1}, cmyk8), layer({1, 1}, cmyk8), deeper({1, 1}, inks16);
  std::unique_ptr<Rasterizer> unattached{CreateRasterizer()};
  EXPECT_FALSE(host->SetPixelSource(deeper.rasterizer.get()));
  EXPECT_FALSE(Host({1, 1})->SetPixelSource(unattached.get()));

  ASSERT_TRUE(host->SetPixelSource(layer.rasterizer.get()));
  set_effects(host, {effect(LayerEffectType::GaussianBlur, 1)});
  Bytes wider[2] = {Bytes(32), Bytes(32, 255)};
  layer->SetChannelCount(31, wider[1].data());
  EXPECT_FALSE(host->DrawPixelSource({}, {0, 0, 1, 1}, BlendOp::copy, 1));
  host->SetChannelCount(31, wider[0].data());
  EXPECT_TRUE(host->DrawPixelSource({}, {0, 0, 1, 1}, BlendOp::copy, 1));
  EXPECT_EQ(wider[0], wider[1]);
}

TEST(Layers, ASourceThatGoesLeavesNoUserBehind) {
  Host first({2, 1}), second({2, 1});
  {
    // The later local is destroyed first, so a user leaves from between two others while the layer
    // still exists. Then the layer goes, and the remaining two must fall back to their own pixels.
    Host layer({1, 1}), gone_earlier({1, 1});
    for (Host* user : {&first, &gone_earlier, &second})
      (*user)->SetPixelSource(layer.rasterizer.get());
  }
  for (Host* host : {&first, &second}) {
    host->fill({0, 0, 1, 1}, red);
    EXPECT_TRUE((*host)->DrawPixelSource({1, 0}, {0, 0, 1, 1}, BlendOp::copy, 1));
    EXPECT_EQ(host->picture(), "RR");
  }
}

}  // namespace
