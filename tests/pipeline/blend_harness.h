// Holds a fast blend against a slow, obvious one that works on plain numbers.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <boost/container/static_vector.hpp>
#include <functional>
#include <random>
#include <vector>

#include "pipeline/blend/blend.h"

namespace blend_harness {

// The colours (for DeviceN: paper values), then the alpha.
using Pixel = boost::container::static_vector<int, max_colorants + 1>;

struct PixelPair {
  Pixel source, destination;
};
using Pairs = std::vector<PixelPair>;
using Reference = std::function<Pixel(const Pixel& source, const Pixel& destination)>;

inline int maximum(PixelLayout layout) { return layout.channel_size() == 1 ? 255 : 65535; }

enum class Form { Paint, Stored };

// What channel i is xor-ed with on its way to or from memory.
inline int complement(PixelLayout layout, Form form, int i) {
  return layout.device_n() && form == Form::Stored && i < layout.colorants ? maximum(layout) : 0;
}

inline void pack(PixelLayout layout, Form form, const Pixel& pixel, uint8_t* bytes) {
  for (int i = 0; i < layout.channels(); ++i) {
    const int value = pixel[i] ^ complement(layout, form, i);
    *bytes++ = uint8_t(value);
    if (layout.channel_size() == 2) *bytes++ = uint8_t(value >> 8);
  }
}

inline Pixel unpack(PixelLayout layout, Form form, const uint8_t* bytes) {
  Pixel pixel(layout.channels());
  for (int i = 0; i < layout.channels(); ++i) {
    int value = *bytes++;
    if (layout.channel_size() == 2) value |= *bytes++ << 8;
    pixel[i] = value ^ complement(layout, form, i);
  }
  return pixel;
}

// Rich in the values where formulas change: the ends of the range, and a colour at 0, at a quarter
// or half of its alpha, at the alpha and (unless `premultiplied`) above it.
inline Pixel random_pixel(PixelLayout layout, bool premultiplied, std::mt19937& random) {
  const int top = maximum(layout);
  const auto pick = [&](int full, int limit) {
    const int marks[] = {0, full / 4, full / 2, full, limit};
    if (random() % 2) return int(random() % (limit + 1));
    const int mark = marks[random() % 5];
    return std::clamp(random() % 2 ? mark : mark + int(random() % 3) - 1, 0, limit);
  };
  Pixel pixel(layout.channels(), pick(top, top));
  for (int i = 0; i < layout.colorants; ++i) {
    pixel[i] = pick(pixel.back(), premultiplied || random() % 2 ? pixel.back() : top);
  }
  return pixel;
}

inline Pairs random_pairs(PixelLayout layout, int count, bool premultiplied = false) {
  std::mt19937 random(count);
  Pairs pairs(count);
  for (PixelPair& pair : pairs) {
    pair = {random_pixel(layout, premultiplied, random),
            random_pixel(layout, premultiplied, random)};
  }
  // Stretches that are opaque or clear, but for a few pixels, as images have them.
  for (int i = 0; i < count; ++i) {
    if (random() % 40 == 0) continue;
    const int stretch = i / 50 % 12;
    if (stretch == 1) pairs[i].source.back() = maximum(layout);
    if (stretch == 3) pairs[i].source = Pixel(layout.channels(), 0);
    if (stretch == 3 && !premultiplied && random() % 40 == 0) pairs[i].source[0] = 1;
    if (stretch == 5) pairs[i].destination.back() = maximum(layout);
  }
  return pairs;
}

constexpr int longest_run = 40;
constexpr int pairs_for_all_runs = longest_run * (longest_run + 1) / 2;

enum class Source { Solid, PaintRow, StoredRow };
using RunFn = std::function<void(void* dst, const void* source, int count)>;

// Blends the pairs as one run; a solid run takes its paint from the first. Guard bytes on both
// sides show stray writes. Without them the rows fill their heap blocks exactly, and the address
// sanitizer shows stray reads.
inline testing::AssertionResult run_matches(PixelLayout layout, Source from, const RunFn& blend,
                                            const Reference& reference, const PixelPair* pairs,
                                            int count, int guard) {
  const int size = layout.pixel_size();
  const bool solid = from == Source::Solid;
  const auto source_of = [&](int i) -> const Pixel& { return pairs[solid ? 0 : i].source; };
  std::vector<uint8_t> dst(count * size + 2 * guard, 0xA5);
  std::vector<uint8_t> source(solid ? sizeof(AnyPixel) : count * size, 0x5A);
  for (int i = 0; i < count; ++i) {
    pack(layout, Form::Stored, pairs[i].destination, &dst[guard + i * size]);
    pack(layout, from == Source::StoredRow ? Form::Stored : Form::Paint, source_of(i),
         &source[solid ? 0 : i * size]);
  }
  blend(&dst[guard], source.data(), count);

  for (int i = 0; i < count; ++i) {
    const Pixel expected = reference(source_of(i), pairs[i].destination);
    const Pixel actual = unpack(layout, Form::Stored, &dst[guard + i * size]);
    if (actual == expected) continue;
    using testing::PrintToString;
    return testing::AssertionFailure()
           << (solid ? "solid " : "row ") << PrintToString(source_of(i)) << " on "
           << PrintToString(pairs[i].destination) << " gave " << PrintToString(actual) << ", not "
           << PrintToString(expected) << " (pixel " << i << " of " << count << ")";
  }
  for (int i = 0; i < guard; ++i) {
    if (dst[i] != 0xA5 || dst[dst.size() - 1 - i] != 0xA5) {
      return testing::AssertionFailure() << "wrote beside a run of " << count;
    }
  }
  return testing::AssertionSuccess();
}

// Cuts the pairs into runs of 1, 2, ... longest_run, 1, ... pixels, at changing alignments.
inline testing::AssertionResult runs_match(PixelLayout layout, Source from, const RunFn& blend,
                                           const Reference& reference, const Pairs& pairs) {
  const int total = int(pairs.size());
  for (int first = 0, run = 0; first < total; ++run) {
    const int count = std::min(run % longest_run + 1, total - first);
    const bool guarded = (run + run / longest_run) % 2 == 0;
    const int guard = guarded ? 32 + run % 7 * layout.channel_size() : 0;
    auto result = run_matches(layout, from, blend, reference, &pairs[first], count, guard);
    if (!result) return result;
    first += count;
  }
  return testing::AssertionSuccess();
}

// Twice pairs_for_all_runs try every length with and without guards. A single pair is a worked
// example.
inline testing::AssertionResult blend_matches(PixelLayout layout, Blend blend,
                                              const Reference& reference, const Pairs& pairs,
                                              uint32_t channel_mask = 0) {
  if (!blend.solid || !blend.row) return testing::AssertionFailure() << "no such blend";
  BlendContext context;
  context.colorants = layout.colorants;
  context.channel_mask = channel_mask;
  const auto matches = [&](Source from, BlendFn fn) {
    const auto run = [&](void* dst, const void* paint, int n) { fn(context, dst, paint, n); };
    return runs_match(layout, from, run, reference, pairs);
  };
  auto result = matches(Source::PaintRow, blend.row);
  if (result && blend.stored.run) result = matches(Source::StoredRow, blend.stored.run);
  return result ? matches(Source::Solid, blend.solid) : result;
}

inline testing::AssertionResult layer_blend_matches(PixelLayout layout, BlendFn blend,
                                                    float opacity, const Reference& reference,
                                                    const Pairs& pairs) {
  if (!blend) return testing::AssertionFailure() << "no such blend";
  BlendContext context{layout.colorants, 0, opacity};
  const auto run = [&](void* dst, const void* src, int n) { blend(context, dst, src, n); };
  auto result = runs_match(layout, Source::StoredRow, run, reference, pairs);
  if (!result) return result;

  // A layer may be composed onto itself.
  const auto in_place = [&](void* dst, const void*, int n) { run(dst, dst, n); };
  const auto onto_itself = [&](const Pixel&, const Pixel& d) { return reference(d, d); };
  const Pairs some(pairs.begin(), pairs.begin() + std::min<int>(pairs.size(), pairs_for_all_runs));
  return runs_match(layout, Source::StoredRow, in_place, onto_itself, some);
}

}  // namespace blend_harness
