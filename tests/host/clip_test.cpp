// Clip levels, against a model that keeps each region as a set of pixels.

#include <bitset>
#include <random>

#include "tests/host/host.h"

namespace {

// Random clip commands go both to a rasterizer and to a stack of plain pixel sets, and at
// intervals the two are compared by painting white through the clip. The stack holds a base level,
// the levels begun above it and, on top, up to six nested ones. What the host answers is asserted
// before the model follows, so both stay in step. A comparison merges the nested levels on both
// sides first, which makes it a part of the sequence too. Two further tests cover the nesting
// limit and the emptiness of a new level.
constexpr int width = 37, height = 5;
using Region = std::bitset<width * height>;

Region region_of(const RectI& rect) {
  Region region;
  for (int y = rect.y0; y < rect.y1; ++y) {
    for (int x = rect.x0; x < rect.x1; ++x) region.set(y * width + x);
  }
  return region;
}

class ClipModel {
 public:
  ClipModel(int level, unsigned seed)
      : host_({width, height}, at_level(rgb8, level)), random_(seed) {
    host_->SetDrawingMode(DrawingMode::ClipMaskMode);
  }

  void step(bool deeper) {
    // On the way deeper a begin has 3 chances in 16 and an end 1 in 16; on the way back it is the
    // reverse.
    switch (pick(8)) {
      case 0: return reset();
      case 1: return set_modes();
      case 2: return push();
      case 3: return pop(pick(2), pick(4) == 0);
      case 4: return deeper ? begin() : end();
      case 5: return pick(2) ? begin() : end();
      default: return draw();
    }
  }

  void check() {
    if (nested_) pop(true, false);
    Region expected = levels_.back().region & region_of(levels_.back().clip_rect);
    // The top level is left out: its `kept` may date from a level that has ended since, and counts
    // only once another is opened above it.
    for (size_t i = 0; i + 1 < levels_.size(); ++i) {
      if (levels_[i].kept) expected &= levels_[i].region;
    }
    host_->SetDrawingMode(DrawingMode::PaintMode);
    host_.clear(black);
    host_.fill(white);
    Region painted;
    for (int i = 0; i < width * height; ++i) painted[i] = host_.at(i % width, i / width) == white;
    ASSERT_EQ(painted & region_of(levels_.back().clip_rect), expected)
        << levels_.size() << " levels";
    host_->SetDrawingMode(DrawingMode::ClipMaskMode);
  }

 private:
  struct Level {
    Region region;
    RectI clip_rect{0, 0, width, height};
    ClipCombineMode combine{};
    // How the level nested directly above is folded into this one, so push() stores it here before
    // it opens the new one.
    ClipMergeMode merge{};
    bool kept = false;
  };

  int pick(int count) { return int(random_() % count); }
  RectI some_rect() {
    // x0 is at most 17 and x1 at least 20, y0 at most 1 and y1 at least 3, so no rectangle is
    // empty and any two overlap.
    return {pick(width / 2), pick(2), width - pick(width / 2), height - pick(3)};
  }
  void open(bool keep, const Region& region) {
    levels_.back().kept = keep;
    levels_.push_back({region, levels_.back().clip_rect, levels_.back().combine});
  }

  void draw() {
    const RectI r = some_rect();
    host_->FillRectangle({double(r.x0), double(r.y0), double(r.x1), double(r.y1)});
    Level& level = levels_.back();
    const Region shape = region_of(intersect_rect(r, level.clip_rect));
    // Indexed by the enum's value: 0 adds, 1 removes, 2 toggles. With pixels 0-9 set, drawing 5-14
    // leaves 0-14, 0-4, or 0-4 and 10-14.
    level.region = std::array{level.region | shape, level.region & ~shape,
                              level.region ^ shape}[int(level.combine)];
  }
  void reset() {
    const int how = pick(3);
    EXPECT_TRUE(host_->ResetClipMask(ClipReset(how)));
    levels_.back().region = std::array{~Region(), Region(), ~levels_.back().region}[how];
  }
  void set_modes() {
    host_->SetClipCombineMode(levels_.back().combine = ClipCombineMode(pick(3)));
    host_->SetClipRect(levels_.back().clip_rect =
                           pick(4) ? RectI{0, 0, width, height} : some_rect());
  }
  void push() {
    const auto mode = ClipMergeMode(pick(4));
    // A seventh nested level is refused and must leave everything as it was.
    ASSERT_EQ(host_->PushClip(mode), nested_ < 6);
    if (nested_ == 6) return;
    levels_.back().merge = mode;
    open(false, {});
    ++nested_;
  }
  void pop(bool all, bool discard) {
    ASSERT_EQ(host_->PopClip(all, discard), nested_ > 0);
    unwind(all ? nested_ : std::min(nested_, 1), discard);
  }
  // Works from the top down, since each level merges into the one right below by the mode stored
  // there. A discarded one leaves that region alone, but the lower level's clip rectangle and
  // combine mode are back in force either way.
  void unwind(int count, bool discard) {
    for (; count > 0; --count, --nested_) {
      const Region closed = levels_.back().region;
      levels_.pop_back();
      Region& below = levels_.back().region;
      if (!discard)
        below = std::array{below | closed, below & ~closed, below ^ closed,
                           below & closed}[int(levels_.back().merge)];
    }
  }
  void begin() {
    unwind(nested_, false);
    // A kept level that is empty would hide whatever goes wrong above it.
    const bool copy = pick(4) == 0,
               keep = !copy && levels_.back().region.count() > width * height / 2;
    EXPECT_TRUE(copy ? host_->BeginClipFromCurrent() : host_->BeginClip(keep));
    open(keep, copy ? levels_.back().region : Region());
  }
  void end() {
    // The base level is not counted: with one level begun and two nested, 4 > 3 and there is
    // something to end; with two nested on the base alone, 3 > 3 fails and they stay open.
    const bool is_open = int(levels_.size()) > nested_ + 1;
    ASSERT_EQ(host_->EndClip(), is_open);
    if (!is_open) return;
    unwind(nested_, true);
    levels_.pop_back();
  }

  Host host_;
  std::mt19937 random_;
  std::vector<Level> levels_{{~Region()}};
  int nested_ = 0;
};

TEST(ClipLevels, BehaveAsSetsAtAnyDepth) {
  for (unsigned seed = 0; seed < 40 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    ClipModel model(seed % 2 ? 4 : 0, seed);
    for (int step = 0; step < 800 && !HasFailure(); ++step) {
      model.step(step % 400 < 200);
      // Checking merges the nested levels, so the higher seeds, which check less often, give them
      // more time to pile up.
      if (step % (3 + seed) == 0) model.check();
    }
  }
}

TEST(ClipLevels, SixNestedOnesMergeAboveAnyNumberOfKeptOnes) {
  for (int kept = 0; kept < 17; ++kept) {
    Host host({8, 1});
    for (int i = 0; i < kept; ++i) {
      host->BeginClip(true);
      // Just the lowest kept level lacks pixel 0. It must stay hidden however many full levels lie
      // in between.
      host.in_clip_mode([&] { host->FillRectangle({i ? 0. : 1., 0, 8, 1}); });
    }
    host->BeginClip(true);
    host.in_clip_mode([&] {
      for (double x = 0; x < 6; ++x) {
        EXPECT_TRUE(host->PushClip(ClipMergeMode::Union));
        host->FillRectangle({x, 0, x + 1, 1});
      }
      EXPECT_FALSE(host->PushClip(ClipMergeMode::Union));
    });
    host.fill(red);
    EXPECT_EQ(host.picture(), kept ? ".RRRRR.." : "RRRRRR..") << kept;
  }
}

TEST(ClipLevels, EveryBitThatIsDrawnIsClearedAgain) {
  for (int level : {0, 4}) {
    Host host({20, 20}, at_level(rgb8, level));
    const PointD line[] = {{3, 1}, {3, 1.9}, {19, 17}};
    const uint8_t bits[] = {0xA0};
    host->BeginClip(false);
    host.in_clip_mode([&] {
      host->FillCircle({8, 8}, 3);
      host->DrawPolyline(line, 3, true);
      EXPECT_TRUE(host->DrawMonochromeBitmap({16, 19}, {3, 1}, bits, 1));
      EXPECT_FALSE(host->DrawCoverageBitmap({0, 0}, {1, 1}, bits, 1));
    });
    host->EndClip();
    // This level must start out empty, so a bit left over from the shapes above would let white
    // through.
    host->BeginClip(false);
    host.fill(white);
    EXPECT_EQ(host.picture().find_first_not_of(". "), std::string::npos);
    EXPECT_FALSE(host->ResetClipMask(ClipReset::Everything) || host->PushClip({}));
  }
}

}  // namespace
