// Lets each allocation of a session fail in turn. A DLL has an allocator of its own, so this host
// is linked with the library's parts and replaces the allocator for all of them.

#include <mm_malloc.h>

#include <algorithm>
#include <functional>
#include <new>

#include "tests/host/host.h"

namespace {

// Holds how many more allocations succeed. The failing one takes it to -1, so only one allocation
// fails each time it is set.
int allocations_until_failure = -1;  // Negative: none will fail.
int live_blocks = 0;
// Only grows, because releases do not lower it. Two readings that are equal prove that nothing was
// allocated between them.
size_t bytes_taken = 0;

// Once the count is set to 0, large blocks are filled with a pattern and listed.
constexpr size_t large_block = 1 << 20;
constexpr uint8_t untouched = 0xA5;
std::pair<const uint8_t*, size_t> watched[16];
// Starts as if the list were full, so no block is filled or listed until a test sets it to 0.
int watched_count = std::size(watched);

void* allocate(size_t size) noexcept {
  // With 2, two allocations pass and leave 0, and the third fails. A failed request returns before
  // the counters, so it adds neither a block nor bytes.
  if (allocations_until_failure >= 0 && allocations_until_failure-- == 0) return nullptr;
  ++live_blocks;
  bytes_taken += size;
  // Each block is aligned to 64 bytes, so the aligned form of operator new below can ignore its
  // alignment argument. A request for nothing still asks for one byte.
  void* block = _mm_malloc(std::max<size_t>(size, 1), 64);
  if (block && size >= large_block && watched_count < int(std::size(watched))) {
    watched[watched_count++] = {static_cast<uint8_t*>(std::memset(block, untouched, size)), size};
  }
  return block;
}

void release(void* block) noexcept {
  // Deleting null is allowed and must not lower the count, since no block was counted for it.
  if (block) --live_blocks;
  _mm_free(block);
}

}  // namespace

void* operator new(size_t size) {
  if (void* block = allocate(size)) return block;
  throw std::bad_alloc();
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return allocate(size); }
void* operator new(size_t size, std::align_val_t, const std::nothrow_t&) noexcept {
  return allocate(size);
}
void operator delete(void* block) noexcept { release(block); }
void operator delete(void* block, size_t) noexcept { release(block); }
void operator delete(void* block, std::align_val_t) noexcept { release(block); }

namespace {

// Every call that allocates, each on what the ones before it made.
class Session {
 public:
  // Runs while the counter is still negative, so the buffers and the path that the session owns
  // are made without failures.
  Session() {
    effects_[0].type = LayerEffectType::Invert;
    effects_[1].type = LayerEffectType::DropShadow;
    effects_[2].type = LayerEffectType::Bloom;
    effects_[1].amount = 3;
    effects_[2].bloom = {1, 0.5f};
    for (size_t i = 0; i < texels_.size(); ++i) texels_[i] = uint8_t(i * 37);
    path_.AddFigure({std::begin(star_), std::end(star_)});
  }

  // Whether an allocation failed.
  bool run(int failing) {
    allocations_until_failure = failing;
    call("create", [&] { return r_.reset(CreateRasterizer()), bool(r_); });
    call("create layer", [&] { return layer_.reset(CreateRasterizer()), bool(layer_); });
    call("attach", [&] { return r_->Attach(memory.data(), {16, 8}, at_level(cmyk8, 2)); });
    call("attach layer", [&] {
      return layer_->Attach(layer_memory_.data(), {24, 12}, {ColorModel::DeviceNProcess, {}, 1, 5});
    });
    call("colorants", [&] { return r_->SetChannelCount(5, memory.data()); });
    clip();
    draw_shapes();
    draw_textures();
    draw_layer();
    r_->Resolve(nullptr, false);
    // Both rasterizers are released inside the run, so that the caller can compare block counts
    // while the session still exists.
    r_.reset();
    layer_.reset();
    // A negative counter means that the failure was used up. If it is still 0 or more, the session
    // made too few allocations to reach it, and the exchange disarms it before other code
    // allocates.
    return std::exchange(allocations_until_failure, -1) < 0;
  }

  Bytes memory = Bytes(16 * 8 * 6);

 private:
  // A call must report the failure, unless it can do without the memory, and then work.
  template <class Call>
  void call(const char* name, Call make_call, bool can_do_without = false) {
    // The counter is read before the call and again after it, so a failure is charged to the call
    // in which it happened and not to a later one.
    const bool armed = allocations_until_failure >= 0, succeeded = make_call();
    const bool failed_here = armed && allocations_until_failure < 0;
    if (!can_do_without) {
      EXPECT_EQ(succeeded, !failed_here) << name;
    }
    if (failed_here) {
      // The counter is negative by now, so the second attempt has all the memory it asks for. It
      // must also leave the state that a first success would have left, because the finished
      // picture is compared later.
      EXPECT_TRUE(make_call()) << name;
    }
  }

  void clip() {
    r_->SetDrawingMode(DrawingMode::ClipMaskMode);
    r_->ResetClipMask(ClipReset::Everything);
    // Ten levels make the saved clips and transforms pile up, so that their storage is tested as
    // well. The first level leaves out column 0, and the others cover the whole surface.
    for (int level = 0; level < 10; ++level) {
      call("clip", [&] { return r_->BeginClip(true); });
      r_->FillRectangle({level == 0 ? 1. : 0., 0, 16, 8});
      call("transform", [&] { return r_->PushTransform(); });
    }
    call("nested clip", [&] { return r_->PushClip(ClipMergeMode::Difference); });
    r_->FillCircle({3, 3}, 1);
    r_->SetDrawingMode(DrawingMode::PaintMode);
  }

  void draw_shapes() {
    call("polygon", [&] { return r_->FillConvexPolygon(star_, 3); });
    call("path", [&] { return r_->FillLinearPath(path_); });
  }

  void draw_textures() {
    const PixelFormat format{enumPixelFormat::ACMYK8};
    const uint8_t* texels = texels_.data();
    const float focus = 0;
    call("gradient", [&] {
      return r_->CreateGradientTexture(GradientMode::Radial, &focus, format, texels, 8) != nullptr;
    });
    call("texture", [&] {
      return r_->CreateTextureFromPixels(true, {7, 5}, texels, 40, format, {}, nullptr, 0) !=
             nullptr;
    });
    r_->FillRectangle({0, 0, 2, 8});
    call("empty texture", [&] { return r_->CreateTexture(false, {4, 4}, format) != nullptr; });
    call("upload", [&] { return r_->CopyImageToTexture({}, {0, 0, 4, 4}); });
    call("image", [&] {
      return r_->DrawImage({9, 0, 13, 4}, {0, 0, 4, 4}, {8, 8}, texels, 40, false, format, {},
                           nullptr, 0);
    });
    call("palette", [&] {
      return r_->DrawImage({9, 4, 13, 8}, {0, 0, 4, 4}, {8, 8}, texels, 1, false, format,
                           {enumPixelFormat::Index1}, texels, 2);
    });
    r_->SetBlendOp(BlendOp::copy);  // Drawing it twice is the same as once.
    // At a quarter of the size, the 8 by 8 image shrinks to 2 by 2 pixels at columns 14 and 15.
    r_->ScaleTransform(0.25, 0.25);
    call(
        "minified",
        [&] {
          return r_->DrawImage({56, 0, 64, 8}, {0, 0, 8, 8}, {8, 8}, texels, 40, true, format, {},
                               nullptr, 0);
        },
        true);
  }

  void draw_layer() {
    call("own layer", [&] { return r_->DrawPixelSource({1, 0}, {0, 0, 3, 3}, BlendOp::copy, 1); });
    r_->SetPixelSource(layer_.get());
    // The first round has the Invert effect alone, and the second adds the shadow and the bloom.
    // Screen applied twice differs from once, so a failed call that had already painted would
    // spoil the comparison of pictures.
    for (size_t count : {1, 3}) {
      call("effects", [&] { return r_->SetLayerEffects({effects_, count}); });
      call("layer", [&] {
        return r_->DrawPixelSource({4, 4}, {0, 0, 3, 3}, BlendOp::screen, 0.5f);
      });
    }
  }

  const PointD star_[5] = {{8, 0}, {12, 8}, {1, 3}, {15, 3}, {4, 8}};
  Corvane::LinearPath path_;
  LayerEffect effects_[3];
  Bytes texels_ = Bytes(8 * 8 * 5), layer_memory_ = Bytes(24 * 12 * 6);
  std::unique_ptr<Rasterizer> r_, layer_;
};

TEST(OutOfMemory, IsReportedLeaksNothingAndPasses) {
  Session undisturbed;
  undisturbed.run(-1);
  int failing = 0;
  // Fails the first allocation, then the second, and so on, until a session finishes without
  // reaching the chosen one. A failed check ends the loop early.
  for (bool failed = true; failed && !HasFailure(); ++failing) {
    SCOPED_TRACE(failing);
    Session session;
    // Counted after the session is built, so its own buffers are on both sides of the difference.
    const int before = live_blocks;
    failed = session.run(failing);
    EXPECT_EQ(live_blocks - before, 0);
    EXPECT_EQ(session.memory, undisturbed.memory);
  }
  // Keeps the loop from passing after a few rounds, as it would if the library's allocations did
  // not go through the operators above.
  EXPECT_GT(failing, 40);
}

TEST(Memory, AntiAliasingTouchesLittleBesidesOneImage) {
  constexpr int side = 600;
  std::vector<Pixel_ARGB8> pixels(side * side);
  const std::unique_ptr<Rasterizer> r(CreateRasterizer());
  watched_count = 0;
  ASSERT_TRUE(r->Attach(pixels.data(), {side, side}, at_level(rgb8, 4)));
  // Read after attaching: from here on, clipping, two hundred circles and depth must manage
  // without new memory.
  const size_t taken = bytes_taken;
  r->SetDrawingMode(DrawingMode::ClipMaskMode);
  r->ResetClipMask(ClipReset::Everything);
  r->SetDrawingMode(DrawingMode::PaintMode);
  for (float radius = 100; radius < 300; ++radius) {  // Each frame gives its cells back.
    r->Clear(&pixels[0]);
    r->FillCircle({300, 300}, radius);
  }
  r->EnableDepth();
  r->FillCircle({9, 9}, 5);
  EXPECT_EQ(bytes_taken, taken);

  size_t all = 0, touched = 0;
  // Filling the count up again stops the watching, while i walks through the blocks listed so far.
  for (int i = std::exchange(watched_count, int(std::size(watched))); i-- > 0;) {
    const auto [block, size] = watched[i];
    all += size;
    // A byte that still holds the pattern counts as untouched, even if that same value was written
    // to it.
    touched += size - std::count(block, block + size, untouched);
  }
  // More than 25,200,000 bytes must be reserved but fewer than 2,160,000 written. One image of
  // four bytes per pixel takes 1,440,000 of those.
  EXPECT_GT(all, side * side * 70u);
  EXPECT_LT(touched, side * side * 6u);
}

TEST(Memory, DeepClipsSaveALargeRegionOnce) {
  constexpr int side = 256;
  Host host({side, side});
  host->SetDrawingMode(DrawingMode::ClipMaskMode);
  host->ResetClipMask(ClipReset::Nothing);
  host->FillRectangle({0, 0, side, side});
  const size_t before = bytes_taken;
  for (int level = 0; level < 40; ++level) {
    ASSERT_TRUE(host->BeginClip(level == 0));
    host->FillRectangle({0, 0, 8, 8});
  }
  // The limit is 131,072 bytes. Saving all 65,536 pixels at each of the 40 levels would take
  // 2,621,440, even at one byte per pixel.
  EXPECT_LT(bytes_taken - before, 2u * side * side);
}

}  // namespace
