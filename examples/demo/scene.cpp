// The scene from back to front. In space x runs to the right, y down and z away from the viewer.
#include "scene.h"

#include <cmath>
#include <random>

#define STB_PERLIN_IMPLEMENTATION
#include <stb/stb_perlin.h>

namespace {

using namespace palette;

constexpr PointD sun{104, 96}, planet{690, 222}, moon{868, 392}, comet{888, 82};
constexpr double planet_radius = 132, moon_radius = 38;
constexpr double ring_radius = 2.1;          // In planet radii.
constexpr double pitch = 0.36, roll = 0.26;  // Of the planet's axis: towards us, and to the right.

// Smooth, from about -1 to 1.
double noise(double x, double y, double z = 0.5) {
  return stb_perlin_fbm_noise3(float(x), float(y), float(z), 2, 0.55f, 5);
}

// From 0 at `from` to 1 at `to`.
double ramp(double value, double from, double to) {
  // `from` may be the larger, for a ramp towards lower values: ramp(band, 0, -0.55) gives 0.5 at
  // -0.275. The two must differ, or this divides by zero.
  return std::clamp((value - from) / (to - from), 0.0, 1.0);
}

// u runs once around the equator, the near side first; v from pole to pole.
QelPointZ on_sphere(double u, double v) {
  // From 0 to 0.5, u crosses the near side from left to right: u = 0.25, v = 0.5 gives {0, 0, -1},
  // the point nearest the viewer. v = 0 is the top.
  const double across = std::sin(pi * v);
  return {-across * std::cos(2 * pi * u), -std::cos(pi * v), -across * std::sin(2 * pi * u)};
}

// From the planet's own space, where its radius is 1, to pixels and depth.
QelPointZ project(QelPointZ p) {
  // Pitch about the x axis comes first, then roll in the plane of the picture, with no
  // perspective. The centre has depth 32768 and greater is farther: the ring's corners, at z =
  // -2.1 and 2.1, come to about 16668 and 48868.
  const double y = p.y * std::cos(pitch) - p.z * std::sin(pitch);
  const double z = p.y * std::sin(pitch) + p.z * std::cos(pitch);
  return {planet.x + planet_radius * (p.x * std::cos(roll) - y * std::sin(roll)),
          planet.y + planet_radius * (p.x * std::sin(roll) + y * std::cos(roll)), 32768 + 8192 * z};
}

LayerEffect effect(LayerEffectType type, float amount) {
  LayerEffect made;
  made.type = type;
  made.amount = amount;
  return made;
}

void draw_sky(Image& image) {
  std::vector<Color> glow;
  for (int step = 0; step < 100; ++step) {
    // The blue fades to 37% of its weight in 34 steps and the orange in 6, which gives a small
    // warm core in a wide blue halo.
    const Color blue = mix(rgb(0x0d1224), rgb(0x3b64b8), std::exp(-step / 34.0));
    glow.push_back(mix(blue, rgb(0xffa858), std::exp(-step / 6.0)));
  }
  // The scene's farthest corner is about 1027 pixels from the sun, so the ramp reaches past it.
  image.set_radial_gradient(sun, 1050, glow);
  image->FillRectangle(image.bounds());

  // The fixed seed gives the same stars on each run. Plain division does so with any standard
  // library, while the results of the standard distributions may differ between them.
  std::minstd_rand numbers(7);
  const auto random = [&] { return numbers() / double(numbers.max()); };
  for (int star = 0; star < 200; ++star) {
    const PointD place{random() * scene_size.x, random() * scene_size.y};
    // The fourth power keeps most stars faint: 0.5 becomes 0.06.
    const double brightness = std::pow(random(), 4);
    image.set_color(with_alpha(white, 0.25 + 0.6 * brightness));
    image->FillCircle(place, float(0.6 + 0.8 * brightness));
  }
}

void draw_sun(Image& image) {
  Image layer(scene_size, rgb8_level0);
  layer.set_color(white);
  layer->FillCircle(sun, 17);
  LayerEffect bloom = effect(LayerEffectType::Bloom, 0.1f);
  bloom.bloom = {2.0f, 0.3f};  // Intensity and threshold.
  image.draw_layer(layer, {}, {effect(LayerEffectType::GaussianBlur, 2), bloom});
}

void draw_comet(Image& image) {
  Image layer(scene_size, rgb8_level0);
  const PointD tail[] = {comet, comet + PointD{136, -50}, comet + PointD{144, -20}};
  layer->FillShadedTriangles(
      tail, layer.records({ice, with_alpha(ice, 0), with_alpha(ice, 0)}).data(), 3);
  layer.set_color(white);
  layer->FillCircle(comet, 6);
  image.draw_layer(layer, {}, {effect(LayerEffectType::GaussianBlur, 3)});
}

// Wide lines, as overlapping quadrilaterals and discs. The group paints each sample only once.
void draw_orbits(Image& image) {
  constexpr int steps = 120;
  constexpr double half_width = 5;
  struct Ellipse {
    PointD centre;
    double x_radius, y_radius, angle;
  };
  image.set_color(with_alpha(ice, 0.17));
  // The colour is translucent, so without the group the overlaps at the joints would show as
  // stronger spots. Both ellipses are in one group, so their crossings stay even too.
  image->BeginOverlapFreeGroup();
  for (const Ellipse orbit : {Ellipse{planet, 346, 142, roll}, Ellipse{sun, 600, 470, 0.2}}) {
    const auto at = [&](int step) {
      const double turn = 2 * pi * step / steps;
      return PointD{orbit.x_radius * std::cos(turn), orbit.y_radius * std::sin(turn)};
    };
    image->TranslateTransform(orbit.centre.x, orbit.centre.y);
    image->RotateTransform(orbit.angle);
    for (int step = 0; step < steps; ++step) {
      const PointD from = at(step), to = at(step + 1), along = to - from;
      // At right angles to the segment and 5 long: for along = {3, 4} it is {-4, 3}.
      const PointD side = PointD{-along.y, along.x} * (half_width / std::hypot(along.x, along.y));
      const PointD corners[] = {from + side, to + side, to - side, from - side};
      image->FillConvexPolygon(corners, 4);
      // The disc fills the wedge that two quadrilaterals leave open on the outside of a bend.
      image->FillCircle(to, half_width);
    }
    image->ResetTransform();
  }
  image->EndOverlapFreeGroup();
}

// Bands of latitude, a little stirred.
Color cloud_color(double u, double v) {
  const QelPointZ p = on_sphere(u, v);
  // The noise is taken at the point on the sphere and not at (u, v), so the texture's edges at u =
  // 0 and u = 1 match.
  const double latitude = v + 0.016 * noise(3 * p.x, 7 * p.y, 3 * p.z);
  const double band = noise(0.3, 9 * latitude);
  return band > 0 ? mix(rgb(0xf09a62), rgb(0xffeccb), ramp(band, 0, 0.45))
                  : mix(rgb(0xf09a62), rgb(0xb8402f), ramp(band, 0, -0.55));
}

void draw_planet(Image& image) {
  constexpr int columns = 96, rows = 48;
  // Static, so the noise is worked out on the first call and later scenes reuse the texture.
  static const Image clouds({512, 320}, cloud_color);
  image.set_texture(clouds);
  for (int row = 0; row < rows; ++row) {
    std::vector<QelPointZ> strip;
    std::vector<float> uv;
    // The last column, at u = 1, lies on the first, so the strip closes. The far half is drawn
    // too, and the depth test hides it.
    for (int column = 0; column <= columns; ++column) {
      for (int edge : {row, row + 1}) {
        const float u = float(column) / columns, v = float(edge) / rows;
        strip.push_back(project(on_sphere(u, v)));
        uv.insert(uv.end(), {u, v});
      }
    }
    image->FillTexturedTriangleStrip(strip.data(), uv.data(), uint32_t(strip.size()));
  }

  // Textured triangles take no light, so night falls in a second pass, which leaves depth alone.
  const auto shade = [](double alpha) { return with_alpha(rgb(0x0a0f26), alpha); };
  // The centre lies 0.72 radii from the planet's, up and to the left, where the sun is. The far
  // edge is thus 1.72 radii away, about where the ramp ends.
  image.set_radial_gradient(planet + PointD{-0.62, -0.36} * planet_radius, 1.7 * planet_radius,
                            {shade(0), shade(0), shade(0.06), shade(0.2), shade(0.45), shade(0.75),
                             shade(0.9), shade(0.94)});
  // draw_ring is tested against the sphere's depths, so they must outlast this flat circle.
  image->SetDepthWrite(false);
  image->FillCircle(planet, planet_radius);
  image->SetDepthWrite(true);
}

// Bands of dust with one gap, and the planet's shadow on the side away from the sun.
Color ring_color(double u, double v) {
  const double x = (2 * u - 1) * ring_radius, z = (2 * v - 1) * ring_radius, r = std::hypot(x, z);
  // The second ramp falls to 0 at 2.1, which cuts the square down to a disc. The first factor is
  // 0.14 inside 1.3 and 0.74 from 1.42 on.
  const double density =
      (0.14 + 0.6 * ramp(r, 1.3, 1.42)) * ramp(r, ring_radius, ring_radius - 0.03);
  const double gap = ramp(std::abs(r - 1.86), 0.02, 0.04);
  // The first factor picks the side away from the sun, along {1, 0.5}. The second limits the
  // width: it reaches 0 at 1.08, which is 1.08 / 1.118 = 0.97 planet radii from that axis.
  const double shadow = ramp(x + 0.5 * z, 0, 0.3) * ramp(std::abs(z - 0.5 * x), 1.08, 0.9);
  const Color lit = mix(sand, ice, ramp(r, 1.5, 2.2));
  return with_alpha(mix(lit, rgb(0x111936), 0.85 * shadow),
                    density * gap * (1 + 0.6 * noise(9 * r, 0.3)));
}

// One square right through the planet. The depth test decides what is seen of it.
void draw_ring(Image& image) {
  constexpr double r = ring_radius;
  const QelPointZ corners[] = {project({-r, 0, -r}), project({r, 0, -r}), project({r, 0, r}),
                               project({-r, 0, r})};
  // These follow the order of `corners` and must agree with how ring_color turns u and v into x
  // and z.
  const float uv[] = {0, 0, 1, 0, 1, 1, 0, 1};
  static const Image dust({512, 512}, ring_color);
  image.set_texture(dust);
  image->FillTexturedTriangleFan(corners, uv, 4);
}

// The near half of a rough ball.
void draw_moon(Image& image) {
  constexpr int steps = 9;
  // u stops at 0.5, so the far half is left out: draw_scene has turned depth off by then. The
  // roughness depends on the point alone, so triangles that share a corner meet there.
  const auto corner = [](int column, int row) {
    const QelPointZ p = on_sphere(0.5 * column / steps, double(row) / steps);
    const double radius = moon_radius * (1 + 0.07 * noise(2 * p.x, 2 * p.y, 2 * p.z));
    return QelPointZ{radius * p.x, radius * p.y, radius * p.z};
  };
  std::vector<QelPointZ> triangles;
  for (int y = 0; y < steps; ++y)
    for (int x = 0; x < steps; ++x)
      triangles.insert(triangles.end(), {corner(x, y), corner(x + 1, y), corner(x, y + 1),
                                         corner(x + 1, y), corner(x + 1, y + 1), corner(x, y + 1)});
  image.set_color(mix(ice, white, 0.5));
  image->SetLightParams({-1.15, -0.1, 0}, 1);
  image->TranslateTransform(moon.x, moon.y);
  image->RotateTransform(0.45);
  image->FillLitTriangles(triangles.data(), uint32_t(triangles.size()));
  image->ResetTransform();
}

void draw_title(Image& image, const Font& font) {
  Image layer({460, 110});
  layer.set_color(white);
  layer->FillSegmentPath(font.outline("Rasterizer", {0, 80}, 84));
  LayerEffect shadow = effect(LayerEffectType::DropShadow, 4);
  shadow.shadow = {4, 6};
  image->SetBackgroundColor(image.records({black}).data());  // The shadow's.
  image.draw_layer(layer, {42, 276}, {shadow});

  font.draw(image, "2-D and 3-D on the CPU alone,", {49, 402}, 22, pale);
  font.draw(image, "for screens and for print", {49, 432}, 22, pale);
}

void draw_notes(Image& image, const Font& font) {
  font.draw(image, "bloom", sun + PointD{72, 6}, 16, pale);
  font.draw(image, "blur", comet + PointD{24, 28}, 16, pale);
  font.draw(image, "overlap-free group", {400, 46}, 16, pale);
  font.draw(image, "lit triangles", moon + PointD{-45, 64}, 16, pale);
}

}  // namespace

Image draw_scene(const Font& font, FrameBufferFormat format) {
  Image image(scene_size, format);
  draw_sky(image);
  draw_sun(image);
  draw_comet(image);
  draw_orbits(image);
  // Depth serves the planet and the ring alone. The planet goes first, so that the translucent
  // near part of the ring has it to blend over, and the far part finds its depths in the way.
  image->EnableDepth();
  draw_planet(image);
  draw_ring(image);
  image->DisableDepth();
  draw_moon(image);
  draw_title(image, font);
  draw_notes(image, font);
  return image;
}
