/*
 * Checks the blends that work in linear light against slow scalar formulas. A reference decodes
 * bytes to a linear range of 0 to 8192, applies its formula one channel at a time and encodes the
 * result, while the harness runs the real blend over the same pairs of paint and destination.
 * Drawing operations go through draws, layers add an opacity, and coverage paint is blended over
 * premultiplied RGB8. The worked examples use fixed results instead of formulas. Solid paint keeps
 * tables in its BlendContext, so one test carries a single context through many runs.
 */
#include "pipeline/blend/linear/blends.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/color_conversion.h"
#include "tests/pipeline/blend_harness.h"

namespace {

using namespace blend_harness;

constexpr PixelLayout rgb8{PixelKind::RGB8}, rgb8g{PixelKind::RGB8g};
const ColorValueEncodingConverter& tables = g_ConvertColorValue;

constexpr BlendOp own_operations[] = {
    BlendOp::copy,      BlendOp::source_over,    BlendOp::screen,
    BlendOp::exclusion, BlendOp::modulate,       BlendOp::add_atop,
    BlendOp::tint,      BlendOp::destination_in, BlendOp::multiply_atop};

// The values index the tables directly, so p must hold bytes. Alpha has a table of its own and
// isn't decoded as light.
Pixel decode(const Pixel& p) {
  return {tables.encoded_to_linear[p[0]], tables.encoded_to_linear[p[1]],
          tables.encoded_to_linear[p[2]], tables.alpha_to_linear[p[3]]};
}

// The clamp keeps the table indices in range. Formulas do leave it: a full product rounds up to
// 8193, and paint above 8192 can make a term of exclusion negative.
Pixel encode(Pixel p) {
  for (int& value : p) value = std::clamp(value, 0, 8192);
  return {tables.linear_to_encoded[p[0]], tables.linear_to_encoded[p[1]],
          tables.linear_to_encoded[p[2]], tables.linear_to_alpha[p[3]]};
}

Reference always(Pixel result) {
  return [result](const Pixel&, const Pixel&) { return result; };
}

// Drawing.

Pixel reference(BlendOp op, const Pixel& paint, const Pixel& stored) {
  // One is added after the floor even when the product is exact, so p(0) is 1 and p(8192 * 8192)
  // is 8193. It has to be a floor, as integer division would round negative products towards zero.
  const auto p = [](int product) { return int(std::floor(product / 8192.0)) + 1; };
  Pixel result = decode(stored);
  const int a = paint[3], b = result[3];
  // These two replace the pixel without passing through p, so its extra one never enters.
  if (op == BlendOp::copy || (op == BlendOp::source_over && a == 8192)) return encode(paint);
  if (op == BlendOp::destination_in) {
    // The stored bytes come back as they are, so a pixel with colour but no alpha keeps that
    // colour.
    if (stored[3] == 0 || a == 8192) return stored;
  } else if (a == 0 && op != BlendOp::modulate && op != BlendOp::tint) {
    // Modulate and tint are excepted because paint without alpha still acts there: modulate
    // multiplies by it, and tint adds s * b whatever a is.
    return stored;
  }
  for (int i = 0; i < 4; ++i) {
    const int s = paint[i], d = result[i];
    // Needed twice, as screen itself and as the alpha of exclusion.
    const int screen = d + p((8192 - d) * s);
    int& r = result[i];
    switch (op) {
      case BlendOp::source_over: r = s + p(d * (8192 - a)); break;
      case BlendOp::screen: r = screen; break;
      case BlendOp::exclusion: r = i < 3 ? p((8192 - s) * d + (8192 - d) * s) : screen; break;
      case BlendOp::modulate: r = p(d * s); break;
      case BlendOp::add_atop: r = i < 3 ? d + p(s * b) : b; break;
      case BlendOp::tint: r = i < 3 ? p(d * a + s * b) : b; break;
      case BlendOp::destination_in: r = p(d * a); break;
      default: r = i < 3 ? p(d * (s + 8192 - a)) : b;
    }
  }
  return encode(result);
}

Color_scRGBA16 as_paint(const Pixel& p) {
  return {int16_t(p[0]), int16_t(p[1]), int16_t(p[2]), int16_t(p[3])};
}

// The harness deals in bytes, so its paint is decoded on the way in.
testing::AssertionResult draws(BlendOp op, const Reference& expected, const Pairs& pairs) {
  // One operation is tried in up to four ways: a row of decoded paint, stored bytes where such a
  // routine exists, and solid paint twice. The first failure is the one returned, since later
  // steps run only while result holds.
  const Blend blend = linear_blend_for(op);
  BlendContext context;
  const auto row = [&](void* dst, const void* bytes, int count) {
    std::vector<Color_scRGBA16> paint(count);
    for (int i = 0; i < count; ++i)
      paint[i] = tables.decode(static_cast<const Color_sRGBA8*>(bytes)[i]);
    blend.row(context, dst, paint.data(), count);
  };
  auto result = runs_match(rgb8g, Source::PaintRow, row, expected, pairs);
  const auto stored = [&](void* dst, const void* bytes, int count) {
    blend.stored.run(context, dst, bytes, count);
  };
  if (result && blend.stored.run)
    result = runs_match(rgb8g, Source::StoredRow, stored, expected, pairs);
  // The pixels drawn first go to a scratch row, so they advance the tables kept in context without
  // touching the row under test.
  for (const int drawn_before : {1, 2000}) {  // Without tables and with them.
    const auto solid = [&](void* dst, const void* bytes, int count) {
      const Color_scRGBA16 paint = tables.decode(*static_cast<const Color_sRGBA8*>(bytes));
      std::vector<Color_sRGBA8> elsewhere(drawn_before);
      blend.solid(context, elsewhere.data(), &paint, drawn_before);
      blend.solid(context, dst, &paint, count);
    };
    if (result) result = runs_match(rgb8g, Source::Solid, solid, expected, pairs);
  }
  return result;
}

TEST(LinearBlends, OnlyTheFormatsOwnOperationsExist) {
  // The range runs past both ends of the layer forms, 0 to 21, so numbers outside them must yield
  // no function.
  for (int number = -1; number <= 29; ++number) {
    const auto op = BlendOp(number);
    // No operation is listed twice, so the count is 0 or 1 and converts to a membership test.
    const bool own = std::count(std::begin(own_operations), std::end(own_operations), op);
    EXPECT_EQ(linear_blend_for(op).solid != nullptr, own) << number;
    EXPECT_EQ(linear_blend_for(op).row != nullptr, own) << number;
    EXPECT_EQ(linear_layer_blend_for(op) != nullptr, number >= 0 && number <= 21) << number;
  }
}

TEST(LinearBlends, MatchTheirFormulas) {
  const Pairs pairs = random_pairs(rgb8g, 30000);
  for (const BlendOp op : own_operations) {
    // Only the paint is decoded here, because reference takes paint in linear values but decodes
    // the destination itself.
    const auto expected = [&](const Pixel& s, const Pixel& d) {
      return reference(op, decode(s), d);
    };
    EXPECT_TRUE(draws(op, expected, pairs)) << int(op);
  }
}

// The byte 188 is half of the light (4120), and 137 a quarter (2049).
TEST(LinearBlends, WorkedExamples) {
  // Screen of 188 over 188, for example: both decode to 4120, p(4072 * 4120) is 2048, and the sum
  // 6168 encodes to 225.
  const struct {
    BlendOp op;
    Pixel paint, stored, result;
  } examples[] = {
      {BlendOp::copy, {1, 2, 3, 0}, {9, 9, 9, 9}, {1, 2, 3, 0}},
      // A half-covered white edge: no darker than either ground allows.
      {BlendOp::source_over, {188, 188, 188, 128}, {0, 0, 255, 255}, {188, 188, 255, 255}},
      {BlendOp::source_over, {0, 0, 0, 128}, {255, 255, 0, 255}, {187, 187, 0, 255}},
      {BlendOp::source_over, {50, 50, 50, 0}, {1, 2, 3, 4}, {1, 2, 3, 4}},
      {BlendOp::screen, {188, 0, 255, 255}, {188, 7, 7, 255}, {225, 7, 255, 255}},
      {BlendOp::exclusion, {255, 255, 0, 255}, {255, 137, 9, 255}, {0, 225, 9, 255}},
      {BlendOp::modulate, {188, 255, 0, 128}, {188, 1, 99, 255}, {138, 1, 0, 128}},
      {BlendOp::add_atop, {255, 137, 0, 255}, {255, 137, 5, 255}, {255, 188, 5, 255}},
      {BlendOp::tint, {255, 0, 0, 0}, {9, 99, 0, 128}, {188, 0, 0, 128}},
      {BlendOp::destination_in, {9, 9, 9, 128}, {255, 0, 0, 255}, {188, 0, 0, 128}},
      {BlendOp::destination_in, {9, 9, 9, 128}, {255, 7, 7, 0}, {255, 7, 7, 0}},
      {BlendOp::multiply_atop, {0, 188, 0, 128}, {255, 255, 0, 200}, {187, 255, 0, 200}},
  };
  for (const auto& e : examples)
    EXPECT_TRUE(draws(e.op, always(e.result), {{e.paint, e.stored}})) << int(e.op);
}

// One thing changes at a time, at any point of the tables' life. Tinted colours reach 16385.
TEST(LinearBlends, TablesFollowOperationAndPaint) {
  std::mt19937 random;
  // One context serves all the runs, so tables left from an earlier paint or operation would give
  // wrong pixels if they weren't renewed.
  BlendContext context;
  BlendOp op = BlendOp::source_over;
  Pixel paint = {0, 0, 0, 1};
  int runs_with_tables = 0;
  for (int run = 0; run < 1500; ++run) {
    // 0 to 3 change one channel of the paint and 4 picks an operation. The other seven values
    // change nothing, which gives the tables time to fill and be used.
    const int change = random() % 12;
    // Only colours may exceed 8192, and only in odd runs; alpha stays within 0 to 8192.
    if (change < 4) paint[change] = random() % (change < 3 && run % 2 ? 16386 : 8193);
    if (change == 4) op = own_operations[random() % std::size(own_operations)];

    Pairs pairs(1 + random() % 400);
    for (PixelPair& pair : pairs) pair.destination = random_pixel(rgb8g, false, random);
    // Both lambdas ignore the source and use paint directly, since bytes couldn't express colours
    // above 8192.
    pairs[0].source = {0, 0, 0, 0};
    const Color_scRGBA16 color = as_paint(paint);
    const auto solid = [&](void* dst, const void*, int count) {
      linear_blend_for(op).solid(context, dst, &color, count);
    };
    const auto expected = [&](const Pixel&, const Pixel& d) { return reference(op, paint, d); };
    ASSERT_TRUE(
        run_matches(rgb8g, Source::Solid, solid, expected, pairs.data(), int(pairs.size()), 8))
        << "operation " << int(op) << ", paint " << testing::PrintToString(paint);
    runs_with_tables += context.linear_cache.pixels_until_filled == 0;
  }
  // The two bounds prove that both ways of drawing were exercised: more than 100 runs ended with
  // filled tables, and more than 100 without.
  EXPECT_GT(runs_with_tables, 100);
  EXPECT_LT(runs_with_tables, 1400);
}

// Layers.

constexpr float K = 1.0f / 8192, K2 = 2 * K;
int rt(float x) { return int(double(x) + 0.5); }
int t2(float x, float y) { return int(double(x) + 0.5 + double(y)); }

// Takes linear values and may return more than 8192, which encode clamps. K is a power of two, so
// scaling by it is exact and only the other products round.
int layer_color(BlendOp form, int S, int D, int SA, int DA) {
  const float s = S, d = D, a = SA, b = DA;
  // Only burn, dodge and soft light limit a colour to its alpha; the other forms take it as it
  // comes.
  const float sc = std::min(s, a), dc = std::min(d, b);
  // The first term is the share of each colour that the other's alpha leaves alone, the second the
  // overlap of the alphas. With both opaque they are 0 and 8192.
  const float outside = d * ((8192 - a) * K) + s * ((8192 - b) * K), both = a * K * b;
  const float dark = d * K2 * s, light = both - (b - d) * K2 * (a - s);
  switch (form) {
    case BlendOp::copy: return S;
    case BlendOp::screen: return S + rt((8192 - s) * K * d);
    case BlendOp::exclusion: return S - rt(s * K2 * d) + D;
    case BlendOp::multiply: return S + t2((d - b) * (s * K), d * ((8192 - a) * K));
    case BlendOp::darken: return S - rt(std::max(s * (b * K), d * (a * K))) + D;
    case BlendOp::lighten: return S - rt(std::min(s * (b * K), d * (a * K))) + D;
    case BlendOp::difference: return S - rt(2 * std::min(s * (b * K), d * (a * K))) + D;
    // Overlay and hard light share both branches and differ only in whose colour picks one: the
    // destination's here, the layer's below.
    case BlendOp::overlay: return t2(outside, 2 * D <= DA ? dark : light);
    case BlendOp::hard_light: return t2(outside, 2 * S <= SA ? dark : light);
    case BlendOp::color_burn:
      // A zero colour can't be divided by, and adds nothing to the outside part.
      return rt(outside + (s > 0 ? std::max(0.0f, both - (b - dc) * (a * (a * K)) / s) : 0));
    case BlendOp::color_dodge:
      // A colour at or above its alpha would make the divisor zero or less, so it gives the full
      // overlap. Otherwise, with both opaque, 4120 over 2049 gives 8192 * 2049 / 4072, about 4122,
      // which encodes to 188.
      return t2(outside, sc < a ? std::min(both, a * (a * K) * dc / (a - sc)) : both);
    case BlendOp::soft_light: {
      // Returns early because m divides by the destination's alpha.
      if (DA == 0) return S + D;
      const float m = dc / b;
      const float f = 2 * s <= a   ? (1 - m) * dc
                      : 4 * dc > b ? std::sqrt(b * K * K * dc) * 8192 - dc
                                   : ((16 * m - 12) * m + 4) * dc - dc;
      return int((2 * s - a) * K * f + 0.5f - s * (b * K)) + S + D;
    }
    // Forms without a case, among the numbers up to 21, are expected to act as source over.
    default: return S + rt(d * ((8192 - a) * K));
  }
}

// Both formulas unite the alphas but round differently at a half. For 4096 and 1 the first gives
// 4096 - 1 + 1 = 4096, the second 4096 + 1 = 4097.
int layer_alpha(BlendOp form, int SA, int DA) {
  switch (form) {
    case BlendOp::copy: return SA;
    case BlendOp::exclusion:
    case BlendOp::darken:
    case BlendOp::lighten:
    case BlendOp::difference:
    case BlendOp::color_burn:
    case BlendOp::color_dodge:
    case BlendOp::soft_light: return SA - rt(SA * K * DA) + DA;
    default: return SA + rt(DA * ((8192 - SA) * K));
  }
}

Pixel layer_reference(BlendOp form, float opacity, const Pixel& layer, const Pixel& stored) {
  // The test is on the stored alpha byte, before opacity. An alpha that opacity scales down to 0
  // still goes through the formulas.
  if (layer[3] == 0 && form != BlendOp::copy) return stored;
  Pixel s = decode(layer), d = decode(stored);
  // Opacity becomes a 16-bit fraction and scales colour and alpha alike, after decoding. At 0.5
  // the factor is 32768 and 8192 becomes 4096.
  for (int& value : s) value = (value * int(opacity * 65536.0 + 0.5) + 32768) >> 16;
  for (int i = 0; i < 3; ++i) d[i] = layer_color(form, s[i], d[i], s[3], d[3]);
  // Alpha comes last, because the colours above need the destination's old alpha.
  d[3] = layer_alpha(form, s[3], d[3]);
  return encode(d);
}

TEST(LinearLayers, MatchTheirFormulas) {
  const Pairs pairs = random_pairs(rgb8g, 12000);
  for (int number = 0; number <= 21; ++number) {
    const auto form = BlendOp(number);
    // 0.99999 becomes the factor 65535, just short of full, and 0.0001 becomes 7, which leaves 1
    // of 8192.
    for (const float opacity : {1.0f, 0.99999f, 0.5f, 0.3f, 0.0001f}) {
      const auto expected = [&](const Pixel& s, const Pixel& d) {
        return layer_reference(form, opacity, s, d);
      };
      EXPECT_TRUE(
          layer_blend_matches(rgb8g, linear_layer_blend_for(form), opacity, expected, pairs))
          << "form " << number << " at " << opacity;
    }
  }
}

TEST(LinearLayers, NoOpacityChangesNothing) {
  const Pairs pairs = random_pairs(rgb8g, 2000);
  const auto unchanged = [](const Pixel&, const Pixel& d) { return d; };
  // Copy has no place in this loop: at opacity 0 its formula would clear the pixel.
  for (int form = 1; form <= 12; ++form)
    EXPECT_TRUE(
        layer_blend_matches(rgb8g, linear_layer_blend_for(BlendOp(form)), 0, unchanged, pairs))
        << form;
}

TEST(LinearLayers, WorkedExamples) {
  // In the multiply example 188 is 4120 on both sides, so the result is 4120 - 2047 = 2073, which
  // encodes to 138.
  const struct {
    BlendOp form;
    float opacity;
    Pixel layer, stored, result;
  } examples[] = {
      // A translucent white edge keeps its light, in the layer and under it.
      {BlendOp::copy, 1, {188, 188, 188, 128}, {9, 9, 9, 9}, {188, 188, 188, 128}},
      {BlendOp::source_over, 1, {188, 188, 188, 128}, {255, 0, 0, 255}, {255, 188, 188, 255}},
      {BlendOp::source_over, 1, {0, 0, 0, 1}, {188, 188, 188, 128}, {188, 188, 188, 128}},
      {BlendOp::copy, 0.5f, {255, 0, 0, 255}, {9, 9, 9, 9}, {188, 0, 0, 128}},
      {BlendOp::source_over, 0.5f, {255, 0, 0, 255}, {0, 255, 0, 255}, {188, 188, 0, 255}},
      {BlendOp::multiply, 1, {188, 255, 0, 255}, {188, 0, 99, 255}, {138, 0, 0, 255}},
      {BlendOp::difference, 1, {255, 77, 0, 255}, {137, 77, 9, 255}, {225, 0, 9, 255}},
      {BlendOp::color_dodge, 1, {188, 188, 0, 255}, {137, 255, 9, 255}, {188, 255, 9, 255}},
      // A result above 1.0.
      {BlendOp::lighten, 1, {255, 0, 0, 1}, {255, 0, 0, 1}, {255, 0, 0, 2}},
      // A colour far above its alpha isn't divided by that alpha.
      {BlendOp::soft_light, 1, {0, 255, 137, 255}, {137, 137, 137, 1}, {137, 255, 187, 255}},
  };
  for (const auto& e : examples) {
    const auto run = [&](void* dst, const void* src, int count) {
      BlendContext context{3, 0, e.opacity};
      linear_layer_blend_for(e.form)(context, dst, src, count);
    };
    EXPECT_TRUE(runs_match(rgb8g, Source::StoredRow, run, always(e.result), {{e.layer, e.stored}}))
        << int(e.form);
  }
}

// Coverage over 8-bit RGB.

Pixel coverage_reference(const Pixel& c, const Pixel& d) {
  const auto product8 = [](int x, int y) { return int(std::lround(x * y / 255.0)); };
  if (c[3] == 0) return d;
  if (c[3] == 255) return c;
  // Over a clear destination the paint is only premultiplied, in bytes and without decoding.
  if (d[3] == 0) return {product8(c[0], c[3]), product8(c[1], c[3]), product8(c[2], c[3]), c[3]};
  Pixel straight = d;
  // RGB8 is stored premultiplied, so the colour is divided by its alpha before it is decoded. The
  // limit keeps it within a byte: 128 at alpha 128 becomes 255.
  for (int i = 0; i < 3; ++i) straight[i] = int(std::min(d[i], d[3]) * (255.0f / d[3]) + 0.5f);
  const Pixel ls = decode(c), ld = decode(straight);
  // All four places start as the united alpha. The loop replaces the first three and divides by
  // the fourth, which isn't zero because clear paint has already returned.
  Pixel result(4, ls[3] + ld[3] - ((ld[3] * ls[3] + 4096) >> 13));
  for (int i = 0; i < 3; ++i) {
    const int pd = (ld[3] * ld[i] + 4096) >> 13;
    // Moves the premultiplied destination towards the straight paint by the paint's alpha, then
    // divides by the new alpha. The difference can be negative, and the shift then rounds it down.
    result[i] = int((pd + (((ls[i] - pd) * ls[3] + 4096) >> 13)) * (8192.0f / result[3]) + 0.5f);
  }
  result = encode(result);
  // Premultiplies after encoding, in bytes, as the destination is stored: 213 at alpha 192 becomes
  // 160.
  for (int i = 0; i < 3; ++i) result[i] = product8(result[i], result[3]);
  return result;
}

// The paint goes in as straight bytes, with the coverage already in its alpha.
testing::AssertionResult covers(const Reference& expected, const Pairs& pairs) {
  BlendContext context;
  const auto run = [&](void* dst, const void* paint, int count) {
    rgb8_blend_source_over_linear(context, dst, paint, count);
  };
  return runs_match(rgb8, Source::PaintRow, run, expected, pairs);
}

TEST(LinearCoverage, MatchesItsFormula) {
  EXPECT_TRUE(covers(coverage_reference, random_pairs(rgb8, 100000)));
}

TEST(LinearCoverage, WorkedExamples) {
  const Pixel half_blue = {255, 0, 0, 128};
  EXPECT_TRUE(covers(always({188, 187, 0, 255}), {{half_blue, {0, 255, 0, 255}}}));
  EXPECT_TRUE(covers(always({128, 0, 0, 128}), {{half_blue, {9, 9, 9, 0}}}));
  // Two thirds of the light are blue (213) and one third green (156), at alpha 192.
  EXPECT_TRUE(covers(always({160, 117, 0, 192}), {{half_blue, {0, 128, 0, 128}}}));
}

}  // namespace
