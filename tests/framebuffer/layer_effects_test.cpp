// The effect list, and each effect as the list runs it.
#include "framebuffer/effects/layer_effects.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>

#include "framebuffer/effects/resample.h"
#include "tests/framebuffer/channel_image.h"
#include "tests/framebuffer/effect_references.h"

namespace {

namespace slow = effect_references;
using Type = LayerEffectType;
using List = std::vector<LayerEffect>;

// Runs effect lists over small images and compares every channel with fixed pixels or with the
// slow references. `effects_of` builds the list object, `applied` runs it on a copy of a layer and
// hands back the result as an image, and `expect_like` repeats this over the layouts and sizes
// below. The tests go from which records a list keeps, through order and odd numbers, to the
// single effects and the resampling beneath the bloom.
constexpr PixelLayout rgb8{PixelKind::RGB8}, rgb8g{PixelKind::RGB8g}, rgb16{PixelKind::RGB16};
constexpr PixelLayout inks8{PixelKind::DeviceN8, 4}, inks16{PixelKind::DeviceN16, 5};
// With alpha, a pixel of these takes 4, 5, 8 and 31 bytes.
constexpr PixelLayout image_layouts[] = {
    rgb8, inks8, {PixelKind::DeviceN8, 7}, {PixelKind::DeviceN8, 30}};
constexpr PointI sizes[] = {{1, 1}, {2, 7}, {5, 3}, {11, 16}, {37, 19}};
// One byte for each channel of the widest layout. The alpha is the byte after the last colorant,
// so it depends on the layout: 200 for rgb8, 180 for 4 inks, 255 for 7 and 230 for 30.
constexpr AnyPixel shade = {{10, 90, 140, 200, 180, 33, 0, 255, 77, 1, 2, 3, 50, 60, 70, 80,
                             90, 99, 128, 127, 254, 5,  6, 7,   8,  9, 4, 3, 20, 21, 230}};

LayerEffect effect(Type type, float amount) {
  LayerEffect record;
  record.type = type;
  record.amount = amount;
  return record;
}
LayerEffect shadow_effect(float sigma, PointI offset) {
  LayerEffect record = effect(Type::DropShadow, sigma);
  record.shadow = {offset.x, offset.y};
  return record;
}
// The spread travels in `amount`, the other two in the record's own bloom fields.
LayerEffect bloom_effect(float spread, float intensity, float threshold) {
  LayerEffect record = effect(Type::Bloom, spread);
  record.bloom = {intensity, threshold};
  return record;
}

// Set up for another size and layout than most layers have.
LayerEffects effects_of(const List& list) {
  LayerEffects effects;
  EXPECT_TRUE(effects.set({list.data(), list.size()}, rgb8, {3, 3}));
  return effects;
}

ChannelImage applied(LayerEffects& effects, const ChannelImage& layer) {
  ChannelImage copy = layer;
  const bitmap_image_array* result = effects.apply(layer.layout, copy.view(), shade);
  // Must come before the copying below, which overwrites `copy` with the result.
  EXPECT_TRUE(copy.bytes == layer.bytes) << "the layer was written";
  // Copied row by row, so the result may have a stride of its own.
  for (int y = 0; y < layer.height; ++y)
    std::memcpy(copy.row(y), result->row(y), layer.width * layer.layout.pixel_size());
  return copy;
}
ChannelImage applied(const List& list, const ChannelImage& layer) {
  LayerEffects effects = effects_of(list);
  return applied(effects, layer);
}

// `pixel` needs one value for each channel, alpha included.
ChannelImage plain(PixelLayout layout, PointI size, std::vector<int> pixel) {
  return ChannelImage::of(layout, size.x, size.y, [&](int, int, int c) { return pixel[c]; });
}

// One object serves all layers, so that its memory is used again.
template <class Reference>
void expect_like(const LayerEffect& record, Reference reference) {
  LayerEffects effects = effects_of({record});
  for (PixelLayout layout : image_layouts)
    for (PointI size : sizes) {
      // The noise is seeded by the size alone, so a failure comes back on each run.
      const ChannelImage layer = ChannelImage::noise(layout, size.x, size.y);
      EXPECT_TRUE(same_channels(applied(effects, layer), reference(layer))) << record.amount;
    }
}

TEST(LayerEffects, KeepsTheRecordsThatHaveAnEffect) {
  // Dropped are types outside the list of effects, a blur below 0.3125 or of NaN, a bloom whose
  // intensity is below 1/128 = 0.0078125, and one whose threshold is 1.
  for (const LayerEffect& dropped :
       {effect(Type::None, 1), effect(Type(11), 1), effect(Type(UINT_MAX), 1),
        effect(Type::GaussianBlur, 0.3f), effect(Type::GaussianBlur, NAN),
        bloom_effect(0, 0.0078f, 0), bloom_effect(0, 1, 1)})
    EXPECT_TRUE(effects_of({dropped}).empty()) << int(dropped.type);
  // The limits themselves are kept. NaN keeps a bloom though it drops a blur, so neither
  // comparison can be turned into its negation without a change in behaviour. A shadow stays even
  // without blur and offset.
  for (const LayerEffect& kept :
       {effect(Type::GaussianBlur, 0.3125f), shadow_effect(0, {}), bloom_effect(0, 0.0078125f, 0),
        bloom_effect(0, NAN, 0), bloom_effect(0, 1, NAN)})
    EXPECT_TRUE(effects_of({kept}).has_image_effect()) << int(kept.type);

  // Colour transforms are kept even at neutral amounts, but do not count as image effects.
  LayerEffects effects = effects_of({effect(Type::Brightness, 1), effect(Type::HueRotation, 0)});
  EXPECT_FALSE(effects.empty() || effects.has_image_effect());
  EXPECT_TRUE(effects.set({}, rgb8, {3, 3}) && effects.empty());
}

TEST(LayerEffects, StaysAsItWasWithoutRoom) {
  LayerEffects effects = effects_of({effect(Type::Invert, 1)});
  const LayerEffect blur = effect(Type::GaussianBlur, 1);
  // The refused list must not replace the inversion, not even in part.
  EXPECT_FALSE(effects.set({&blur, 1}, rgb8, {INT_MAX, INT_MAX}));
  EXPECT_FALSE(effects.has_image_effect());
  bitmap_image_array vast;
  // There is no memory behind this image, so `apply` has to give up before it reads a pixel.
  vast.assign(nullptr, INT_MAX, INT_MAX, 0);
  EXPECT_EQ(effects.apply(rgb8, vast, shade), nullptr);
  // The first list still works: 55 turns into 255 - 55 = 200, and alpha stays.
  EXPECT_TRUE(same_channels(applied(effects, plain(rgb8, {2, 2}, {0, 55, 255, 255})),
                            plain(rgb8, {2, 2}, {255, 200, 0, 255})));
}

TEST(LayerEffects, RunsItsRecordsInOrderEachWithItsOwnParameters) {
  // The two blooms differ in all their parameters, so a mix-up between records shows. Entries 1
  // and 5 are the colour transforms, which the row test below picks out.
  const List list = {bloom_effect(0, 0.3f, 0.2f),   effect(Type::Sepia, 0.2f),
                     shadow_effect(3, {2, -1}),     bloom_effect(1, 0.6f, 0.4f),
                     effect(Type::GaussianBlur, 1), effect(Type::Contrast, 1.5f)};
  LayerEffects effects = effects_of(list);
  for (PixelLayout layout : {inks8, rgb8}) {
    const ChannelImage layer = ChannelImage::noise(layout, 21, 9, true);
    ChannelImage want = layer;
    // Each record runs in an object of its own, on the result of the one before.
    for (const LayerEffect& record : list) want = applied({record}, want);
    EXPECT_TRUE(same_channels(applied(effects, layer), want));
    // The next layout starts without the images of this one, and the list must survive their
    // release.
    effects.release_images();
  }

  // A row gets the colour transforms alone, as does a layer of a kind without image effects.
  for (PixelLayout layout : {rgb8, rgb8g, rgb16, inks8, inks16}) {
    ChannelImage row = ChannelImage::noise(layout, 21, 1, true), apart(layout, 21, 1);
    // For rgb8g even the colour transforms are skipped, so the row is expected back unchanged.
    const ChannelImage want = layout == rgb8g ? row : applied({list[1], list[5]}, row);
    // In rgb8 and inks8, `apply` would also run the blooms, the shadow and the blur, so it cannot
    // be compared with the transforms alone.
    if (layout != rgb8 && layout != inks8) {
      EXPECT_TRUE(same_channels(applied(effects, row), want));
    }
    // Into another row first, then in place; the second call overwrites the source that the first
    // one needs.
    effects.transform_row_chain(layout, apart.row(0), row.row(0), 21);
    effects.transform_row_chain(layout, row.row(0), row.row(0), 21);
    EXPECT_TRUE(same_channels(apart, want));
    EXPECT_TRUE(same_channels(row, want));
  }
}

TEST(LayerEffects, SenselessNumbersLeaveAPremultipliedImage) {
  for (float v : {NAN, INFINITY, -INFINITY, 3e38f, -3e38f, 1e9f})
    for (PixelLayout layout : {rgb8, inks8, inks16}) {
      // Each parameter of the bloom takes the senseless value in turn while the others stay
      // ordinary.
      List list = {bloom_effect(v, 1, 0), bloom_effect(0, v, 0), bloom_effect(0, 1, v),
                   shadow_effect(v, {1, 1})};
      for (int type = 1; type <= 8; ++type) list.push_back(effect(Type(type), v));
      for (const LayerEffect& record : list) {
        const ChannelImage got = applied({record}, ChannelImage::noise(layout, 9, 5, true));
        // A blur rounds colorants and alpha in opposite directions.
        const int slack = record.type == Type::GaussianBlur && layout.device_n() ? 1 : 0;
        // The result is compared with itself after capping every colour at alpha, so the two are
        // equal exactly if no colour exceeds it. What colours come out is left open.
        EXPECT_TRUE(same_channels(got, got.alike([&](int x, int y, int c) {
          return got.flip(c, std::min(got.paint(x, y, c), got.alpha(x, y) + slack));
        }))) << int(record.type)
             << " with " << v;
      }
    }
}

TEST(ColorTransform, GivesTheKnownColours) {
  // RGB pixels are listed as stored, red third: at Grayscale 0, a red of 10000 gives 2126 and the
  // first channel gives 722. RGB8 results stop at alpha, so 2 * 90 becomes 100. Inks count from
  // paper: 55535 is a light of 10000, which Saturate 0 turns into 2130, stored as 63405. Inks
  // after the third stay.
  const struct {
    Type type;
    float amount;
    PixelLayout layout;
    std::vector<int> from, to;
  } cases[] = {
      {Type::Brightness, 2, rgb8, {10, 60, 90, 100}, {20, 100, 100, 100}},
      {Type::Brightness, 2, rgb16, {10, 600, 40000, 100}, {20, 1200, 65535, 100}},
      {Type::Contrast, 0.5f, rgb8, {0, 100, 200, 200}, {50, 100, 150, 200}},
      {Type::Invert, 1, rgb8, {0, 0, 0, 0}, {0, 0, 0, 0}},
      {Type::Invert, 1, inks8, {0, 55, 255, 7, 255}, {255, 200, 0, 7, 255}},
      {Type::Grayscale, 0, rgb16, {0, 0, 10000, 65535}, {2126, 2126, 2126, 65535}},
      {Type::Grayscale, 0, rgb16, {10000, 0, 0, 65535}, {722, 722, 722, 65535}},
      {Type::Saturate,
       0,
       inks16,
       {55535, 65535, 65535, 1, 2, 65535},
       {63405, 63405, 63405, 1, 2, 65535}},
      {Type::Saturate, 2, rgb16, {1000, 2000, 3000, 9000}, {0, 1859, 3859, 9000}},
      {Type::Sepia, 0, rgb16, {1000, 3000, 9000, 9000}, {4181, 5367, 6033, 9000}},
      {Type::HueRotation, 90, rgb16, {4000, 5000, 7000, 9000}, {3708, 5923, 4000, 9000}},
      {Type::HueRotation, 180, rgb16, {4000, 5000, 7000, 9000}, {6708, 5708, 3708, 9000}},
  };
  for (const auto& c : cases)
    EXPECT_TRUE(same_channels(applied({effect(c.type, c.amount)}, plain(c.layout, {5, 1}, c.from)),
                              plain(c.layout, {5, 1}, c.to)))
        << int(c.type);
}

TEST(ColorTransform, NeutralAmountsChangeNoPremultipliedPixel) {
  // x ^ c runs through all bytes in each row and y is the alpha, so each colour channel meets
  // every pair of a value and an alpha not below it.
  const auto all = ChannelImage::of(
      rgb8, 256, 256, [](int x, int y, int c) { return c == 3 ? y : std::min(x ^ c, y); });
  for (int type = 1; type <= 7; ++type) {
    // Inversion and hue rotation are neutral at 0, the other transforms at 1.
    const float neutral = Type(type) == Type::Invert || Type(type) == Type::HueRotation ? 0 : 1;
    EXPECT_TRUE(same_channels(applied({effect(Type(type), neutral)}, all), all)) << type;
  }
}

int transformed(const ChannelImage& src, const ColorTransformRecord& record, int x, int y, int c) {
  // Alpha and the inks after the third pass through.
  if (c > 2) return src.at(x, y, c);
  const float alpha = src.alpha(x, y);
  // Only rgb8 is divided by alpha before the matrix and multiplied by it afterwards. The other
  // layouts go through the matrix premultiplied, so just the offset is scaled by alpha.
  const bool straight = src.layout == rgb8;
  if (straight && alpha == 0) return 0;
  float sum = 0;
  // This order of additions is part of the result, as float sums depend on it.
  for (int i : {c, (c + 2) % 3, (c + 1) % 3}) {
    // The matrix counts red, green, blue, but RGB pixels store blue first, hence 2 - c and 2 - i.
    const float weight = src.layout.device_n() ? record.matrix[c][i] : record.matrix[2 - c][2 - i];
    sum += weight * (straight ? std::min(src.at(x, y, i) / alpha, 1.0f) : src.paint(x, y, i));
  }
  // rgb16 is limited by 65535 and not by alpha: Brightness 2 takes 40000 to 65535 even at an alpha
  // of 100.
  sum = straight ? (sum + record.offset) * alpha : sum + record.offset * alpha;
  return src.flip(c,
                  int(std::nearbyint(std::clamp(sum, 0.0f, src.layout == rgb16 ? 65535 : alpha))));
}

TEST(ColorTransform, MatchesTheReference) {
  for (PixelLayout layout : {rgb8, rgb16, inks8, inks16, {PixelKind::DeviceN16, 31}})
    for (int type = 1; type <= 7; ++type)
      for (float amount : {0.5f, 1.7f, -40.0f}) {
        const LayerEffect record = effect(Type(type), amount);
        // Widths from 21 to 27, so that rows end at different remainders.
        const ChannelImage layer = ChannelImage::noise(layout, 20 + type, 9);
        // The matrix comes from the code under test, so this checks how it is applied. Its
        // coefficients are checked by the known colours above.
        const ColorTransformRecord transform = color_transform_for(record);
        EXPECT_TRUE(same_channels(applied({record}, layer), layer.alike([&](int x, int y, int c) {
          return transformed(layer, transform, x, y, c);
        }))) << type
             << " by " << amount;
      }
}

TEST(Blur, MatchesTheReference) {
  // 2.125 is the last exact blur and 2.126 the first of boxes. At 25 the boxes are 47 wide, more
  // than any layer here.
  for (float sigma : {0.3125f, 0.7f, 1.0f, 1.5f, 2.125f, 2.126f, 3.0f, 7.4f, 11.0f, 25.0f})
    expect_like(effect(Type::GaussianBlur, sigma),
                [&](const ChannelImage& layer) { return slow::blur(layer, sigma); });
}

TEST(Blur, SpreadsALineByTheKernelsWeights) {
  // `values` are listed by their distance from the middle pixel. With a single row, the pass down
  // the columns changes nothing.
  const auto row = [](std::vector<int> values) {
    return ChannelImage::of(rgb8, 9, 1, [&](int x, int, int) { return values[std::abs(x - 4)]; });
  };
  // At sigma 1 the weights 0.399, 0.242, 0.054 and 0.0044 times 255 round to 102, 62, 14 and 1.
  // Each is rounded alone, so the row adds up to 256.
  const ChannelImage line = row({255, 0, 0, 0, 0});
  EXPECT_TRUE(
      same_channels(applied({effect(Type::GaussianBlur, 1)}, line), row({102, 62, 14, 1, 0})));
  EXPECT_TRUE(
      same_channels(applied({effect(Type::GaussianBlur, 0.3125f)}, line), row({252, 2, 0, 0, 0})));
}

TEST(Blur, KeepsAPlainImageAtAnySigma) {
  // Values next to both ends, where weights that do not quite add up to 1 would show first. The
  // slow reference cannot serve here, as its box width is an int and 1e30 does not fit.
  const ChannelImage layer = plain(rgb8, {19, 18}, {0, 1, 254, 255});
  for (float sigma : {0.5f, 2.0f, 3.0f, 1e3f, 1e6f, 1e30f, INFINITY})
    EXPECT_TRUE(same_channels(applied({effect(Type::GaussianBlur, sigma)}, layer), layer)) << sigma;
}

TEST(Blur, ReportsAScratchImageOfAnotherSizeAndWritesNothing) {
  // The scratch image is one column narrower than the layer.
  ChannelImage layer = ChannelImage::noise(rgb8, 4, 4), tmp(rgb8, 3, 4);
  testing::internal::CaptureStderr();
  gaussian_blur(layer.view(), tmp.view(), 4, 1, {});
  // The failed condition is printed and the call returns, so its text is part of what this test
  // relies on.
  EXPECT_NE(testing::internal::GetCapturedStderr().find("dst.width () == tmp.width ()"),
            std::string::npos);
  // The same size gives the same noise, so this is the layer as it was.
  EXPECT_TRUE(same_channels(layer, ChannelImage::noise(rgb8, 4, 4)));
}

TEST(DropShadow, MatchesTheReference) {
  // 0.3 and NaN stay sharp. An offset of 11 moves the shadow wholly off layers up to 11 wide, and
  // the extreme offsets would overflow in int arithmetic.
  const std::pair<float, PointI> cases[] = {
      {0, {0, 0}},       {0.3f, {1, -2}},   {1, {-3, 2}},
      {4, {4, 5}},       {NAN, {-1, -1}},   {1, {11, 0}},
      {0, {INT_MIN, 0}}, {0, {0, INT_MIN}}, {0, {INT_MAX, INT_MAX}}};
  for (const auto& c : cases)
    expect_like(shadow_effect(c.first, c.second), [&](const ChannelImage& layer) {
      return slow::shadow(layer, c.first, c.second, shade);
    });
}

TEST(DropShadow, ShowsItsColourBesideAnOpaquePixel) {
  ChannelImage layer(rgb8, 3, 1), want(rgb8, 3, 1);
  // With an offset of 1, the first pixel has no source, the second is opaque and hides its shadow,
  // and the empty third shows the full shade cast by the second.
  layer.bytes = {1, 2, 3, 255, 4, 5, 6, 255, 0, 0, 0, 0};
  want.bytes = {1, 2, 3, 255, 4, 5, 6, 255, 10, 90, 140, 200};
  EXPECT_TRUE(same_channels(applied({shadow_effect(0, {1, 0})}, layer), want));
}

TEST(Bloom, MatchesTheReference) {
  // A threshold of -1 lets every pixel through, as no luminance is below 0.
  for (const LayerEffect& record :
       {bloom_effect(0, 1, 0.5f), bloom_effect(0.7f, 0.25f, -1), bloom_effect(1, 3, 0.1f)}) {
    const auto reference = [&](const ChannelImage& layer) {
      return slow::bloomed(layer, record.amount, record.bloom.intensity, record.bloom.threshold);
    };
    expect_like(record, reference);
    // Large enough for the coarsest level to have a slope.
    for (PixelLayout layout : {rgb8, inks8}) {
      // 101 x 70 halves to 51 x 35, 26 x 18, 13 x 9, 7 x 5 and 4 x 3. Noise fills the corner above
      // the diagonal, and the rest is empty, with alpha 0 and inks at their paper value.
      const ChannelImage noise = ChannelImage::noise(layout, 101, 70, true);
      const ChannelImage layer = noise.alike(
          [&](int x, int y, int c) { return x + y < 70 ? noise.at(x, y, c) : noise.flip(c, 0); });
      EXPECT_TRUE(same_channels(applied({record}, layer), reference(layer)));
    }
  }
}

TEST(Bloom, AddsThreeTimesWhatIsAboveTheThreshold) {
  // 60 / 255 is 0.235. That is more than 0.01 above 0.2, so all of it passes and the level
  // weights, which add up to 3, give 60 + 180 = 240. Below 0.25 nothing passes.
  const ChannelImage grey = plain(rgb8, {6, 3}, {60, 60, 60, 60});
  EXPECT_TRUE(same_channels(applied({bloom_effect(0, 1, 0.2f)}, grey),
                            plain(rgb8, {6, 3}, {240, 240, 240, 240})));
  EXPECT_TRUE(same_channels(applied({bloom_effect(0, 1, 0.25f)}, grey), grey));
}

// On sharp images: within a bloom, the blur would hide a wrong weight or edge.
TEST(Resample, MatchesTheReference) {
  for (PixelLayout layout : image_layouts)
    for (PointI size : sizes) {
      ChannelImage src = ChannelImage::noise(layout, size.x, size.y);
      ChannelImage half(layout, (size.x + 1) / 2, (size.y + 1) / 2);
      downsample_bitmap_x2(layout, half.view(), src.view());
      EXPECT_TRUE(same_channels(half, slow::halved(src)));

      // One scratch buffer serves all rows and all four scales.
      std::vector<uint16_t> room(upsampler_room(half.width, layout.pixel_size()));
      for (int power = 1; power <= 4; ++power) {
        // For an odd source the last column is left off, so a row also ends inside a block: 5 wide
        // halves to 3 and enlarges to 5, not 6.
        ChannelImage large(layout, (half.width << power) - size.x % 2, half.height << power);
        for (int y = 0; y < large.height; ++y)
          upsample_row(layout, large.row(y), large.width, y, half.view(), power, room.data());
        EXPECT_TRUE(same_channels(large, slow::enlarged(half, 1 << power, large))) << power;
      }
    }
}

}  // namespace
