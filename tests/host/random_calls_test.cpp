// Random calls with valid pointers and any numbers. The sanitizers judge most of it; beyond that,
// drawing must stay inside the clip rectangle, and the rasterizer must work afterwards.
//
// RANDOM_CALLS_RUNS sets how many runs are made, RANDOM_CALLS_SEED the seed of the first.

#include <cfloat>
#include <climits>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <random>

#include "tests/host/host.h"

#ifdef __SANITIZE_ADDRESS__
// Makes both sanitizers end in a signal, so that the seed gets printed.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "abort_on_error=1";
}
extern "C" __attribute__((visibility("default"))) const char* __ubsan_default_options() {
  return "abort_on_error=1";
}
#endif

namespace {

// All choices come from one generator, so a seed repeats its run. Adding or removing a single pick
// changes everything after it. Another compiler may also give other calls, as the order in which
// function arguments are evaluated is left to it.
class RandomHost {
 public:
  // One target in sixteen stays unattached, with no memory and a size of zero, so calls on such a
  // rasterizer are tried too.
  explicit RandomHost(unsigned seed) : random_(seed) {
    for (Target& target : targets_) {
      if (pick(16)) attach(target);
    }
  }

  // Three of four calls go to the first target, the rest to the second, which mostly serves as a
  // pixel source. Half of the calls are checked drawings.
  void call() {
    Target& target = targets_[pick(4) == 0];
    Rasterizer& r = *target.rasterizer;
    if (pick(2)) return draw_checked(target);
    switch (pick(6)) {
      case 0: return set_up(target);
      case 1: return clip(target);
      case 2: return depth(r);
      case 3: return transform(r);
      case 4: return paint(target);
      default: return texture(target);
    }
  }

  // This takes the rasterizer away from the first target, so no call() may follow. The clip mask
  // and the transform are reset because what is left of either could hide the rectangle.
  void check_that_it_still_works() {
    Host host({2, 1});
    host.rasterizer = std::move(targets_[0].rasterizer);
    ASSERT_TRUE(host->Attach(host.memory.data(), {2, 1}, rgb8));
    host.in_clip_mode([&] { host->ResetClipMask(ClipReset::Everything); });
    host->ResetTransform();
    host.fill({1, 0, 2, 1}, red);
    EXPECT_EQ(host.picture(), ".R");
  }

 private:
  // Members are destroyed in reverse order, so the rasterizer ends before the memory that it draws
  // into.
  struct Target {
    Bytes memory;
    FrameBufferFormat format;
    PointI size;
    std::unique_ptr<Rasterizer> rasterizer{CreateRasterizer()};
    // The null at the start means that there is an element to pick before any texture is made, and
    // that null gets passed as well.
    std::vector<Texture*> textures{nullptr};  // Deleted ones too.

    int channel_size() const { return format.depth_kind == DepthKind::Bits16 ? 2 : 1; }
    bool rgb() const { return format.color_model == ColorModel::RGB; }
    // Outside RGB a pixel has one channel more than its colorants: 31 of them take 32 bytes, or 64
    // with 16 bits each.
    int pixel_size() const { return (rgb() ? 4 : format.channel_count + 1) * channel_size(); }
  };

  // Allocated to the byte, so that reading beyond it is noticed.
  struct Image {
    PointI size;
    PixelFormat format, source_format;
    int stride, palette_count;
    Bytes pixels, palette;
  };

  // Gives 0 to count - 1, and count must not be 0. Used as a condition, pick(n) holds in n - 1 of
  // n cases.
  int pick(int count) { return int(random_() % count); }
  template <class T>
  T one_of(std::initializer_list<T> values) {
    // A value that is listed twice is twice as likely.
    return values.begin()[pick(int(values.size()))];
  }
  // Eleven of twelve results are 0 to usual - 1. The others are negative or large, up to the
  // limits of int, where a careless sum or difference overflows.
  int integer(int usual) {
    return pick(12)
               ? pick(usual)
               : one_of({INT_MIN, INT_MIN + 9, -70000, -3, -1, 33, 9000, INT_MAX - 9, INT_MAX});
  }
  template <class Enum>
  Enum choice(int count) {
    // An extreme integer gives a value that the enum may not name, so the called functions have to
    // cope with those too.
    return Enum(integer(count));
  }
  // Half of the usual results run from -0.2 to 1.199 times the usual size. The other half are
  // multiples of 0.5, which put edges exactly on the borders and centres of pixels: for 40, a pick
  // of 99 gives floor(79.2) / 2 = 39.5.
  double real(double usual) {
    if (pick(25))
      return pick(2) ? usual * (pick(1400) - 200) / 1000 : std::floor(usual * pick(100) / 50) / 2;
    // The rare results include NaN, infinities, numbers around the range of 32-bit integers, and
    // zero with either sign.
    return one_of<double>(
               {NAN, INFINITY, DBL_MAX, 1e300, 1e30, 0x1p32, 0x1p31, 3e7, 1e5, 1e-9, DBL_MIN, 0}) *
           one_of({1, -1});
  }
  float single(double usual) { return float(real(usual)); }
  // The division draws positions towards the top left corner, where even a small target has
  // pixels.
  PointI position() { return {integer(40) / (1 + pick(4)), integer(20) / (1 + pick(4))}; }
  // The corners are picked independently, so the rectangle can be empty, reversed or larger than
  // the target.
  RectI area() { return {integer(9), integer(5), integer(50), integer(30)}; }
  PointD point() { return {real(40), real(20)}; }
  // Each of the two skewing terms is dropped half of the time, so about a quarter of the matrices
  // only scale and move.
  Affine matrix(double scale) {
    return {real(scale),           pick(2) * real(scale), real(5),
            pick(2) * real(scale), real(scale),           real(5)};
  }
  Bytes bytes(size_t count) {
    Bytes made(count);
    // The extremes 0 and 255 are favoured, since random bytes alone would seldom hit them.
    for (uint8_t& byte : made)
      byte = pick(2) ? uint8_t(random_()) : one_of<uint8_t>({0, 2, 255, 255});
    return made;
  }
  Bytes colors(const Target& target, size_t count) {
    const size_t size = (target.rgb() ? 4 : 6) * target.channel_size();
    Bytes made = bytes(count * size);
    const uint8_t selector = bytes(1)[0];
    // Outside RGB a record has six channels, and the last one should be the same in all records.
    // The pick in the condition ends the loop early once in thirty records, which leaves the rest
    // with random values.
    for (size_t i = 0; i < count && !target.rgb() && pick(30); ++i)
      made[i * size + 5 * target.channel_size()] = selector;
    return made;
  }

  PixelFormat texel_format(const Target& target) {
    // One format in ten is any type at all. The others are derived from the target's colour model
    // and depth kind.
    if (!pick(10)) return {enumPixelFormat(pick(13)), bytes(1)[0]};
    const int kind = int(target.format.depth_kind);
    return {enumPixelFormat(target.rgb() ? std::array{1, 2, 5}[kind] : one_of({3, 9}) + kind),
            uint8_t(pick(6))};
  }

  Image image(const Target& target) {
    Image made{{1 + pick(20), 1 + pick(12)}, texel_format(target), {}, 0, pick(5), {}, {}};
    if (!pick(3)) made.source_format = {enumPixelFormat(pick(8) ? 6 + pick(3) : pick(13))};
    // The pixels are in the source format if there is one, otherwise in the format itself. The
    // stride has to follow from the same choice, or the buffer would have the wrong size.
    const enumPixelFormat type = made.source_format.type == enumPixelFormat::None
                                     ? made.format.type
                                     : made.source_format.type;
    // Rows of single bits are rounded up to whole bytes: 9 pixels take (9 + 7) / 8 = 2.
    made.stride = type == enumPixelFormat::Index1 ? (made.size.x + 7) / 8
                                                  : made.size.x * GetSizeOfPixelInBytes(type);
    made.pixels = bytes(made.stride * made.size.y);
    // Palette entries are in the main format, not the source format. With fewer than two entries,
    // set bits of an Index1 image have no entry.
    made.palette = bytes(made.palette_count * GetSizeOfPixelInBytes(made.format.type));
    return made;
  }

  // The new state is built in full beside the old one, and the old memory is freed only after the
  // rasterizer has been attached to the new. The null keeps this temporary Target from creating a
  // rasterizer of its own.
  void attach(Target& target) {
    Target next{{},
                one_of({rgb8, rgb8, rgb16, rgb8g, cmyk8, inks16}),
                {1 + pick(40), 1 + pick(20)},
                nullptr};
    if (!next.rgb() && pick(2))
      next.format = {one_of({ColorModel::DeviceN, ColorModel::DeviceNProcess}), DepthKind(pick(2)),
                     0, uint8_t(4 + pick(28))};
    // A pixel source must have the same kind of pixel, so the second target mostly takes the first
    // one's format. The level of anti-aliasing is picked after that and may still differ.
    if (&target != targets_ && pick(4)) next.format = targets_[0].format;
    next.format.anti_aliasing = uint8_t(pick(2) * pick(5));
    next.memory = bytes(next.size.x * next.size.y * next.pixel_size());
    Rasterizer& r = *target.rasterizer;
    ASSERT_TRUE(r.Attach(next.memory.data(), next.size, next.format));
    // Moving the bytes keeps them at the address that Attach was given. A copy would leave the
    // rasterizer with a pointer to freed memory.
    std::tie(target.memory, target.format, target.size) =
        std::tuple(std::move(next.memory), next.format, next.size);
    // The mask is reset in its own mode. Whatever went before, drawing starts again unclipped and
    // in paint mode.
    r.SetDrawingMode(DrawingMode::ClipMaskMode);
    r.ResetClipMask(ClipReset::Everything);
    r.SetDrawingMode(DrawingMode::PaintMode);
  }

  // The memory is enough for 31 colorants at most, so a count outside 0 to 31 must be refused. The
  // new buffer replaces the old one only if the count was accepted and has changed; otherwise the
  // old memory stays the one that is checked.
  void add_colorants(Target& target) {
    const int count = integer(33);
    Bytes memory = bytes(target.size.x * target.size.y * (std::clamp(count, 0, 31) + 1) *
                         target.channel_size());
    if (!target.rasterizer->SetChannelCount(count, memory.data()) ||
        count == target.format.channel_count)
      return;
    target.memory = std::move(memory);
    target.format.channel_count = uint8_t(count);
  }

  void set_effects(Rasterizer& r) {
    std::vector<LayerEffect> list(pick(4));
    for (LayerEffect& effect : list) {
      effect.type = choice<LayerEffectType>(11);
      effect.amount = single(4);
      effect.shadow = {integer(5), integer(5)};
      if (effect.type == LayerEffectType::Bloom) effect.bloom = {single(2), single(1)};
    }
    r.SetLayerEffects({list.data(), list.size()});
  }

  void set_up(Target& target) {
    Rasterizer& r = *target.rasterizer;
    const RectI rect = area();
    switch (pick(10)) {
      case 0:
        // The width is 0 or -1 here, so there is nothing to attach to. The Target keeps describing
        // its last good attachment.
        return pick(8) ? void(r.Attach(target.memory.data(), {-pick(2), integer(9)}, target.format))
                       : attach(target);
      case 1: return add_colorants(target);
      case 2: return r.Resolve(pick(2) ? &rect : nullptr, pick(2));
      case 3:
        return void(r.EstimateMemorySize(
            {ColorModel(pick(4)), DepthKind(pick(4)), uint8_t(pick(6)), uint8_t(pick(33))},
            integer(9), integer(9)));
      // Counts are started and ended without regard to pairs, so an end without a beginning is
      // common.
      case 4: return pick(5) ? r.EndPixelCount() : r.BeginPixelCount();
      case 5: return r.ReleasePixelSource();
      case 6:
      // The source may be the target itself, the other one, or a rasterizer that was never
      // attached.
      case 7: return void(r.SetPixelSource(targets_[pick(3) != 0].rasterizer.get()));
      default: return set_effects(r);
    }
  }

  // Clips are begun, ended, pushed and popped in no proper order. The drawing here is unchecked,
  // since it is done in clip mode.
  void clip(Target& target) {
    Rasterizer& r = *target.rasterizer;
    r.SetDrawingMode(DrawingMode::ClipMaskMode);
    for (int count = pick(6); count > 0; --count) {
      switch (pick(8)) {
        case 0: r.SetClipCombineMode(choice<ClipCombineMode>(3)); break;
        case 1: pick(2) ? r.BeginClip(pick(2)) : r.BeginClipFromCurrent(); break;
        case 2: r.EndClip(); break;
        case 3: r.PushClip(choice<ClipMergeMode>(4)); break;
        case 4: r.PopClip(pick(2), pick(2)); break;
        case 5: draw(target); break;
        default: r.ResetClipMask(pick(2) ? ClipReset::Everything : choice<ClipReset>(3));
      }
    }
    // This is 0 in eleven of twelve cases. If an extreme value is refused, the calls that follow
    // still run in clip mode.
    r.SetDrawingMode(choice<DrawingMode>(1));
  }

  void depth(Rasterizer& r) {
    switch (pick(8)) {
      case 0: return pick(2) ? r.BeginOverlapFreeGroup() : r.EndOverlapFreeGroup();
      case 1: return r.EnableDepth();
      case 2: return r.DisableDepth();
      case 3: return r.SetDepthValue(integer(65536));
      case 4: return r.FillDepthRect(area(), uint16_t(random_()));
      case 5: return void(r.SetDepthFunc(choice<DepthFunc>(4)));
      case 6: return void(r.SetDepthWrite(pick(2)));
      // Colour writing is turned off in one of four calls only, as drawing has little to show
      // without it.
      default: return void(r.SetColorWrite(pick(4)));
    }
  }

  void transform(Rasterizer& r) {
    switch (pick(9)) {
      case 0: return r.SetTransform(matrix(1));
      case 1: return r.MultiplyTransform(matrix(2));
      case 2: return r.RotateTransform(real(1));
      case 3: return r.ScaleTransform(real(1), real(1));
      case 4: return r.TranslateTransform(real(9), real(9));
      case 5: return void(pick(2) ? r.PushTransform() : r.PopTransform());
      // Three of nine calls reset the transform. Otherwise the products would soon move every
      // shape out of the target, and a NaN in the matrix would survive each multiplication.
      default: return r.ResetTransform();
    }
  }

  void paint(Target& target) {
    Rasterizer& r = *target.rasterizer;
    switch (pick(14)) {
      case 0: return void(r.SetBackgroundColor(colors(target, 1).data()));
      case 1: return void(r.SetOverprint(!pick(3)));
      case 2: return void(pick(2) ? r.SetColorizeSource(pick(2)) : r.SetLinearBlending(pick(2)));
      case 3: return void(r.SetCoverageLevels(integer(260)));
      case 4: return void(r.SetImageFilters(choice<TextureFilter>(2), choice<TextureFilter>(3)));
      case 5: return r.SetLightParams({real(1), real(1), real(1)}, single(1));
      case 6: return r.SetSnapToPixel(pick(2));
      case 7: return r.SetLineMode(choice<LineMode>(2)), r.SetLineOptions(pick(2), pick(2));
      case 8:
      case 9:
      // The blend function and the foreground colour get three cases of fourteen each, so they
      // change more often than the other settings.
      case 10: return void(r.SetBlendFunc(choice<BlendOp>(29)));
      default: return void(r.SetForegroundColor(colors(target, 1).data()));
    }
  }

  void texture(Target& target) {
    Rasterizer& r = *target.rasterizer;
    auto& made = target.textures;
    // The image is made for every case, needed or not. It is freed on return, so a texture that
    // still pointed to its pixels would be caught by the address sanitizer when used.
    const Image i = image(target);
    const float focus = single(1);
    const int ramp = pick(9);
    Bytes out(20 * 12 * sizeof(Pixel_ACMYK16));
    switch (pick(18)) {
      // Whatever is returned goes into the list, including a null from a refused size or format.
      case 0: return made.push_back(r.CreateTexture(pick(2), {integer(20), integer(12)}, i.format));
      case 1:
      case 2:
        return made.push_back(r.CreateTextureFromPixels(pick(2), i.size, i.pixels.data(), i.stride,
                                                        i.format, i.source_format, i.palette.data(),
                                                        i.palette_count));
      case 3:
        return made.push_back(r.CreateGradientTexture(
            choice<GradientMode>(3), &focus, i.format,
            bytes(ramp * GetSizeOfPixelInBytes(i.format.type)).data(), ramp));
      case 4:
        return void(r.SetTextureSubImage(position(), i.size, i.pixels.data(), i.stride, i.format,
                                         i.source_format, i.palette.data(), i.palette_count));
      case 5: return void(r.CopyImageToTexture(position(), area()));
      // The pointer stays in the list, so it can be deleted again or bound later. The rasterizer
      // has to recognize it without reading what it points to.
      case 6: return void(r.DeleteTexture(made[pick(int(made.size()))]));
      case 7: return void(r.BindTexture(made[pick(int(made.size()))]));
      case 8: return void(r.SetActiveTextureStage(integer(2)));
      case 9: return void(r.SetTextureCombineMode(choice<CombineMode>(3)));
      case 10: return void(r.SetTextureFilters(choice<TextureFilter>(2), choice<TextureFilter>(3)));
      case 11:
        return void(pick(2) ? r.SetTextureMinLevel(integer(4)) : r.SetTextureMaxLevel(integer(4)));
      case 12: return void(r.SetTextureWrap(choice<WrapMode>(4), choice<WrapMode>(4)));
      case 13:
        return void(pick(2) ? r.SetTextureBorderColor(bytes(10).data())
                            : r.SetTextureGradientFocus(&focus));
      case 14: return void(r.GetTextureImage(out.data(), 0) && r.GetTextureBorderColor(out.data()));
      case 15:
        return void(r.RotateTextureTransform(real(1)) && r.ScaleTextureTransform(real(1), real(1)));
      default: return void(r.SetTextureTransform(matrix(one_of({0.01, 0.1, 1.0}))));
    }
  }

  // Takes a copy from before the drawing, then brings the copy up to date inside the clip
  // rectangle only. Any difference that remains was drawn outside. The larger rectangle covers the
  // biggest target, 40 by 20, so two of three drawings are unclipped.
  void draw_checked(Target& target) {
    const RectI wanted =
        pick(3) ? RectI{0, 0, 40, 20} : RectI{pick(9), pick(5), 9 + pick(30), 5 + pick(15)};
    target.rasterizer->SetClipRect(wanted);
    Bytes expected = target.memory;
    draw(target);
    const RectI inside = intersect_rect(wanted, {0, 0, target.size.x, target.size.y});
    for (int y = inside.y0; y < inside.y1; ++y) {
      // In a target 10 pixels wide with 4 bytes each, row 1 from x = 2 starts at byte (10 + 2) * 4
      // = 48.
      const int start = (y * target.size.x + inside.x0) * target.pixel_size();
      std::memcpy(&expected[start], &target.memory[start], inside.width() * target.pixel_size());
    }
    ASSERT_TRUE(expected == target.memory) << "drew outside the clip rectangle";
  }

  void draw(Target& target) {
    Rasterizer& r = *target.rasterizer;
    // The two points are in no order, so a rectangle made from them can be reversed.
    const PointD p = point(), q = point();
    const PointI size{pick(30), pick(12)};
    switch (pick(16)) {
      case 0: return r.Clear(colors(target, 1).data());
      case 1: return r.FillRectangle({p.x, p.y, q.x, q.y});
      case 2:
        return pick(2) ? r.FillCircle(p, single(12))
                       : r.FillCircleWithOutline(p, single(12), single(4));
      case 3:
        // The bitmap has exactly the bytes that its size and stride call for, and none if either
        // side is 0.
        return void(r.DrawMonochromeBitmap(
            position(), size, bytes((size.x + 7) / 8 * size.y).data(), (size.x + 7) / 8));
      case 4:
        return void(r.DrawCoverageBitmap(position(), size, bytes(size.x * size.y).data(), size.x));
      case 5:
      case 6: return void(r.DrawPixelSource(position(), area(), choice<BlendOp>(22), single(1)));
      case 7:
      case 8: return draw_image(target, p, q);
      default: return draw_points(target, pick(9));
    }
  }

  void draw_image(Target& target, PointD p, PointD q) {
    const Image i = image(target);
    const RectI src = area();
    // Half of the images are drawn without scaling. The sides are converted before the subtraction
    // because the difference of two extreme integers overflows an int.
    if (pick(2)) q = p + PointD{double(src.x1) - src.x0, double(src.y1) - src.y0};
    target.rasterizer->DrawImage({p.x, p.y, q.x, q.y}, src, i.size, i.pixels.data(), i.stride,
                                 pick(2), i.format, i.source_format, i.palette.data(),
                                 i.palette_count);
  }

  // The same few points, eight at most and possibly none, are put into the form that each function
  // takes.
  void draw_points(Target& target, uint32_t count) {
    Rasterizer& r = *target.rasterizer;
    std::vector<PointD> flat(count), scratch(pick(6));
    std::vector<QelPointZ> deep(count);
    std::vector<float> uv(2 * count);
    Corvane::SegmentPath segments;
    for (uint32_t i = 0; i < count; ++i) {
      flat[i] = point();
      deep[i] = {flat[i].x, flat[i].y, real(65535)};
      // All first coordinates come before all second ones: with 3 points, point 0 uses uv[0] and
      // uv[3].
      uv[i] = single(2), uv[count + i] = single(2);
      segments.elements.push_back({flat[i], one_of<uint32_t>({1, 1, 1, 8, 2})});
    }
    Corvane::LinearPath linear;
    linear.AddFigure(flat);
    linear.flags = segments.flags = random_();
    Corvane::TriangleList list;
    list.AddPart(choice<Corvane::TriangleList::Kind>(4), flat);
    // One list in eight has a header whose count need not match the coordinates that follow, so
    // the list can't be walked by the header alone.
    if (!pick(8)) list.elements[0].header.coordinate_count = integer(20);
    const PointD* points = flat.data();

    using R = Rasterizer;
    switch (pick(12)) {
      case 0:
        return (r.*one_of({&R::FillTriangles, &R::FillTriangleStrip, &R::FillTriangleFan}))(points,
                                                                                            count);
      case 1:
        return (r.*one_of({&R::FillShadedTriangles, &R::FillShadedTriangleStrip,
                           &R::FillShadedTriangleFan}))(points, colors(target, count).data(),
                                                        count);
      case 2:
        return (r.*one_of({&R::FillTexturedTriangles, &R::FillTexturedTriangleStrip,
                           &R::FillTexturedTriangleFan}))(deep.data(), uv.data(), count);
      case 3: return r.FillLitTriangles(deep.data(), count);
      case 4: return void(r.FillDepthPolygon(deep.data(), count));
      case 5: return void(r.FillConvexPolygon(points, count));
      // The scratch buffer holds five points at most and is sometimes empty, so it can be too
      // small for the list.
      case 6: return r.FillTriangleList(list, scratch.data(), scratch.size() * sizeof(PointD));
      case 7: return void(r.FillLinearPath(linear));
      case 8: return void(r.FillSegmentPath(segments));
      case 9: return void(r.FillPolyPolygon(&points, &count, pick(2), pick(2)));
      case 10: return void(r.DrawLines(points, count));
      default: return void(r.DrawPolyline(points, count, pick(2)));
    }
  }

  std::mt19937 random_;
  Target targets_[2];
};

// Text that is not a number counts as 0, because atol returns that.
unsigned from_environment(const char* name, unsigned otherwise) {
  const char* text = std::getenv(name);
  return text ? unsigned(std::atol(text)) : otherwise;
}

// A signal handler gets nothing but the signal's number, so the seed has to be global.
unsigned running_seed;

// Standard error is captured, since refused images are reported there; a crash has to pass it on.
void report_crash(int) {
  std::printf("%.6000s\nCrashed with RANDOM_CALLS_SEED=%u\n",
              testing::internal::GetCapturedStderr().c_str(), running_seed);
  // _Exit doesn't flush the streams, so without this the seed could be lost. The handler must not
  // return either: after a segmentation fault the same instruction would run again.
  std::fflush(stdout);
  std::_Exit(1);
}

TEST(RandomCalls, DoNoHarm) {
  const auto on_abort = std::signal(SIGABRT, report_crash),
             on_fault = std::signal(SIGSEGV, report_crash);
  const unsigned first = from_environment("RANDOM_CALLS_SEED", 0),
                 runs = from_environment("RANDOM_CALLS_RUNS", 200);
  // The subtraction is unsigned, so the number of runs is right even if the seed wraps: from
  // 4294967295, two runs use that seed and 0. The first failure ends the loop.
  for (running_seed = first; running_seed - first < runs && !HasFailure(); ++running_seed) {
    SCOPED_TRACE(testing::Message() << "RANDOM_CALLS_SEED=" << running_seed);
    testing::internal::CaptureStderr();
    RandomHost host(running_seed);
    for (int call = 0; call < 500 && !HasFailure(); ++call) host.call();
    host.check_that_it_still_works();
    // Ends the capture and drops its text. GoogleTest allows one capture of standard error at a
    // time, so the next run could not begin its own without this.
    testing::internal::GetCapturedStderr();
  }
  std::signal(SIGABRT, on_abort);
  std::signal(SIGSEGV, on_fault);
}

}  // namespace
