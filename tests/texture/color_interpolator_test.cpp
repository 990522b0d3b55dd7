// Vertex colours across a triangle.
#include "texture/color_interpolator.h"

#include <array>
#include <cmath>

#include "tests/texture/texel_kinds.h"

namespace texture_test {
namespace {

constexpr PointD corner[] = {{0, 0}, {1, 0}, {0, 1}};

template <class Color>
bool set_up(ColorInterpolator& interpolator, const PointD* points, const std::array<Color, 3>& c,
            bool premultiply = true) {
  EXPECT_EQ(interpolator.record_size(), int(sizeof(Color)));
  // Vertex colours are passed as three separate pointers. They lead to an array that is gone after
  // the call in these tests, so later fetches must not depend on it.
  const void* const colors[] = {&c[0], &c[1], &c[2]};
  return interpolator.SetupVertexColors(points, colors, premultiply);
}

TEST(ColorInterpolator, PlanesRunThroughTheVerticesAndSaturate) {
  ColorInterpolator rgb8({PixelKind::RGB8}, false), rgb16({PixelKind::RGB16}, false);
  set_up<Pixel_ARGB8>(rgb8, corner, {{{0, 100, 9, 255}, {10, 200, 4, 255}, {20, 100, 9, 255}}});
  EXPECT_TRUE(rgb8.draws_opaque());
  // Going right adds 10, 100 and -5, and going down adds 20 to the first value. At (1, 2) that
  // gives 50, 200 and 4. One pixel further, 300 is cut to 255 and -1 to 0.
  EXPECT_EQ(argb8.fetch(rgb8.GetFetchFunctions(), 1, 2, 2),
            (Values{50, 200, 4, 255, 60, 255, 0, 255}));

  const PointD points[] = {{10, 5}, {10, 9}, {14, 5}};
  set_up<Pixel_ARGB16>(rgb16, points, {{{0, 60000, 9, 65535}, {0, 0, 9, 65535}, {2, 65000, 0, 0}}},
                       false);
  EXPECT_FALSE(rgb16.draws_opaque());
  EXPECT_TRUE(rgb16.GetFetchFunctions().straight);
  // Column 11 is a quarter of the way to the third vertex: 0.5 rounds to 1, 6.75 to 7, and alpha
  // is three quarters of 65535. Column 18 is twice as far as that vertex, where 70000 saturates
  // and the negative values become 0.
  EXPECT_EQ(argb16.fetch(rgb16.GetFetchFunctions(), 11, 5, 1), (Values{1, 61250, 7, 49151}));
  EXPECT_EQ(argb16.fetch(rgb16.GetFetchFunctions(), 18, 5, 1), (Values{4, 65535, 0, 0}));
}

TEST(ColorInterpolator, EncodedColorsArePremultipliedAndMixedInLinearLight) {
  ColorInterpolator interpolator({PixelKind::RGB8g}, false);
  const PointD points[] = {{0, 0}, {2, 0}, {0, 2}};
  set_up<Color_sRGBA8>(interpolator, points, {{{255, 0, 0, 255}, {0, 255, 0, 51}, {0, 0, 0, 0}}});
  // Full scale is 8192 here. At x = -1 red and alpha would exceed it and are cut. At x = 1 the
  // values are halfway: green with alpha 51 is 0.2 * 8192 = 1638 once premultiplied, so 819
  // remains, and alpha is 4915.
  EXPECT_EQ(srgba8.fetch(interpolator.GetFetchFunctions(), -1, 0, 3),
            (Values{8192, 0, 0, 8192, 8192, 0, 0, 8192, 4096, 819, 0, 4915}));
}

TEST(ColorInterpolator, InksBecomePaperValuesBeforeTheyArePremultiplied) {
  ColorInterpolator inks8({PixelKind::DeviceN8, 6}, true), inks16({PixelKind::DeviceN16, 6}, false);
  const DeviceNColor8 process{{0, 255, 55, 155}, 51, 243};
  ASSERT_TRUE(set_up<DeviceNColor8>(inks8, corner, {process, process, process}));
  EXPECT_EQ(inks8.GetFetchFunctions().format, (PixelFormat{enumPixelFormat::ACMYK8, 243}));
  // Ink 55 becomes 255 - 55 = 200 and then, at alpha 51, a fifth of that: 40. In the other order
  // full ink would end as 204 and not 0.
  EXPECT_EQ(acmyk8.fetch(inks8.GetFetchFunctions(), 7, 7, 2),
            (Values{51, 0, 40, 20, 51, 51, 0, 40, 20, 51}));

  const DeviceNColor16 light{{0, 0, 0, 535}, 65535, 5}, faint{{0, 0, 0, 0}, 40000, 5};
  ASSERT_TRUE(set_up<DeviceNColor16>(inks16, corner, {light, faint, light}));
  EXPECT_EQ(inks16.GetFetchFunctions().format, (PixelFormat{enumPixelFormat::AT16, 5}));
  // The fourth ink gives 65535 - 535 = 65000 at the first vertex and 40000 at the second, after
  // premultiplying. The plane falls by 25000 per column, to 15000 and then below zero, where it is
  // cut.
  EXPECT_EQ(at16.fetch(inks16.GetFetchFunctions(), 0, 0, 4),
            (Values{65000, 65535, 40000, 40000, 15000, 14465, 0, 0}));
}

TEST(ColorInterpolator, RefusedSelectorsChangeNothing) {
  ColorInterpolator interpolator({PixelKind::DeviceN8, 6}, false);
  const auto ink = [](uint8_t selector) {
    // The selector is also used as the ink amount, so the fetched colour reveals which setup last
    // took effect.
    return DeviceNColor8{{0, 0, 0, selector}, 255, selector};
  };
  ASSERT_TRUE(set_up<DeviceNColor8>(interpolator, corner, {ink(3), ink(3), ink(3)}));
  // Refused are vertices that disagree, and the selectors 6, 239 and 240. This interpolator is
  // built with false; the next test builds one with true and has 240 accepted.
  for (auto [a, b, c] :
       {std::array{1, 1, 2}, {1, 2, 1}, {6, 6, 6}, {239, 239, 239}, {240, 240, 240}})
    EXPECT_FALSE(set_up<DeviceNColor8>(interpolator, corner, {ink(a), ink(b), ink(c)}));
  EXPECT_EQ(interpolator.GetFetchFunctions().format.selector, 3);
  // Still 255 - 3, so a refused setup replaced neither the format nor the colour planes.
  EXPECT_EQ(at8.fetch(interpolator.GetFetchFunctions(), 0, 0, 1), (Values{252, 255}));
}

TEST(ColorInterpolator, OpaqueColorsStayOpaqueOnAnyTriangle) {
  ColorInterpolator interpolator({PixelKind::DeviceN8, 4}, true);
  const DeviceNColor8 clear{{}, 0, 240}, dark{{9, 9, 9, 255}, 255, 240}, bare{{}, 255, 240};
  // These heights make the triangle flat, nearly flat, enormous or not a number, so dividing by
  // its area may give infinity or NaN.
  for (double y : {0.0, 1e-300, 1e300, double(INFINITY), double(NAN)}) {
    // A transparent setup goes first, so alpha left over from it would show up as 0 in the fetch
    // below.
    set_up<DeviceNColor8>(interpolator, corner, {clear, clear, clear});
    const PointD points[] = {{0, 0}, {4, 0}, {2, y}};
    ASSERT_TRUE(set_up<DeviceNColor8>(interpolator, points, {bare, bare, dark}));
    EXPECT_TRUE(interpolator.draws_opaque());
    // The fifth value is alpha. It is equal at the three vertices and must stay 255, even where
    // the ink's slope has no usable value.
    EXPECT_EQ(acmyk8.fetch(interpolator.GetFetchFunctions(), 1, 1, 1)[4], 255) << y;
  }
}

}  // namespace
}  // namespace texture_test
