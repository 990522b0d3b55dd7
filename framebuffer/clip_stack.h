// Nested clip levels, each one bit of the samples' clip bytes.
//
// Seven bits take the levels in turn. The eighth level needs the first one's bit, so that level's
// plane is saved until it is current again. If the saved level was kept it must go on clipping: the
// last bit holds the intersection of all such levels.
#pragma once

#include <boost/container/small_vector.hpp>
#include <boost/container/vector.hpp>
#include <cstdint>

#include "pipeline/setup.h"
#include "pipeline/surface.h"
#include "platform/memory.h"

// A region of samples.
struct ClipPlane {
  uint8_t bit;
  bool inverted = false;  // A clear bit means inside.
  RectI rect{};           // No bit is set outside it.
};

// What a level remembers while others are open above it.
struct ClipContext {
  bool kept = false;  // It goes on clipping.
  ClipMergeMode push_mode = ClipMergeMode::Union;
  ClipCombineMode saved_combine_mode = ClipCombineMode::Add;
  RectI saved_clip_rect{};
};

struct ClipLevel {
  ClipPlane plane;
  ClipContext context{};
};

// Starts with one level, which is empty and can't be closed.
class ClipStack {
 public:
  // Again whenever the clip bytes have moved.
  void attach(const Surface& surface) { surface_ = surface; }

  // Opens an empty level above the current one. Out of memory it changes nothing.
  [[nodiscard]] bool open(const ClipContext& outgoing);

  // Closes the current level, if asked after merging it into the one below by that one's push mode.
  // Gives that one's context back.
  ClipContext close(bool merge);

  // These change the current level.
  void reset(ClipReset how);
  void copy_previous();
  void note_drawn(const RectI& box) { current().rect = unite_rect(current().rect, box); }

  // Levels that let everything pass are left out, but not a current one that is about to change.
  ClipTest clip_test(bool toggling) const;

  // What adds to, removes from or toggles the current region.
  ClipWriteOp clip_write_op(ClipCombineMode mode) const;

 private:
  static constexpr size_t level_bits = 7;

  struct ClipState {
    ClipPlane saved_kept;
    RectI area;
    Buffer<uint8_t> mask_bytes;
  };

  ClipPlane& current() { return levels_.back().plane; }
  ClipPlane& previous() { return levels_[levels_.size() - 2].plane; }
  bool push_clip_state();
  void pop_clip_state();

  Surface surface_;
  boost::container::small_vector<ClipLevel, level_bits> levels_{ClipLevel{{1}}};
  ClipPlane saved_kept_{1 << level_bits, true};
  boost::container::vector<ClipState> saved_;  // For the lowest levels.
};
