/*
 * Keeps nested clip regions as bits in the surface's clip bytes, one bit to a level. A sample is
 * inside a level where its bit differs from the plane's `inverted`, and beyond the plane's
 * rectangle the bit is clear; merging, resetting and testing all rely on this. When the bits run
 * out, opening a level saves the oldest one's bytes and, if it is kept, folds it into
 * `saved_kept_`; closing brings it back once it is needed. clip_test gives the bits to compare,
 * and clip_write_op the way to change the current level.
 */
#include "framebuffer/clip_stack.h"

#include <algorithm>

#include "platform/lanes.h"

namespace {

// Goes up to 15 columns beyond the area, so the change must be right for those too. It must also
// leave a byte of 0 as it is, since blank rows are passed over.
template <class Change>
void change_clip_bytes(const Surface& surface, const RectI& area, Change change) {
  for (int y = area.y0; y < area.y1; ++y) {
    if (surface.rows[y].clip.blank()) continue;
    uint8_t* bytes = surface.rows[y].clip.write(surface.width);
    // With x0 = 5 and x1 = 22 this writes columns 5 to 36, so the rows need room for that.
    for (int x = area.x0; x < area.x1; x += 16) store(bytes + x, change(load<U8x16>(bytes + x)));
  }
}

void clear_clip_plane(const Surface& surface, ClipPlane& plane) {
  change_clip_bytes(surface, plane.rect,
                    [others = uint8_t(~plane.bit)](U8x16 bytes) { return bytes & others; });
  plane.rect = {};
}

bool merged(ClipMergeMode mode, bool in_dst, bool in_src) {
  switch (mode) {
    case ClipMergeMode::Union: return in_dst || in_src;
    case ClipMergeMode::Difference: return in_dst && !in_src;
    case ClipMergeMode::Xor: return in_dst != in_src;
    default: return in_dst && in_src;
  }
}

// The result's polarity is what comes out where both bits are clear, so those stay clear. Three
// cases remain, and each lies within a rectangle that is known.
void merge_clip_level(const Surface& surface, ClipPlane& dst, const ClipPlane& src,
                      ClipMergeMode mode) {
  const bool inverted = merged(mode, dst.inverted, src.inverted);
  // Turns two stored bits into inside or outside, merges those, and turns the result back into a
  // bit. Take a Union of an inverted dst and a plain src: the result is inverted, and the bit is
  // set where dst's alone was, clear in the other two cases.
  const auto new_bit = [&](bool d, bool s) -> uint8_t {
    return merged(mode, d != dst.inverted, s != src.inverted) != inverted ? dst.bit : 0;
  };
  const uint8_t dst_only = new_bit(true, false), src_only = new_bit(false, true),
                both = new_bit(true, true);
  const auto bounds = [&](bool of_dst, bool of_src, bool of_both) {
    return unite_rect(unite_rect(of_dst ? dst.rect : RectI{}, of_src ? src.rect : RectI{}),
                      of_both ? intersect_rect(dst.rect, src.rect) : RectI{});
  };

  // Visits just the cases where dst's bit changes. In the Union above that is the overlap, where
  // it must be cleared.
  change_clip_bytes(surface, bounds(!dst_only, src_only, !both), [=](U8x16 bytes) {
    const U8x16 d = U8x16((bytes & dst.bit) != 0), s = U8x16((bytes & src.bit) != 0);
    return (bytes & uint8_t(~dst.bit)) | (d & ~s & dst_only) | (~d & s & src_only) | (d & s & both);
  });
  dst = {dst.bit, inverted, bounds(dst_only, src_only, both)};
}

}  // namespace

bool ClipStack::open(const ClipContext& outgoing) {
  const size_t index = levels_.size();
  if (!try_grow([&] { levels_.push_back({{uint8_t(1 << index % level_bits)}}); })) return false;
  // Level n shares its bit with level n - level_bits, which must be saved first. If that fails,
  // the new level goes again and the stack is as before.
  if (index - saved_.size() == level_bits && !push_clip_state()) {
    levels_.pop_back();
    return false;
  }
  levels_[index - 1].context = outgoing;
  return true;
}

ClipContext ClipStack::close(bool merge) {
  // The level below becomes the current one, and may be merged into first, so its bits must be
  // back in the bytes by then.
  if (saved_.size() == levels_.size() - 1) pop_clip_state();
  const ClipContext below = levels_[levels_.size() - 2].context;
  if (merge) merge_clip_level(surface_, previous(), current(), below.push_mode);
  clear_clip_plane(surface_, current());
  levels_.pop_back();
  return below;
}

void ClipStack::reset(ClipReset how) {
  if (how != ClipReset::Invert) clear_clip_plane(surface_, current());
  // Everything is an inverted plane with no bits set. Invert flips the flag and touches no bytes.
  current().inverted =
      how == ClipReset::Invert ? !current().inverted : how == ClipReset::Everything;
}

void ClipStack::copy_previous() {
  // This gives an exact copy if the current region is empty; otherwise the previous one is added
  // to it.
  merge_clip_level(surface_, current(), previous(), ClipMergeMode::Union);
}

ClipTest ClipStack::clip_test(bool toggling) const {
  ClipTest test;
  const auto add = [&](const ClipPlane& plane, bool changing = false) {
    // An inverted plane with no bits set shuts nothing out, so it needs no test, unless the
    // drawing is about to toggle its bits.
    if (plane.inverted && plane.rect.empty() && !changing) return;
    test.active_levels |= plane.bit;
    if (!plane.inverted) test.expected_bits |= plane.bit;
  };
  add(saved_kept_);
  for (size_t i = saved_.size(); i + 1 < levels_.size(); ++i) {
    if (levels_[i].context.kept) add(levels_[i].plane);
  }
  add(levels_.back().plane, toggling);
  test.clip_bit = levels_.back().plane.bit;
  return test;
}

ClipWriteOp ClipStack::clip_write_op(ClipCombineMode mode) const {
  if (mode == ClipCombineMode::Toggle) return ClipWriteOp::Xor;
  // Adding to an inverted plane clears bits, since there a clear bit means inside.
  return (mode == ClipCombineMode::Add) != levels_.back().plane.inverted ? ClipWriteOp::Or
                                                                         : ClipWriteOp::AndNot;
}

// Frees the oldest level's bit. Its record stays as it is, for when the plane comes back.
bool ClipStack::push_clip_state() {
  const ClipLevel& oldest = levels_[saved_.size()];
  // Beyond the level's own rectangle, the kept levels' bit changes only if this one cuts that away.
  const bool cuts_kept = oldest.context.kept && !oldest.plane.inverted;
  const RectI area = unite_rect(oldest.plane.rect, cuts_kept ? saved_kept_.rect : RectI{});
  ClipState state{saved_kept_, area, {}};
  if (!state.mask_bytes.reserve(size_t(area.width()) * area.height())) return false;
  uint8_t* out = state.mask_bytes.data();
  for (int y = area.y0; y < area.y1; ++y)
    out = std::copy_n(surface_.rows[y].clip.read() + area.x0, area.width(), out);
  // Both steps that can fail come before the first change to the clip bytes, so a false leaves
  // them as they were.
  if (!try_grow([&] { saved_.push_back(std::move(state)); })) return false;

  ClipPlane plane = oldest.plane;
  if (oldest.context.kept)
    merge_clip_level(surface_, saved_kept_, plane, ClipMergeMode::Intersection);
  clear_clip_plane(surface_, plane);
  return true;
}

void ClipStack::pop_clip_state() {
  const ClipState& state = saved_.back();
  const uint8_t bits = levels_[saved_.size() - 1].plane.bit | saved_kept_.bit;
  const RectI& area = state.area;
  const uint8_t* in = state.mask_bytes.data();
  for (int y = area.y0; y < area.y1; ++y, in += area.width()) {
    if (surface_.rows[y].clip.blank()) continue;
    uint8_t* bytes = surface_.rows[y].clip.write(surface_.width) + area.x0;
    // Restores the two bits that saving changed and keeps those of other levels: with bits = 3, a
    // byte of 6 and a saved 1 give 4 | 1 = 5.
    for (int i = 0; i < area.width(); ++i) bytes[i] = (bytes[i] & ~bits) | (in[i] & bits);
  }
  saved_kept_ = state.saved_kept;
  saved_.pop_back();
}
