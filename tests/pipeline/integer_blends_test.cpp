// The integer blends against their reference, and against results worked out by hand.
#include "pipeline/blend/integer/blends.h"

#include "tests/pipeline/blend_harness.h"
#include "tests/pipeline/integer_reference.h"

namespace {

using namespace blend_harness;
using Op = BlendOp;

constexpr PixelLayout rgb8{PixelKind::RGB8, 3}, rgb16{PixelKind::RGB16, 3};
constexpr PixelLayout cmyk8{PixelKind::DeviceN8, 4}, cmyk16{PixelKind::DeviceN16, 4};

// All the ways in which a pixel can lie in one or more registers.
std::vector<PixelLayout> all_layouts() {
  std::vector<PixelLayout> layouts = {rgb8, rgb16};
  // With the alpha, 7, 15 and 31 colorants make 8, 16 and 32 channels, which fill power-of-two
  // blocks exactly. 8 and 16 go one channel beyond such a block, and the others leave part of one
  // empty.
  for (int colorants : {4, 5, 6, 7, 8, 11, 15, 16, 23, 24, 31}) {
    layouts.push_back({PixelKind::DeviceN8, colorants});
    layouts.push_back({PixelKind::DeviceN16, colorants});
  }
  return layouts;
}

// Lists what is tested with integer arithmetic. 16-bit layouts stop before the operations from
// source_over on, which are in floating point there, and 8-bit layouts leave out those that
// divide.
std::vector<Op> operations_of(PixelLayout layout) {
  std::vector<Op> ops = {Op::copy, Op::modulate,       Op::add_atop,
                         Op::tint, Op::destination_in, Op::multiply_atop};
  if (layout.device_n()) ops.push_back(Op::overprint);
  if (layout.channel_size() == 2) return ops;
  ops.insert(ops.end(), {Op::source_over, Op::screen, Op::exclusion, Op::multiply, Op::darken,
                         Op::lighten, Op::difference, Op::overlay, Op::hard_light, Op::linear_burn,
                         Op::linear_dodge, Op::linear_light, Op::pin_light});
  return ops;
}

testing::Message name(PixelLayout layout, Op op) {
  return testing::Message() << "kind " << int(layout.kind) << ", " << layout.colorants
                            << " colorants, operation " << int(op);
}

// Builds a whole-pixel reference from one that works by channel. The mask goes to the reference
// and to the harness alike, so both sides blend under the same selection.
testing::AssertionResult matches_reference(PixelLayout layout, Op op, const Pairs& pairs,
                                           uint32_t channel_mask = 0x4A53C6B5) {
  const auto reference = [&](const Pixel& s, const Pixel& d) {
    Pixel result = d;
    // Includes the alpha, which the reference computes like another channel, from its own value
    // and both alphas.
    for (int i = 0; i < layout.channels(); ++i) {
      result[i] =
          integer_reference::blended(layout, op, channel_mask, i, {s[i], d[i], s.back(), d.back()});
    }
    return result;
  };
  return blend_matches(layout, integer_blend_for(layout, op), reference, pairs, channel_mask)
         << "; " << name(layout, op);
}

Pixel the_source(const Pixel& source, const Pixel&) { return source; }

TEST(IntegerBlends, MatchTheReferenceInEveryLayoutAndRunLength) {
  for (PixelLayout layout : all_layouts()) {
    // Narrow layouts get twenty times as many pairs as those with more than four colorants, where
    // a pixel holds more channels to compare.
    const Pairs pairs = random_pairs(layout, (layout.colorants > 4 ? 2 : 40) * pairs_for_all_runs);
    for (Op op : operations_of(layout)) EXPECT_TRUE(matches_reference(layout, op, pairs));
    if (layout.device_n()) {
      // The complement flips each bit of the default mask, so a colorant whose bit was set in the
      // first pass is cleared in the second.
      EXPECT_TRUE(matches_reference(layout, Op::overprint, pairs, ~0x4A53C6B5u));
    }
  }
}

// Where sums saturate, carries occur and branches meet.
TEST(IntegerBlends, MatchTheReferenceAtAllCombinationsOfCriticalValues) {
  for (PixelLayout layout : {rgb8, rgb16, cmyk8, cmyk16}) {
    const int top = maximum(layout), half = top / 2;
    // For bytes these are 0, 1, 2, 63, 127, 128, 129, 253, 254 and 255. The index arithmetic below
    // counts on exactly ten entries.
    const int values[] = {0, 1, 2, half / 2, half, half + 1, half + 2, top - 2, top - 1, top};
    const auto pixel = [&](int color, int alpha) {
      Pixel result(layout.colorants, color);
      result.push_back(alpha);
      return result;
    };
    Pairs pairs;
    for (int i = 0; i < 10000; ++i) {
      // The four decimal digits of i choose source colour, source alpha, destination colour and
      // destination alpha. For bytes, i = 4093 gives a source of 127 with alpha 0 on a destination
      // of 255 with alpha 63, so colours above their alpha occur too.
      pairs.push_back({pixel(values[i / 1000], values[i / 100 % 10]),
                       pixel(values[i / 10 % 10], values[i % 10])});
    }
    for (Op op : operations_of(layout)) EXPECT_TRUE(matches_reference(layout, op, pairs));
  }
}

// One colour is blended by a rounded factor, which must serve every alpha and every destination.
TEST(IntegerBlends, SourceOverOfOneColorIsExactForAllBytes) {
  for (int a = 0; a < 256; ++a) {
    Pairs pairs;
    // The colours cover nothing, half the alpha and the maximum, which exceeds every alpha but
    // 255. Together the loops cover the 65536 combinations of source alpha and destination value.
    for (int d = 0; d < 256; ++d) pairs.push_back({{0, a / 2, 255, a}, {d, d, d, d}});
    ASSERT_TRUE(matches_reference(rgb8, Op::source_over, pairs));
  }
}

TEST(IntegerBlends, WorkedExamples) {
  // The results are literals, independent of the reference code. In the add_atop example, 100 +
  // 100 * 128 / 255 gives 150 while the destination's alpha of 128 is kept. In the DeviceN
  // difference, four colorants become 9 - 2 = 7 and the fifth takes the source's 9.
  const struct {
    PixelLayout layout;
    Op op;
    Pixel paint, destination, result;
  } examples[] = {
      {rgb8, Op::source_over, {0, 0, 0, 128}, {255, 255, 255, 255}, {127, 127, 127, 255}},
      {rgb8, Op::exclusion, {64, 64, 64, 128}, {255, 255, 255, 255}, {191, 191, 191, 255}},
      {rgb8, Op::multiply, {100, 50, 0, 100}, {0, 60, 120, 120}, {53, 75, 73, 173}},
      {rgb8, Op::darken, {100, 50, 0, 100}, {0, 60, 120, 120}, {53, 86, 73, 173}},
      {rgb8, Op::lighten, {100, 50, 0, 100}, {0, 60, 120, 120}, {100, 86, 120, 173}},
      {rgb8, Op::difference, {100, 50, 0, 100}, {0, 60, 120, 120}, {100, 63, 120, 173}},
      {rgb8, Op::overlay, {0, 0, 0, 255}, {200, 50, 100, 100}, {255, 0, 100, 255}},
      {rgb8, Op::hard_light, {200, 100, 50, 255}, {32, 64, 100, 128}, {186, 100, 64, 255}},
      {rgb8, Op::linear_dodge, {100, 100, 100, 128}, {100, 100, 100, 128}, {192, 192, 192, 192}},
      {rgb8, Op::linear_light, {127, 128, 0, 255}, {100, 100, 100, 255}, {99, 101, 0, 255}},
      {rgb8, Op::pin_light, {30, 200, 128, 255}, {100, 100, 100, 255}, {60, 145, 100, 255}},
      {rgb8, Op::modulate, {50, 50, 50, 128}, {200, 100, 50, 255}, {39, 20, 10, 128}},
      {rgb8, Op::add_atop, {100, 50, 200, 200}, {100, 100, 100, 128}, {150, 125, 200, 128}},
      {rgb8, Op::destination_in, {0, 0, 0, 128}, {100, 50, 200, 255}, {50, 25, 100, 128}},
      {rgb16, Op::tint, {65535, 0, 32768, 65535}, {1, 2, 3, 32768}, {32769, 2, 16387, 32768}},

      // Where RGB and DeviceN differ.
      {rgb8, Op::linear_burn, {0, 0, 0, 0}, {200, 0, 0, 100}, {100, 0, 0, 100}},
      {cmyk8, Op::linear_burn, {0, 0, 0, 0, 0}, {200, 0, 0, 0, 100}, {200, 0, 0, 0, 100}},
      {rgb8, Op::tint, {1, 0, 0, 100}, {1, 0, 0, 100}, {1, 0, 0, 100}},
      {cmyk8, Op::tint, {1, 0, 0, 0, 100}, {1, 0, 0, 0, 100}, {0, 0, 0, 0, 100}},
      {rgb8, Op::multiply_atop, {11, 0, 0, 9}, {64, 0, 0, 99}, {65, 0, 0, 99}},
      {cmyk8, Op::multiply_atop, {11, 0, 0, 0, 9}, {64, 0, 0, 0, 99}, {64, 0, 0, 0, 99}},
      {{PixelKind::DeviceN8, 5},
       Op::difference,
       {9, 9, 9, 9, 9, 255},
       {2, 2, 2, 2, 2, 255},
       {7, 7, 7, 7, 9, 255}},

      // Colours above their alphas end as bare paper at most, and never wrap round to full ink.
      {cmyk16,
       Op::overprint,
       {60000, 0, 0, 0, 65535},
       {55535, 0, 0, 0, 16384},
       {65535, 0, 0, 0, 65535}},
      {cmyk16,
       Op::multiply_atop,
       {65535, 65535, 0, 0, 1},
       {1000, 60000, 0, 0, 9},
       {2000, 65535, 0, 0, 9}},
  };
  for (const auto& example : examples) {
    EXPECT_TRUE(blend_matches(example.layout, integer_blend_for(example.layout, example.op),
                              [&](const Pixel&, const Pixel&) { return example.result; },
                              {{example.paint, example.destination}}))
        << name(example.layout, example.op);
  }
}

// Checks solid copies beyond the lengths of the general test. The expected pixel is the paint
// itself, whatever the destination held.
TEST(IntegerBlends, FillLongRunsAtAnyAlignment) {
  for (PixelLayout layout : all_layouts()) {
    const Pairs pairs = random_pairs(layout, 1000);
    BlendContext context;
    context.colorants = layout.colorants;
    const auto fill = [&](void* dst, const void* paint, int count) {
      integer_blend_for(layout, Op::copy).solid(context, dst, paint, count);
    };
    // The counts lie at 96 and 192 and next to them, so a loop over large blocks is tested with
    // and without a remainder. None may exceed the 1000 pairs made above.
    for (int count : {96, 97, 191, 192, 193, 1000}) {
      // The step is a multiple of the channel size, so 16-bit layouts get even guards. Five is
      // odd, so for bytes the thirteen guards from 64 to 124 all differ modulo 16.
      for (int guard = 64; guard < 128; guard += 5 * layout.channel_size()) {
        ASSERT_TRUE(run_matches(layout, Source::Solid, fill, the_source, &pairs[0], count, guard))
            << name(layout, Op::copy);
      }
    }
  }
}

// The layer is given an opacity of 0.25, yet the unscaled source is expected.
TEST(IntegerLayers, CopyIgnoresTheOpacity) {
  for (PixelLayout layout : all_layouts()) {
    EXPECT_TRUE(layer_blend_matches(layout, integer_layer_blend_for(layout.kind, Op::copy), 0.25f,
                                    the_source, random_pairs(layout, 2 * pairs_for_all_runs)))
        << name(layout, Op::copy);
  }
}

TEST(IntegerLayers, SourceOverDependsOnNoNeighbour) {
  // Stretches of clear and of opaque layer, as well as a mixture.
  Pairs pairs = random_pairs(rgb8, 20 * pairs_for_all_runs);
  for (size_t i = 0; i < pairs.size(); ++i) {
    // Of every 44 pixels the first 11 become clear, the next 11 opaque, and the other 22 keep
    // their random alpha. As 11 is odd, the borders fall at changing places within groups of 2, 4
    // or 8 pixels, so a shortcut for a clear or opaque group meets mixed groups as well.
    if (i / 11 % 4 < 2) pairs[i].source.back() = i / 11 % 4 * 255;
  }
  // Pairs an opacity with the byte it must be rounded to: 0.001 * 255 = 0.255 gives 0, 0.002 * 255
  // = 0.51 gives 1, and 0.998 * 255 = 254.49 gives 254.
  const std::pair<float, int> opacities[] = {{0, 0},      {0.001f, 0},   {0.002f, 1}, {0.3f, 77},
                                             {0.5f, 128}, {0.998f, 254}, {1, 255}};
  for (const auto& opacity : opacities) {
    const auto reference = [&](const Pixel& s, const Pixel& d) {
      // Divides by 255 to the nearest whole number; adding 127 suffices, as an odd divisor leaves
      // no ties.
      const auto scaled = [](int x, int y) { return (x * y + 127) / 255; };
      const int a = scaled(s[3], opacity.second);
      Pixel result = d;
      // When the scaled alpha is 0 the destination stays as it was, even where its colours exceed
      // its alpha; otherwise they are limited to it. A source of 200 with alpha 255 at opacity 128
      // gives 100, and 50 on an opaque destination adds 25, which makes 125.
      for (int i = 0; i < 4 && a > 0; ++i) {
        result[i] =
            std::min(scaled(s[i], opacity.second), a) + scaled(std::min(d[i], d[3]), 255 - a);
      }
      return result;
    };
    EXPECT_TRUE(layer_blend_matches(rgb8, integer_layer_blend_for(rgb8.kind, Op::source_over),
                                    opacity.first, reference, pairs))
        << "opacity " << opacity.first;
  }
}

// The three kinds of arithmetic leave no gap between them.
TEST(Blends, ExistForEveryOperationOfEveryKind) {
  // Asks the common lookups rather than those of one arithmetic, so an operation that falls
  // between them shows up as an empty function.
  for (PixelKind kind : {rgb8.kind, rgb16.kind, cmyk8.kind, cmyk16.kind, PixelKind::RGB8g}) {
    const PixelLayout layout{kind};
    for (Op op = Op::copy; op <= Op::overprint; op = Op(int(op) + 1)) {
      // RGB8g lacks the operations strictly between exclusion and modulate, and overprint needs
      // DeviceN. The comparisons depend on the order of the enumerators, so moving one changes
      // what is expected here.
      const bool lacking = op == Op::none || (op == Op::overprint && !layout.device_n()) ||
                           (kind == PixelKind::RGB8g && op > Op::exclusion && op < Op::modulate);
      const Blend blend = blend_for(layout, op);
      EXPECT_EQ(!blend.solid, lacking) << name(layout, op);
      EXPECT_EQ(!blend.row, lacking) << name(layout, op);
      // For layers the limit is the same for all five kinds: what comes after vivid_light has no
      // layer blend, and RGB8g is no exception.
      EXPECT_EQ(!layer_blend_for(kind, op), op > Op::vivid_light) << name(layout, op);
    }
  }
}

}  // namespace
