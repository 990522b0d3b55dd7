// The single-precision blends: bit for bit against the scalar steps, and within rounding of the
// textbook's blend functions in double precision.
#include "pipeline/blend/float/blends.h"

#include <optional>

#include "tests/pipeline/blend_harness.h"
#include "tests/pipeline/float_reference.h"

namespace {

using namespace blend_harness;
using float_reference::Blender;
using std::max;
using std::min;

// Layouts with more than four colorants reach the branch in which colorants from the fifth on take
// source_over instead of the operation. A new layout here is run through the drawing, layer and
// textbook tests alike.
constexpr PixelLayout layouts[] = {{PixelKind::RGB8, 3},      {PixelKind::RGB16, 3},
                                   {PixelKind::DeviceN8, 4},  {PixelKind::DeviceN8, 7},
                                   {PixelKind::DeviceN8, 31}, {PixelKind::DeviceN16, 4},
                                   {PixelKind::DeviceN16, 5}, {PixelKind::DeviceN16, 31}};

// The range test relies on the order of the BlendOp enumerators: an operation inserted between
// color_burn and saturation counts as dividing. vivid_light lies outside that range and has to be
// named.
bool divides(BlendOp op) {
  return (op >= BlendOp::color_burn && op <= BlendOp::saturation) || op == BlendOp::vivid_light;
}

// With 16-bit channels the whole range from source_over to vivid_light is expected in floating
// point; with 8-bit channels just the operations that divide, since the others are drawn with
// integers.
bool has_blend(PixelLayout layout, BlendOp op) { return layout.channel_size() == 2 || divides(op); }

// Layers have a float blend even for 8-bit operations that don't divide, except source_over on
// RGB8.
bool has_layer_blend(PixelLayout layout, BlendOp op) {
  return layout.kind != PixelKind::RGB8 || op != BlendOp::source_over;
}

// Walks the enumerators by number, so those from source_over to vivid_light must stay contiguous.
// A check that returns early, or stops at a failed ASSERT, ends that operation alone and the walk
// goes on.
template <class Check>
void for_each_operation(PixelLayout layout, Check check) {
  for (int op = int(BlendOp::source_over); op <= int(BlendOp::vivid_light); ++op) {
    SCOPED_TRACE(testing::Message() << "kind " << int(layout.kind) << ", " << layout.colorants
                                    << " colorants, operation " << op);
    check(BlendOp(op));
  }
}

// A wrong order of steps shows in about one of a thousand 16-bit values, and seldom at the marks.
Pairs test_pairs(PixelLayout layout) {
  Pairs pairs = random_pairs(layout, 2 * pairs_for_all_runs);
  // Ten thousand more pairs give a fault that shows in one of a thousand values about ten chances;
  // they are kept to 16-bit layouts of at most five colorants.
  if (layout.channel_size() == 1 || layout.colorants > 5) return pairs;
  // The default seed gives the same pixels in each run, so a failure can be repeated.
  std::mt19937 random;
  const auto any_pixel = [&] {
    Pixel pixel(layout.channels(), int(random() % 65536));
    // Colours are drawn from 0 to alpha inclusive. The + 1 also keeps the modulus from being zero
    // when alpha is 0.
    for (int i = 0; i < layout.colorants; ++i) pixel[i] = int(random() % (pixel.back() + 1));
    return pixel;
  };
  for (int i = 0; i < 10000; ++i) pairs.push_back({any_pixel(), any_pixel()});
  return pairs;
}

// Compares drawing with a Blender whose layer flag stays false and whose opacity stays 1. The
// reference has to group its float operations as the blend does, because regrouping can change the
// last bit.
TEST(FloatBlends, DrawingKeepsItsOrderOfSteps) {
  for (PixelLayout layout : layouts) {
    const Pairs pairs = test_pairs(layout);
    for_each_operation(layout, [&](BlendOp op) {
      if (!has_blend(layout, op)) return;
      const Blend blend = float_blend_for(layout.kind, op);
      EXPECT_TRUE(blend_matches(layout, blend, Blender{layout, op}, pairs));
    });
  }
}

TEST(FloatBlends, LayersKeepTheirOrderOfSteps) {
  for (PixelLayout layout : layouts) {
    // The long list is used for one opacity and 200 pairs for each of the others, which bounds the
    // running time.
    const Pairs many = test_pairs(layout), few = random_pairs(layout, 200);
    for_each_operation(layout, [&](BlendOp op) {
      if (!has_layer_blend(layout, op)) return;
      const BlendFn blend = float_layer_blend_for(layout.kind, op);
      // 1e-42f is below the smallest normal float. Even an alpha of 65535 scaled by it stays far
      // under the 1e-9 floor in Blender::mixed, so that floor is tested apart from an exact zero.
      for (float opacity : {0.7f, 1.0f, 0.5f, 0.003f, 1e-42f, 0.0f}) {
        EXPECT_TRUE(layer_blend_matches(layout, blend, opacity, Blender{layout, op, true, opacity},
                                        opacity == 0.7f ? many : few))
            << "opacity " << opacity;
      }
    });
  }
}

// A lookup answers with an empty function for what it doesn't handle, and callers depend on that
// to tell whether a blend exists. The value cast from -1 must be turned down like the named
// operations.
TEST(FloatBlends, LeaveTheRestToOthers) {
  for (BlendOp op : {BlendOp::copy, BlendOp::modulate, BlendOp::overprint, BlendOp(-1)}) {
    EXPECT_FALSE(float_blend_for(PixelKind::DeviceN16, op).row);
    EXPECT_FALSE(float_layer_blend_for(PixelKind::DeviceN16, op));
  }
  // These agree with has_blend and has_layer_blend: multiply doesn't divide, so 8-bit drawing has
  // no float version, and RGB8 source_over has none for layers.
  EXPECT_FALSE(float_blend_for(PixelKind::RGB8, BlendOp::multiply).row);
  EXPECT_FALSE(float_blend_for(PixelKind::RGB8g, BlendOp::hue).row);
  EXPECT_FALSE(float_layer_blend_for(PixelKind::RGB8, BlendOp::source_over));
  EXPECT_FALSE(float_layer_blend_for(PixelKind::RGB8g, BlendOp::hue));
}

// One pixel, as a layer if it has an opacity or there is no blend for paint.
Pixel blended(PixelLayout layout, BlendOp op, const PixelPair& pair, std::optional<float> opacity) {
  // RGB8 source_over has neither a float drawing blend nor a float layer blend, so a caller must
  // rule it out with has_layer_blend before it gets here; otherwise an empty function would be
  // called.
  const bool layer = opacity || !has_blend(layout, op);
  AnyPixel source, destination;
  // Drawing takes its source in the Paint form and a layer in the Stored form, so the form must
  // follow the same choice as the function below. The destination is Stored in both cases.
  pack(layout, layer ? Form::Stored : Form::Paint, pair.source, source.bytes);
  pack(layout, Form::Stored, pair.destination, destination.bytes);
  BlendContext context{layout.colorants, 0, opacity.value_or(1)};
  const BlendFn blend =
      layer ? float_layer_blend_for(layout.kind, op) : float_blend_for(layout.kind, op).solid;
  blend(context, &destination, &source, 1);
  return unpack(layout, Form::Stored, destination.bytes);
}

// Takes straight colours from 0 to 1, though color_burn and soft_light may be given a cs above 1.
// The linear operations can leave that range, as linear_burn of 0.2 and 0.3 gives -0.5;
// near_textbook clamps after compositing, not here.
double textbook(BlendOp op, double cs, double cd) {
  // Stretches each half of cs to the full range: 0.25 becomes 0.5 for the dark operation, and 0.75
  // becomes 0.5 for the light one. For hard_light on cd = 0.5 that gives 0.25 and 0.75.
  const auto halves = [&](BlendOp dark, BlendOp light) {
    return cs <= 0.5 ? textbook(dark, 2 * cs, cd) : textbook(light, 2 * cs - 1, cd);
  };
  switch (op) {
    case BlendOp::screen: return cs + cd - cs * cd;
    case BlendOp::exclusion: return cs + cd - 2 * cs * cd;
    case BlendOp::multiply: return cs * cd;
    case BlendOp::darken: return min(cs, cd);
    case BlendOp::lighten: return max(cs, cd);
    case BlendOp::difference: return std::abs(cs - cd);
    case BlendOp::overlay: return textbook(BlendOp::hard_light, cd, cs);
    case BlendOp::hard_light: return halves(BlendOp::multiply, BlendOp::screen);
    // The order of the tests settles the corner where both limits meet: a white destination stays
    // white even under a black source. The test for cs == 0 then keeps the division from a zero
    // divisor.
    case BlendOp::color_burn: return cd == 1 ? 1 : cs == 0 ? 0 : 1 - min(1.0, (1 - cd) / cs);
    // Mirrors color_burn: a black destination stays black even under white, and cs == 1 is caught
    // before 1 - cs would divide by zero.
    case BlendOp::color_dodge: return cd == 0 ? 0 : cs == 1 ? 1 : min(1.0, cd / (1 - cs));
    case BlendOp::soft_light:
      if (cs <= 0.5) return cd - (1 - 2 * cs) * cd * (1 - cd);
      return cd + (2 * cs - 1) * ((cd <= 0.25 ? ((16 * cd - 12) * cd + 4) * cd : sqrt(cd)) - cd);
    case BlendOp::linear_burn: return cs + cd - 1;
    case BlendOp::linear_dodge: return cs + cd;
    case BlendOp::linear_light: return halves(BlendOp::linear_burn, BlendOp::linear_dodge);
    case BlendOp::pin_light: return halves(BlendOp::darken, BlendOp::lighten);
    case BlendOp::vivid_light: return halves(BlendOp::color_burn, BlendOp::color_dodge);
    default: return cs;
  }
}

// Straight colours in the order red, green, blue, whatever the order in the pixel; near_textbook
// converts with place.
struct Rgb {
  double c[3];

  double low() const { return min({c[0], c[1], c[2]}); }
  double high() const { return max({c[0], c[1], c[2]}); }
  double sat() const { return high() - low(); }
  double lum() const { return 0.3 * c[0] + 0.59 * c[1] + 0.11 * c[2]; }

  // Scales the distances from one value and moves that value to another. set_sat and set_lum are
  // both built from this map.
  Rgb mapped(double from, double factor, double to) const {
    return {
        {(c[0] - from) * factor + to, (c[1] - from) * factor + to, (c[2] - from) * factor + to}};
  }
  // Moves the lowest channel to 0 and the highest to s: {0.2, 0.4, 0.6} with s = 0.2 becomes {0,
  // 0.1, 0.2}. A grey has no spread to divide by and becomes black.
  Rgb set_sat(double s) const { return mapped(low(), sat() > 0 ? s / sat() : 0, 0); }
  // Shifts all channels equally, then pulls them towards l if one has left the range. {0, 0, 1}
  // set to 0.5 shifts to {0.39, 0.39, 1.39} and is pulled back to about {0.438, 0.438, 1}, still
  // of luminosity 0.5. One correction is enough, because the shift keeps the spread, which is at
  // most 1 for valid colours.
  Rgb set_lum(double l) const {
    const Rgb r = mapped(lum(), 1, l);
    if (r.low() < 0) return r.mapped(l, l / (l - r.low()), l);
    return r.high() > 1 ? r.mapped(l, (1 - l) / (r.high() - l), l) : r;
  }
};

// Expects a non-separable operation; whatever isn't luminosity, color or hue is computed as
// saturation. Saturation has to be set before luminosity, since set_sat changes the luminosity.
Rgb textbook(BlendOp op, Rgb cs, Rgb cd) {
  if (op == BlendOp::luminosity) return cd.set_lum(cs.lum());
  if (op == BlendOp::color) return cs.set_lum(cd.lum());
  return (op == BlendOp::hue ? cs.set_sat(cd.sat()) : cd.set_sat(cs.sat())).set_lum(cd.lum());
}

// A colour above its alpha is 1.
double straight(const Pixel& p, int i) { return p.back() ? min(1.0, 1.0 * p[i] / p.back()) : 0; }

testing::AssertionResult near_textbook(PixelLayout layout, BlendOp op, const PixelPair& pair,
                                       float opacity) {
  const Pixel &s = pair.source, &d = pair.destination;
  // RGB pixels hold blue first, so channels 0 and 2 change places. The map is its own inverse and
  // serves for reading colours and for picking the result.
  const auto place = [&](int i) { return layout.device_n() ? i : 2 - i; };
  const auto rgb = [&](const Pixel& p) {
    return Rgb{{straight(p, place(0)), straight(p, place(1)), straight(p, place(2))}};
  };
  const auto blend_function = [&](int i) {
    const double cs = straight(s, i), cd = straight(d, i);
    const bool has_no_pole = op == BlendOp::color_burn || op == BlendOp::soft_light;
    // These two use a source colour above its alpha without a limit. With 65535 over an alpha of
    // 32768, cs is about 2, and color_burn on cd = 0.305 gives about 0.65 rather than the 0.305 of
    // cs = 1.
    if (has_no_pole && s.back()) return textbook(op, 1.0 * s[i] / s.back(), cd);
    if (!float_reference::non_separable(op)) return textbook(op, cs, cd);
    // The fourth colorant takes no part in the three-channel formulas: it comes from the source
    // for luminosity and from the destination otherwise.
    if (i == 3) return op == BlendOp::luminosity ? cs : cd;
    return textbook(op, rgb(s), rgb(d)).c[place(i)];
  };

  // The hue of a near grey is ill-conditioned: single precision knows it only roughly.
  const double M = maximum(layout), sat = rgb(op == BlendOp::hue ? s : d).sat();
  const bool stretched = (op == BlendOp::hue || op == BlendOp::saturation) && sat > 0;
  // Half a unit for the final rounding, plus the float error. For 16 bits that is about 0.57; at a
  // saturation of 0.001, set_sat magnifies the error a thousandfold and the bound grows to about
  // 66.
  const double tolerance = 0.5 + M * 1e-6 * (stretched ? 1 / sat : 1);

  const double a = s.back() * opacity / M, b = d.back() / M, alpha = (a + b - a * b) * M;
  const double most = float_reference::cut_at_alpha(op, layout) ? alpha : M;
  const auto color = [&](int i) {
    const double over = s[i] * opacity + d[i] * (1 - a);
    if (i >= 4 && float_reference::process_only(op)) return over;
    // Premultiplied compositing: s(1 - b) + d(1 - a) + a * b * B, with the source's part already
    // contained in over.
    return over - s[i] * opacity * b + a * b * M * blend_function(i);
  };
  // Opacity 1 asks for drawing and anything else for a layer, so one check covers both families of
  // functions.
  const Pixel actual =
      blended(layout, op, pair, opacity == 1 ? std::nullopt : std::optional(opacity));
  for (int i = 0; i < layout.channels(); ++i) {
    const double expected = i == layout.colorants ? alpha : std::clamp(color(i), 0.0, most);
    if (std::abs(actual[i] - expected) <= tolerance) continue;
    return testing::AssertionFailure()
           << testing::PrintToString(s) << " at " << opacity << " on " << testing::PrintToString(d)
           << " gave " << actual[i] << " in channel " << i << ", not " << expected;
  }
  return testing::AssertionSuccess();
}

TEST(FloatBlends, AgreeWithTheTextbookAlsoWhereColorsExceedTheirAlpha) {
  for (PixelLayout layout : layouts) {
    const int count = 6000 / layout.channels();
    const Pairs valid = random_pairs(layout, count, true), any = random_pairs(layout, count);
    for_each_operation(layout, [&](BlendOp op) {
      if (!has_layer_blend(layout, op)) return;
      // The operations that divide limit destination colours to their alpha, as straight does. The
      // others, such as multiply, use them as they are and would differ from the textbook on such
      // pixels.
      for (const PixelPair& pair : divides(op) ? any : valid) {
        if (op == BlendOp::soft_light && pair.source.back() == 0) continue;  // cs is infinite.
        ASSERT_TRUE(near_textbook(layout, op, pair, 1));
        ASSERT_TRUE(near_textbook(layout, op, pair, 0.25f));
      }
    });
  }
}

TEST(FloatBlends, KnownPixels) {
  using Op = BlendOp;
  constexpr PixelKind rgb8 = PixelKind::RGB8, rgb16 = PixelKind::RGB16, n16 = PixelKind::DeviceN16;
  constexpr int M = 65535;
  // Without layer_opacity a case is drawn if the operation has a drawing blend, so the same pixels
  // may give another last bit once an opacity of 1 is set.
  const struct {
    PixelKind kind;
    BlendOp op;
    std::vector<int> s, d, result;
    std::optional<float> layer_opacity{};
  } cases[] = {
      {rgb8, Op::color_burn, {200, 100, 50, 255}, {32, 64, 100, 128}, {105, 50, 25, 255}},
      {rgb8, Op::color_dodge, {200, 100, 50, 255}, {32, 64, 100, 128}, {228, 155, 149, 255}},
      {rgb8, Op::soft_light, {255, 255, 255, 255}, {16, 80, 10, 80}, {211, 255, 202, 255}},
      {rgb8, Op::vivid_light, {0, 255, 127, 255}, {255, 0, 100, 255}, {255, 0, 99, 255}},
      {rgb8, Op::color, {0, 128, 0, 128}, {0, 0, 255, 255}, {0, 65, 127, 255}},
      // The last bit.
      {rgb16, Op::multiply, {0, 0, 0, 65390}, {0, 0, 0, 40000}, {0, 0, 0, 65478}},
      {rgb16, Op::overlay, {0, 0, 0, 47811}, {0, 0, 0, 46746}, {0, 0, 0, 60454}},
      {rgb16, Op::color_burn, {0, 0, 0, 47811}, {0, 0, 0, 46746}, {0, 0, 0, 60453}},
      {rgb16, Op::hue, {0, 0, 0, 36295}, {0, 0, 0, 52140}, {0, 0, 0, 59558}},
      {rgb16, Op::linear_dodge, {0, 0, 0, 29303}, {0, 0, 0, 30001}, {0, 0, 0, 45889}},
      {rgb16, Op::linear_light, {0, 0, 0, 29303}, {0, 0, 0, 30001}, {0, 0, 0, 45890}},
      {rgb16, Op::pin_light, {0, 0, 0, 30001}, {0, 0, 0, 29303}, {0, 0, 0, 45890}},
      {rgb16, Op::color_dodge, {32768, 0, 0, M}, {16384, 0, 0, M}, {32768, 0, 0, M}},
      {rgb16, Op::vivid_light, {65534, 1, 0, M}, {1, 65534, M, M}, {32767, 32767, M, M}},
      {rgb16, Op::luminosity, {0, 0, M, M}, {32768, 32768, 32768, M}, {19661, 19661, 19660, M}},
      {n16, Op::overlay, {1060, 0, 0, 0, 41186}, {25086, 0, 0, 0, 50172}, {10381, 0, 0, 0, 59827}},
      {n16,
       Op::source_over,
       {0, 0, 0, 0, 42739, 60671},
       {0, 0, 0, 0, 39767, M},
       {0, 0, 0, 0, 45691, M}},
      {n16,
       Op::exclusion,
       {0, 0, 0, 0, 42739, 60671},
       {0, 0, 0, 0, 39767, M},
       {0, 0, 0, 0, 45690, M}},
      {n16,
       Op::hue,
       {40000, 10000, 20000, 5000, 7000, 50000},
       {30000, 30000, 10000, 20000, 15000, 60000},
       {41822, 24029, 25219, 20422, 10556, 64223}},
      // The hue of a near grey hangs on the last bit of its straight colours.
      {rgb16,
       Op::hue,
       {14644, 14643, 14646, 29288},
       {13566, 27132, 4624, 54264},
       {18429, 22579, 20190, 59301},
       1},
      // Paint above its alpha goes into these as it is.
      {rgb16, Op::color_burn, {M, M, M, 32768}, {20000, 20000, 20000, M}, {31384, 31384, 31384, M}},
      {rgb16, Op::soft_light, {M, M, M, 32768}, {20000, 20000, 20000, M}, {44305, 44305, 44305, M}},
      // A destination above its alpha burns like white, and paint that isn't there leaves it alone.
      {rgb8, Op::color_burn, {0, 0, 0, 255}, {200, 50, 100, 100}, {100, 0, 100, 255}},
      {rgb16, Op::color_dodge, {0, 0, 0, 0}, {1000, 2000, 3000, 1500}, {1000, 2000, 3000, 1500}},
  };
  for (const auto& c : cases) {
    // The number of colorants follows from the source: six values make a pixel of five colorants
    // and an alpha.
    const PixelLayout layout{c.kind, int(c.s.size()) - 1};
    const Pixel r = blended(layout, c.op, {{c.s.begin(), c.s.end()}, {c.d.begin(), c.d.end()}},
                            c.layer_opacity);
    EXPECT_EQ(std::vector<int>(r.begin(), r.end()), c.result) << "operation " << int(c.op);
  }
}

}  // namespace
