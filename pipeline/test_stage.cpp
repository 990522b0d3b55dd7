// Clip and depth tests, sixteen samples at a time.
#include "pipeline/test_stage.h"

#include <algorithm>

#include "pipeline/runs.h"
#include "platform/lanes.h"

namespace {

// This and SlopingDepths yield a span's depths from left to right, eight at a time.
class LevelDepths {
 public:
  // The slope and the position go unused; they are taken so that test_span can construct either
  // class alike.
  LevelDepths(uint16_t depth, const DepthSlope*, float, int) : depths_(U16x8{} + depth) {}

  U16x8 next() const { return depths_; }

 private:
  U16x8 depths_;
};

// Keeps a depth in fixed point with 12 fraction bits. A rise of 1.5 per column is a step_ of 6144,
// so from z_ = 0 the first eight columns get 0, 1, 3, 4, 6, 7, 9 and 10.
class SlopingDepths {
 public:
  // A longer step leaves the range at once just the same, and eight of these don't overflow.
  SlopingDepths(uint16_t, const DepthSlope* slope, float x, int y)
      : step_(std::clamp(slope->step, -range, range)), offsets_{0, step_, 2 * step_, 3 * step_} {
    // The limit isn't range - 1, because a float can't hold that number: it would round up to
    // range.
    const F32x4 start = splat(x * slope->dz_dx + float(y) * slope->dz_dy + slope->z0);
    z_ = round_to_int(limited_to(start, splat(65535 << fraction_bits)))[0];
  }

  U16x8 next() {
    const I32x4 low = z_ + offsets_, high = low + 4 * step_;
    // Eight of the longest steps make 2^31, hence the 64 bits. With z_ held below range, the
    // farthest lane, z_ + 7 * step_, still fits an int. A depth that has run off either end stays
    // there.
    z_ = int(std::clamp<int64_t>(z_ + int64_t{8} * step_, 0, range - 1));
    return narrow(low >> fraction_bits, high >> fraction_bits);
  }

 private:
  static constexpr int fraction_bits = 12;
  static constexpr int range = 65536 << fraction_bits;

  int z_, step_;
  I32x4 offsets_;
};

template <DepthMode mode>
I16x8 depth_passes(U16x8 depths, U16x8 stored) {
  // SSE2 orders 16-bit lanes only as signed numbers. So less-or-equal asks whether the saturated
  // difference is 0, and less flips the top bits, which turns unsigned order into signed order.
  if (mode >= DepthMode::depth_lequal) return sub_saturated(depths, stored) == 0;
  return I16x8(depths ^ 0x8000) < I16x8(stored ^ 0x8000);
}

// Each lane of the condition must be all ones or all zeros. Lanes that aren't chosen are written
// back as they were.
void store_where(uint16_t* to, __m128i condition, U16x8 depths) {
  store(to, (depths & U16x8(condition)) | (load<U16x8>(to) & ~U16x8(condition)));
}

// Narrows `passed`, a byte for each of sixteen samples from x on, to those that also pass in depth.
template <DepthMode mode, class Depths>
U8x16 test_depths(const uint16_t* stored, uint16_t* written, int x, Depths& depths, U8x16 passed) {
  // Both are drawn even if no sample passes, so that `depths` stays in step with x.
  const U16x8 low = depths.next(), high = depths.next();
  if (mode >= DepthMode::depth_less) {
    passed &= U8x16(_mm_packs_epi16(bits(depth_passes<mode>(low, load<U16x8>(stored + x))),
                                    bits(depth_passes<mode>(high, load<U16x8>(stored + x + 8)))));
  }
  if (writes_depth(mode)) {
    store_where(written + x, _mm_unpacklo_epi8(bits(passed), bits(passed)), low);
    store_where(written + x + 8, _mm_unpackhi_epi8(bits(passed), bits(passed)), high);
  }
  return passed;
}

U8x16 first_bytes(int count) {
  // Sixteen bytes of 0xFF, then sixteen zeros. For a count of 5 the load starts at byte 11 and
  // takes five of the first and eleven of the second. The count must lie from 0 to 16.
  static constexpr uint32_t window[8] = {~0u, ~0u, ~0u, ~0u};
  return load<U8x16>(reinterpret_cast<const uint8_t*>(window) + 16 - count);
}

}  // namespace

template <DepthMode mode, class Depths>
Span* TestStage::test_span(const TestStage& test, const Surface& surface, const Span& span,
                           const DepthSlope* slope, Span* runs) {
  const U8x16 active = U8x16{} + test.active_levels_, expected = U8x16{} + test.expected_bits_;
  const U8x16 cleared = U8x16{} + test.cleared_bits_, flipped = U8x16{} + test.flipped_bits_;
  const bool reads_clip = test.reads_clip(), writes_clip = test.writes_clip();
  SubScanlineRow& row = surface.rows[span.y];
  // write() goes before read(): it may move the row from the shared blank one to its own memory,
  // and the pointers read below are to name that.
  uint8_t* const new_clip = writes_clip ? row.clip.write(surface.width) : nullptr;
  uint16_t* const new_depths = writes_depth(mode) ? row.depth.write(surface.width) : nullptr;
  const uint8_t* const clip = row.clip.read();
  const uint16_t* const stored = row.depth.read();
  Depths depths(test.depth_, slope, float(span.x0) + row.sample_position, span.y);

  return find_runs(span, runs, [&](int x, int count) {
    const U8x16 levels = reads_clip ? load<U8x16>(clip + x) : U8x16{};
    // With active levels 3 and expected bits 1, a clip byte of 5 passes, since (5 ^ 1) & 3 is 0,
    // while 2 fails.
    U8x16 passed = first_bytes(count) & U8x16(((levels ^ expected) & active) == 0);
    if (mode != DepthMode::depth_off)
      passed = test_depths<mode>(stored, new_depths, x, depths, passed);
    if (writes_clip) store(new_clip + x, (levels & ~(passed & cleared)) ^ (passed & flipped));
    return byte_mask(passed);
  });
}

// With nothing to write and no depths to follow, four registers can be looked at together.
Span* TestStage::test_clip_alone(const TestStage& test, const Surface& surface, const Span& span,
                                 const DepthSlope*, Span* runs) {
  const U8x16 active = U8x16{} + test.active_levels_, expected = active & test.expected_bits_;
  const uint8_t* const clip = surface.rows[span.y].clip.read();
  return find_runs<64>(span, runs, [&](int x, int count) {
    const auto inside = [&](int i) {
      return uint64_t{byte_mask((load<U8x16>(clip + x + i) & active) == expected)} << i;
    };
    const uint64_t set = count <= 16 ? inside(0) : inside(0) | inside(16) | inside(32) | inside(48);
    // Drops what was read past the span: a count of 5 keeps the bits 0x1F. The count must be at
    // least 1, as a shift by 64 is undefined.
    return set & ~0ull >> (64 - count);
  });
}

Span* TestStage::pass_span(const TestStage&, const Surface&, const Span& span, const DepthSlope*,
                           Span* runs) {
  *runs = span;
  return runs + 1;
}

TestStage::TestStage(const PipelineSetup& setup, PipelineOutput output)
    : depth_(setup.depth_value),
      active_levels_(setup.clip.active_levels),
      expected_bits_(setup.clip.expected_bits) {
  const bool toggles = toggles_clip(setup.depth_mode);
  // The toggling modes test as the two before them do: 6 becomes 4, and 7 becomes 5.
  int mode = int(setup.depth_mode) - (toggles ? 2 : 0);
  switch (output) {
    case PipelineOutput::Pixels: flipped_bits_ = toggles ? setup.clip.clip_bit : 0; break;
    // Counting changes neither plane: the write bit goes, and flipped_bits_ stays 0.
    case PipelineOutput::Count: mode &= ~1; break;
    case PipelineOutput::ClipBits:
      active_levels_ = 0;  // The clip doesn't limit its own making.
      // Or clears and then flips, which sets the bit; AndNot only clears, and Xor only flips.
      cleared_bits_ = setup.clip_write_op == ClipWriteOp::Xor ? 0 : setup.clip.clip_bit;
      flipped_bits_ = setup.clip_write_op == ClipWriteOp::AndNot ? 0 : setup.clip.clip_bit;
      break;
  }
  mode_ = DepthMode(mode);
  if (passes_all()) return;
  if (mode_ == DepthMode::depth_off && !writes()) {
    level_ = sloping_ = test_clip_alone;
    return;
  }

  using M = DepthMode;
  // Indexed by the mode's number, so the rows must keep DepthMode's order.
  static constexpr TestFn* tests[][2] = {
      {test_span<M::depth_off, LevelDepths>, test_span<M::depth_off, LevelDepths>},
      {test_span<M::depth_write, LevelDepths>, test_span<M::depth_write, SlopingDepths>},
      {test_span<M::depth_less, LevelDepths>, test_span<M::depth_less, SlopingDepths>},
      {test_span<M::depth_less_write, LevelDepths>, test_span<M::depth_less_write, SlopingDepths>},
      {test_span<M::depth_lequal, LevelDepths>, test_span<M::depth_lequal, SlopingDepths>},
      {test_span<M::depth_lequal_write, LevelDepths>,
       test_span<M::depth_lequal_write, SlopingDepths>},
  };
  level_ = tests[mode][0];
  // Clip drawing and counting know no slope.
  sloping_ = tests[mode][output == PipelineOutput::Pixels];
}
