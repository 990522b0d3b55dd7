// Filters and wrap modes: by hand on tiny textures, and against one slow sampler for the rest.
#include <algorithm>
#include <array>
#include <cmath>
#include <functional>

#include "tests/texture/texel_kinds.h"

namespace texture_test {
namespace {

using Filter = TextureFilter;
using Wrap = WrapMode;

// One axis of the slow sampler: it turns a pixel into two texel indices and the weight of the
// second in 1024ths. Coordinates of a referenced image count texels; those of other textures count
// whole textures, so 1 stands for n texels.
struct ReferenceAxis {
  Wrap wrap;
  int64_t n;
  double a, b, c;  // As the caller gave them.
  bool referenced;

  struct Pair {
    int64_t first, second, weight;
  };

  // From column x0 on in fixed point.
  Pair stepped(int x0, int x, int y, Filter filter, int shift) const {
    // Rounds only the first coordinate and the step, as a stepped run does, so the step's error
    // grows with x - x0. Computing each column's own coordinate would give other weights far along
    // a row.
    const double u = (x0 * a + y * b) + (c + (a + b) * 0.5), unit = referenced ? 0x1p17 : 0x1p32;
    const int64_t fixed = std::llrint(u * unit) + (x - x0) * std::llrint(a * unit);
    const bool filtered = filter != Filter::Nearest;
    // Filtered positions count from the centre of a step, so the phase goes back by half a step.
    // With n = 11 and shift 0 that is (2^32 + 11) / 22 = 195225786.
    const int64_t half_step = filtered ? ((1LL << 32) + n) / (2 * n) >> shift : 0;
    // p counts 1024ths of a step. A referenced image drops 7 of its 17 binary places and ignores
    // shift, so that branch fits only shift 0. Otherwise the cast keeps the fraction of a period,
    // and 21 bits of it times the steps in a period, less 11 bits, leave 10 for the weight.
    const int64_t p = referenced
                          ? std::clamp<int64_t>((fixed >> 7) - 512 * filtered, 0, (n - 1) * 1024)
                          : (uint32_t(fixed - half_step) >> 11) * (n << shift) >> 11;
    // The second tap differs only in a texel's last step: with shift 2, steps 0 to 2 stay on one
    // texel and step 3 blends into the next. At the clamped end % n gives texel 0, but with weight
    // 0.
    return {p >> 10 >> shift, (((p >> 10) + 1) >> shift) % n, filtered ? p & 1023 : 0};
  }

  // Indices outside 0 to n - 1 stand for the border.
  Pair at(int x, int y, Filter filter, int shift) const {
    // Makes u count periods for Repeat and Mirror, and texels otherwise. A period of Mirror is two
    // textures long, hence 0.5.
    const double unit = referenced || wrap == Wrap::Repeat ? 1 : wrap == Wrap::Mirror ? 0.5 : n;
    const double u = (x * (a * unit) + y * (b * unit)) + (c + (a + b) * 0.5) * unit;
    const int64_t fixed = std::llrint(u * 0x1p32), period = wrap == Wrap::Mirror ? 2 * n : n;
    if (filter == Filter::Nearest) {
      int64_t i = referenced ? int64_t(std::floor(u)) : fixed >> 32;
      // The cast drops whole periods, negative ones too: -0.25 of a period becomes 0.75, which is
      // texel 3 when n is 4.
      if (wrap == Wrap::Repeat || wrap == Wrap::Mirror) i = uint32_t(fixed) * period >> 32;
      if (wrap == Wrap::Mirror && i >= n) i = 2 * n - 1 - i;
      if (wrap == Wrap::Clamp) i = std::clamp<int64_t>(i, 0, n - 1);
      return {i, i, 0};
    }
    const int64_t last = (n << shift) * 1024 - 1024;
    // Border relies on negative positions: with shift 0, -256 is step -1 with weight 768, three
    // quarters of the way from the border to texel 0.
    int64_t p = std::llrint(u * (1024 << shift)) - 512;
    if (wrap == Wrap::Repeat || wrap == Wrap::Mirror) {
      const int64_t half_step = ((1LL << 32) + period) / (2 * period) >> shift;
      // The product has 32 binary places, of which 10 remain as the weight. Unlike in stepped(),
      // no bits of the phase are dropped first.
      p = uint32_t(fixed - half_step) * (period << shift) >> 22;
    }
    // Reflecting the position instead of the indices reverses the weight as well. With n = 2 and
    // shift 0, 1536 lies between texel 1 and its mirror image; it is clamped to 1024, texel 1
    // alone.
    if (wrap == Wrap::Mirror) p = std::clamp<int64_t>(p > last ? 2 * last + 1024 - p : p, 0, last);
    // Stops at the first step of the last texel with weight 0, so that the texel % n finds beyond
    // the end cannot bleed in from the far side.
    if (wrap == Wrap::Clamp) p = std::clamp<int64_t>(p, 0, ((n - 1) << shift) * 1024);
    const int64_t second = ((p >> 10) + 1) >> shift;
    return {p >> 10 >> shift, wrap == Wrap::Border ? second : second % n, p & 1023};
  }
};

struct ReferenceSampler {
  Kind kind;
  PointI size;
  Values texels, border;  // As the caller holds them.
  bool referenced;

  Values row(const Texture_SW& texture, int x0, int y, int count, int from) const {
    const Affine& m = texture.user_matrix;
    const ReferenceAxis u{texture.wrap_u, size.x, m.a, m.b, m.c, referenced};
    const ReferenceAxis v{texture.wrap_v, size.y, m.d, m.e, m.f, referenced};
    const double w = referenced ? 1 : size.x, h = referenced ? 1 : size.y;
    const double step = std::max(std::hypot(m.a * w, m.d * h), std::hypot(m.b * w, m.e * h));
    int shift = 0;
    // 2^shift becomes the largest power of two not above 1.1 / step, but at least 1, so an edge is
    // blended over about a pixel. A step of 0.25 texels gives 4.4 and shift 2. The last mapping's
    // step of about 1.04e-6 would reach 20 without the limit.
    while (texture.mag_filter == Filter::EdgeSmoothed && shift < 18 && 1.1 / step >= 2 << shift)
      ++shift;
    Values samples;
    for (int x = x0; x < x0 + count; ++x) {
      const auto taps = [&](const ReferenceAxis& axis) {
        return from != SampleRun::unstepped ? axis.stepped(from, x, y, texture.mag_filter, shift)
                                            : axis.at(x, y, texture.mag_filter, shift);
      };
      const auto [left, right, fx] = taps(u);
      const auto [top, bottom, fy] = taps(v);
      for (int k = 0; k < kind.channels; ++k) {
        // The four weights add up to 2^20, so 16-bit channels need 36 bits here.
        const int64_t sum =
            (tap(left, top, k) * (1024 - fx) + tap(right, top, k) * fx) * (1024 - fy) +
            (tap(left, bottom, k) * (1024 - fx) + tap(right, bottom, k) * fx) * fy;
        const int mixed = (sum + (1 << 19)) >> 20;
        // A referenced image is mixed in the caller's values and complemented afterwards; tap()
        // does it the other way round for other textures. Rounding tells them apart: 0 and 1 mixed
        // evenly give 1 and then 254, but 255 and 254 give 255.
        samples.push_back(referenced ? kind.complemented(mixed, k) : mixed);
      }
    }
    return samples;
  }

  int tap(int64_t x, int64_t y, int k) const {
    const bool inside = x >= 0 && x < size.x && y >= 0 && y < size.y;
    // The border is looked up only for an outside index, so it may be empty where the wraps never
    // leave the texture.
    const int value =
        kind.decoded(inside ? texels[(y * size.x + x) * kind.channels + k] : border[k], k);
    return referenced ? value : kind.complemented(value, k);
  }
};

// In texels for each pixel: on the grid, beside it, scaled, turned, and greatly magnified.
const Affine mappings[] = {{1, 0, 3, 0, 1, -1},
                           {1, 0, -40, 0, 0.3, 0.2},
                           {1, 0, 0.5, 0, 1, 0},
                           {2 / 3.0, 0, 0, 0, 2 / 3.0, 0},
                           {-1.7, 0, 4.1, 0, 1.3, 0},
                           {0.21, 0.13, -2.3, -0.13, 0.21, 3.7},
                           {0.03, -0.02, 0.4, 0.02, 0.03, -0.6},
                           {1e-6, 0, 1, 3e-7, 1e-6, 1}};

// Leaves the last filter and mapping set on the texture. A fatal failure returns only from this
// function, so a caller that wants to stop has to check for it.
void expect_as_reference(Texture_SW& texture, const ReferenceSampler& reference) {
  const double w = reference.referenced ? 1 : reference.size.x;
  const double h = reference.referenced ? 1 : reference.size.y;
  for (Filter filter : {Filter::Nearest, Filter::Bilinear, Filter::EdgeSmoothed})
    for (const Affine& m : mappings) {
      texture.mag_filter = filter;
      const SourceUnit unit =
          mapped(texture, {m.a / w, m.b / w, m.c / w, m.d / h, m.e / h, m.f / h});
      // Runs that begin further right still step from column -21, so taking up a row in the middle
      // must give what stepping all the way gives.
      const int from = unit.steps ? -21 : SampleRun::unstepped;
      const SampleRun runs[] = {{-21, 2, 133},       {0, 0, 1},           {5, 7, 6},
                                {-3, -1, 9},         {-21, 2, 133, from}, {-21, 3, 133, from},
                                {-10, 3, 270, from}, {4, 5, 3, from}};
      for (const auto& [x, y, count, start] : runs)
        ASSERT_EQ(reference.kind.fetch(unit, x, y, count, start),
                  reference.row(texture, x, y, count, start))
            << "type " << int(reference.kind.type) << ", filter " << int(filter) << ", mapping "
            << &m - mappings << ", wraps " << int(texture.wrap_u) << int(texture.wrap_v);
    }
}

// Half a texel is an exact phase for 16 by 4 but a rounded one for 11 by 5. In 1 by 1, a repeated
// texel is its own neighbour.
TEST(TextureSampling, OwnTexelsMatchTheReferenceUnderEveryWrapAndFilter) {
  std::mt19937 random(1);
  for (const Kind& kind : kinds)
    for (PointI size : {PointI{16, 4}, {11, 5}, {1, 1}}) {
      // A braced list is evaluated from left to right, so the texels are drawn before the border
      // and the data stay the same in every run.
      const ReferenceSampler reference{kind, size, kind.random_texels(size.x * size.y, random),
                                       kind.random_texels(1, random), false};
      const auto texture = make_texture(kind, size, reference.texels);
      texture->SetBorderColor(kind.pack(reference.border).data());
      for (int wraps = 0; wraps < 16; ++wraps) {
        texture->wrap_u = Wrap(wraps % 4);
        texture->wrap_v = Wrap(wraps / 4);
        ASSERT_NO_FATAL_FAILURE(expect_as_reference(*texture, reference));
        // Mode 0 is Repeat, and only with it on both axes may these textures be stepped.
        EXPECT_EQ(mapped(*texture, {}).steps, wraps == 0);
      }
    }
}

// A bottom-up image in any source format, whose palette lacks the last index that occurs.
struct CallerImage {
  static constexpr PointI size{24, 7};
  Kind kind;
  Values texels;
  Bytes pixels, palette;
  // Points into this object's own pixels and palette; a copy would still refer to the bytes of the
  // original.
  SourceImage source;

  CallerImage(const Kind& of_kind, enumPixelFormat form, std::mt19937& random) : kind(of_kind) {
    const int bits = form == enumPixelFormat::Index1 ? 1 : 8 * GetSizeOfPixelInBytes(form);
    // 260 entries need more than 8 bits, so both bytes of a 16-bit index matter. Rows have no
    // padding: 24 pixels of 1 bit fill exactly 3 bytes.
    const int entries = bits == 1 ? 1 : bits == 8 ? 9 : 260, stride = size.x * bits / 8;
    Values colors = kind.random_texels(entries, random);
    palette = kind.pack(colors);
    // Added after packing, so the palette lacks it: the transparent colour expected for an index
    // past the end. For inks that is the largest value in the colour channels, since samples hold
    // the complement.
    for (int k = 0; k < kind.channels; ++k) colors.push_back(kind.complemented(0, k));
    pixels.resize(stride * size.y);
    for (int i = 0; i < size.x * size.y; ++i) {
      const int index = random() % 5 ? random() % (entries + 1) : entries, x = i % size.x;
      const Values texel(&colors[index * kind.channels],
                         &colors[index * kind.channels] + kind.channels);
      texels.insert(texels.end(), texel.begin(), texel.end());
      uint8_t* pixel = &pixels[(size.y - 1 - i / size.x) * stride + x * bits / 8];
      // The leftmost pixel of a byte is its highest bit. Setting bits with |= works because
      // resize() has cleared the bytes.
      if (bits == 1)
        *pixel |= index << (7 - x % 8);
      else if (form == kind.type)
        std::memcpy(pixel, kind.pack(texel).data(), bits / 8);
      else
        std::memcpy(pixel, &index, bits / 8);
    }
    // The top row is the last in memory, and the negative stride leads back to the start of the
    // buffer.
    source = {
        &pixels[(size.y - 1) * stride], -stride, kind.format(), {form}, palette.data(), entries};
  }

  Values block(const RectI& rect) const {
    Values values;
    for (int y = rect.y0; y < rect.y1; ++y) {
      const auto row = texels.begin() + y * size.x * kind.channels;
      values.insert(values.end(), row + rect.x0 * kind.channels, row + rect.x1 * kind.channels);
    }
    return values;
  }
};

// The seed is fixed, so each test sees the same images. An ASSERT that fails inside check ends the
// work on that image only.
void for_each_image(const std::function<void(const CallerImage&)>& check) {
  std::mt19937 random(2);
  for (const Kind& kind : kinds)
    for (auto form :
         {kind.type, enumPixelFormat::Index1, enumPixelFormat::Index8, enumPixelFormat::Index16}) {
      SCOPED_TRACE(testing::Message() << "type " << int(kind.type) << " from " << int(form));
      check(CallerImage(kind, form, random));
    }
}

TEST(TextureSampling, ReferencedRectanglesMatchTheReference) {
  for_each_image([](const CallerImage& image) {
    const auto texture = CreateImageTexture(image.kind.format());
    // Column 11 begins in the middle of a byte of a 1-bit image, and the second rectangle is a
    // single pixel.
    for (RectI rect : {RectI{11, 0, 24, 5}, {0, 6, 1, 7}}) {
      ASSERT_TRUE(texture->InitImage(rect, nullptr, image.source));
      expect_as_reference(*texture, {image.kind, rect.size(), image.block(rect), {}, true});
    }
    const auto steps = [&](Filter filter, double scale) {
      texture->mag_filter = filter;
      return mapped(*texture, {scale, 0, 0, 0, scale, 0}).steps;
    };
    const bool bits = image.source.source_format.type == enumPixelFormat::Index1;
    // Edge smoothing at 0.9 texels a pixel has 1.1 / 0.9 = 1.2, so shift 0, and can be stepped. At
    // 0.3 it has 3.7, so shift 1, and cannot. One-bit images step only with Nearest.
    EXPECT_EQ((std::array{steps(Filter::Nearest, 0.3), steps(Filter::Bilinear, 0.3),
                          steps(Filter::EdgeSmoothed, 0.9), steps(Filter::EdgeSmoothed, 0.3)}),
              (std::array{true, !bits, !bits, false}));
  });
}

TEST(TextureSampling, AnOriginShowsTheImagePixelForPixel) {
  for_each_image([](const CallerImage& image) {
    const auto texture = CreateImageTexture(image.kind.format());
    const PointI origin{-94, 2};
    ASSERT_TRUE(texture->InitImage({6, 2, 24, 7}, &origin, image.source));
    // The origin is added to the pixel: 100 - 94 = 6 and 1 + 2 = 3. The zero matrix must play no
    // part, as it would show one point everywhere.
    EXPECT_EQ(image.kind.fetch(mapped(*texture, {0, 0, 0, 0, 0, 0}), 100, 1, 18),
              image.kind.stored(image.block({6, 3, 24, 4})));
  });
}

TEST(TextureSampling, UploadsOfEverySourceFormatAreReadBack) {
  for_each_image([](const CallerImage& image) {
    SourceImage source = image.source;
    // Skipping 5 bits leaves 19 of the 24 pixels in a row, the width of the texture.
    source.first_bit = source.source_format.type == enumPixelFormat::Index1 ? 5 : 0;
    const auto texture = CreateTextureForFormat({19, 7}, image.kind.format(), false);
    ASSERT_TRUE(texture->SetSubImage({}, {19, 7}, source));
    const Bytes expected =
        image.kind.pack(image.block({source.first_bit, 0, source.first_bit + 19, 7}));
    Bytes read(expected.size());
    ASSERT_TRUE(texture->GetImage(read.data(), read.size() / 7));
    EXPECT_EQ(read, expected);
  });
}

TEST(TextureSampling, TwoTexelsWorkedOutByHand) {
  const struct {
    Filter filter;
    Wrap wrap;
    Values expected;  // At -1, -3/4, ... texels. The texels are 40 and 200, the border 0.
  } cases[] = {
      {Filter::Nearest, Wrap::Repeat, {200, 200, 200, 200, 40, 40, 40, 40, 200, 200, 200, 200, 40}},
      {Filter::Nearest, Wrap::Mirror, {40, 40, 40, 40, 40, 40, 40, 40, 200, 200, 200, 200, 200}},
      {Filter::Nearest, Wrap::Border, {0, 0, 0, 0, 40, 40, 40, 40, 200, 200, 200, 200, 0}},
      {Filter::Bilinear, Wrap::Repeat, {120, 160, 200, 160, 120, 80, 40, 80, 120, 160, 200, 160}},
      {Filter::Bilinear, Wrap::Clamp, {40, 40, 40, 40, 40, 40, 40, 80, 120, 160, 200, 200, 200}},
      {Filter::Bilinear, Wrap::Mirror, {120, 80, 40, 40, 40, 40, 40, 80, 120, 160, 200, 200, 200}},
      {Filter::Bilinear, Wrap::Border, {0, 0, 0, 10, 20, 30, 40, 80, 120, 160, 200, 150, 100, 50}},
      {Filter::EdgeSmoothed, Wrap::Repeat, {120, 200, 200, 200, 120, 40, 40, 40, 120, 200, 200}},
      {Filter::EdgeSmoothed,
       Wrap::Border,
       {0, 0, 0, 0, 20, 40, 40, 40, 120, 200, 200, 200, 100, 0}},
  };
  const auto texture = make_texture(argb8, {2, 1}, greys({40, 200}));
  for (const auto& [filter, wrap, expected] : cases) {
    texture->mag_filter = filter;
    texture->wrap_u = wrap;
    // Pixel x lies at x / 8 of the texture, a quarter of a texel from the next. Bilinear with
    // Repeat at -3/4 is a quarter of a texel from the centre of a 200, so 0.75 * 200 + 0.25 * 40 =
    // 160. Edge smoothing has four steps to a texel here, so it has left the blend a quarter of a
    // texel from an edge.
    EXPECT_EQ(argb8.fetch(mapped(*texture, {0.125, 0, -0.0625, 0, 0, 0}), -4, 0, expected.size()),
              greys(expected))
        << int(filter) << ", " << int(wrap);
  }
}

TEST(TextureSampling, ATriangleIsMappedBeforeTheTextureMatrix) {
  const auto texture = make_texture(argb8, {2, 2}, greys({1, 2, 3, 4}));
  texture->mag_filter = Filter::Nearest;
  texture->user_matrix = {0.5, 0, 0.5, 0, 1, 0};
  const PointD points[] = {{10, 20}, {14, 20}, {10, 24}}, line[] = {{0, 0}, {1, 1}, {2, 2}};
  const float uv[] = {0, 0, 0, 1, 2, 0};
  texture->SetTriangleMapping(points, uv);
  // These three points lie on one line and define no mapping, so the first triangle's is expected
  // to stay.
  texture->SetTriangleMapping(line, uv);
  // The triangle gives u = (y - 20) / 2 and v = (x - 10) / 4, and the matrix then turns u into u /
  // 2 + 0.5. The centre of pixel (10, 20) gets 0.625 and 0.125, the right texel of the top row.
  EXPECT_EQ(argb8.fetch(unit_of(*texture), 10, 20, 4), greys({2, 2, 4, 4}));
  EXPECT_EQ(argb8.fetch(unit_of(*texture), 10, 23, 4), greys({1, 1, 3, 3}));
  // Drops the triangle, so the matrix applies to pixels directly: 0.5 * 0.5 + 0.5 = 0.75 and v =
  // 0.5 give the last texel.
  texture->setup_valid = false;
  EXPECT_EQ(argb8.fetch(unit_of(*texture), 0, 0, 2), greys({4, 3}));
}

// Whatever lies beside the texels has another colour, or is not there for a sanitizer.
TEST(TextureSampling, SenselessMatricesStayInsideTheTexels) {
  const double numbers[] = {0, 1, -1e-7, 0.3, 3e9, -5e15, 1e300, INFINITY, -INFINITY, NAN};
  // Texels, ramp colours and borders are all 77, so a blend of them is 77 whatever the weights.
  const Bytes image(9 * 3 * 4, 77);
  const float focus = NAN;
  std::unique_ptr<Texture_SW> textures[] = {
      make_texture(argb8, {9, 3}, Values(9 * 3 * 4, 77), true),
      make_texture(argb8, {8192, 1}, Values(8192 * 4, 77), true),
      CreateImageTexture(argb8.format()),
      MakeGradientTexture(argb8.format(), GradientMode::Radial, &focus, image.data(), 27)};
  ASSERT_TRUE(
      textures[2]->InitImage({0, 0, 9, 3}, nullptr, {image.data(), 36, argb8.format(), {}}));
  std::mt19937 random(3);
  const auto any = [&] { return numbers[random() % std::size(numbers)]; };
  for (const auto& texture : textures) {
    texture->SetBorderColor(image.data());
    for (int round = 0; round < 3000; ++round) {
      texture->wrap_u = Wrap(random() % 4);
      texture->wrap_v = Wrap(random() % 4);
      texture->mag_filter = Filter(random() % 3);
      texture->min_filter = Filter(random() % 2);
      const Affine matrix = round % 8 ? Affine{any(), any(), any(), any(), any(), any()}
                                      : Affine{1e-12, 0, any(), 0, 1e-12, any()};
      const SourceUnit unit = mapped(*texture, matrix);
      // Stepping is allowed only where the unit offers it.
      const int from = unit.steps && random() % 2 ? 0 : SampleRun::unstepped;
      ASSERT_EQ(argb8.fetch(unit, random() % 99, random() % 99, 17, from), Values(68, 77));
    }
  }
}

}  // namespace
}  // namespace texture_test
