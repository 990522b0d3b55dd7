// The span fetches of textures. A batch of pixels is first located along each axis, whatever the
// texels are; then its texels are read and mixed, whatever the wrap modes were.
#pragma once

#include <algorithm>
#include <cstring>

#include "texture/mixed_rows.h"
#include "texture/sampler.h"
#include "texture/texel_mix.h"
#include "texture/texel_types.h"

namespace sampling {

// Turns a run of pixels into samples, with the Sampler passed as an untyped source. Mapped chooses
// between three paths: copying one row, sampling along one located row pair, or locating both axes
// per pixel. The work goes in batches, except for straight copies and clearing. A Reader hides how
// texels are held, so the same loops serve stored texels, callers' colours and palette indices.
// Texels go to the end of each sample, and the channels that a type lacks at its start are left
// untouched, except by FetchTransparent.
template <class Type>
uint8_t* first_texel(void* samples) {
  return static_cast<uint8_t*>(samples) + Type::sample_offset;
}

template <class Type>
void FetchTransparent(const void*, void* samples, const SampleRun& run) {
  // Clears whole samples, so it starts at `samples` itself and not at first_texel.
  std::memset(samples, 0, size_t(run.count) * Type::sample_size);
}

// Calls visit(a part of the run, how many pixels came before it).
template <class Visit>
void for_each_batch(const SampleRun& run, Visit visit) {
  for (int done = 0; done < run.count; done += batch_size)
    visit(run.part(done, std::min(run.count - done, batch_size)), ptrdiff_t{done});
}

template <class Type>
void FetchGradient(const void* source, void* samples, const SampleRun& run) {
  const Sampler& sampler = *static_cast<const Sampler*>(source);
  const auto* ramp = reinterpret_cast<const typename Type::Stored*>(sampler.texels.pixels);
  for_each_batch(run, [=, &sampler](const SampleRun batch, ptrdiff_t done) {
    uint8_t* out = first_texel<Type>(samples) + done * Type::sample_size;
    Taps taps;
    sampler.gradient.Locate(batch.x, batch.y, batch.count, taps);
    for (int i = 0; i < batch.count; ++i, out += Type::sample_size) {
      // The next entry is read whatever the weights are, so first[i] + 1 has to lie in the row.
      // The guard column gives a row one texel more than the ramp has.
      const auto* entry = ramp + taps.first[i];
      LerpRampTexels(out, entry[0], entry[1], taps.weights[i]);
    }
  });
}

// The fetches that read texels of any form.
template <class Type, class Reader>
class TexelFetch {
 public:
  // Adding image_origin to a pixel's position gives its place in the image: with an origin of -4,
  // pixel 10 reads column 6. Nothing is clipped here, so the run must lie within the image. The
  // sums are made in ptrdiff_t, as two ints could overflow.
  static void AtOffset(const void* source, void* samples, const SampleRun& run) {
    const Sampler& sampler = *static_cast<const Sampler*>(source);
    const uint8_t* row = sampler.texels.row(ptrdiff_t(run.y) + sampler.image_origin.y);
    Reader::template CopyRun<step>(sampler.texels, row, ptrdiff_t(run.x) + sampler.image_origin.x,
                                   run.count, first_texel<Type>(samples));
  }

  static void Mapped(const void* source, void* samples, const SampleRun& run) {
    const Sampler& sampler = *static_cast<const Sampler*>(source);
    uint8_t* out = first_texel<Type>(samples);
    // Where v changes along x, each pixel may need rows of its own. Otherwise the first pixel's
    // rows hold for the whole run.
    if (sampler.v.coordinate.dx != 0) return sample_turned(sampler, out, run);

    Taps rows;
    sampler.v.Locate(run.part(0, 1), rows);
    // A copy can stand in for filtering only if all the weight is on the first row. Unfiltered
    // axes don't have their weights looked at.
    if (sampler.column_offset && (!sampler.v.filtered || rows.weights[0] == full_weight))
      copy_row(sampler, rows, out, run);
    else
      sample_level(sampler, rows, out, run);
  }

 private:
  static constexpr int step = Type::sample_size;

  // Pixels fall on the texels of one row, so whole runs are copied.
  static void copy_row(const Sampler& sampler, const Taps& rows, uint8_t* out,
                       const SampleRun& run) {
    const int width = sampler.u.size;
    const bool repeats = sampler.u.wrap == WrapMode::Repeat;
    int column = run.x + *sampler.column_offset;
    // The remainder of a negative number is negative, hence the second step: for a width of 10,
    // column -3 becomes 7.
    if (repeats) column = (column % width + width) % width;
    for (int done = 0, count; done < run.count; done += count, out += ptrdiff_t(count) * step) {
      count = run.count - done;
      // Cuts the run where it enters or leaves the texture. Without repeating, a width of 10, a
      // start at -3 and 20 pixels give 3 sampled, 10 copied and 7 sampled. When repeating, the
      // column is never outside, and each piece ends at the right edge to go on from column 0.
      if (column < width) count = std::min(count, (column < 0 ? 0 : width) - column);
      if (column < 0 || column >= width)
        sample_level(sampler, rows, out, run.part(done, count));
      else
        Reader::template CopyRun<step>(sampler.texels, sampler.texels.row(rows.first[0]), column,
                                       count, out);
      column = repeats ? 0 : column + count;
    }
  }

  static void sample_turned(const Sampler& sampler, uint8_t* out, const SampleRun& run) {
    for_each_batch(run, [&](const SampleRun& batch, ptrdiff_t done) {
      Taps columns, rows;
      sampler.u.Locate(batch, columns);
      sampler.v.Locate(batch, rows);
      // prepare_axes gives both axes the same `filtered`, so asking u is enough.
      const auto gather = sampler.u.filtered ? gather_filtered<false> : gather_nearest<false>;
      gather(sampler.texels, columns, rows, out + done * step, batch.count);
    });
  }

  // For a run that is level in the texture: all its pixels read the rows of texels that the caller
  // has located for the first.
  static void sample_level(const Sampler& sampler, const Taps& rows, uint8_t* out,
                           const SampleRun& run) {
    for_each_batch(run, [&](const SampleRun& batch, ptrdiff_t done) {
      // Only the columns are located for each batch; `rows` stays the caller's, and just its entry
      // 0 is used.
      const ColumnTaps& columns = sampler.kept_taps->Locate(sampler.u, batch);
      const auto gather = [&](auto how) {
        how(sampler.texels, columns, rows, out + done * step, batch.count);
      };
      if (!sampler.u.filtered) return gather(gather_nearest<true>);
      // Columns spread too widely for their count are read four texels per pixel instead of by
      // rows. For 16 pixels, columns 100 to 131 still go by rows, while 100 to 132 do not.
      if (columns.highest - columns.lowest >= 2u * batch.count)
        return gather(gather_filtered<true>);
      // The byte version needs rows that already hold stored texels, as no Reader is passed to it.
      if constexpr (Reader::as_stored && std::is_same_v<Type, Texel_ARGB8>)
        gather(MixByteRowsFirst);
      else
        gather(MixRowsFirst<Type, Reader>);
    });
  }

  template <bool level>
  [[gnu::noinline]] static void gather_nearest(const TexelRows& texels, const Taps& columns,
                                               const Taps& rows, uint8_t* __restrict out,
                                               int count) {
    const uint8_t* const first_row = texels.row(rows.first[0]);
    const auto copy = [&](int i, size_t column) {
      Reader::Copy(texels, level ? first_row : texels.row(rows.first[i]), column, out + i * step);
    };
    // Loads are what limits this loop, so two columns are read at once.
#pragma GCC unroll 4
    for (int i = 0; i + 1 < count; i += 2) {
      // The lower half of the word is the column at the lower index, as the platform is
      // little-endian. The loop's bound keeps the load within `count` entries.
      const auto two = load<uint64_t>(columns.first + i);
      copy(i, uint32_t(two));
      copy(i + 1, two >> 32);
    }
    // An odd count leaves one pixel over: of 5, the pairs take 0 to 3 and this takes 4.
    if (count % 2) copy(count - 1, columns.first[count - 1]);
  }

  template <bool level>
  [[gnu::flatten]] static void gather_filtered(const TexelRows& texels, const Taps& columns,
                                               const Taps& rows, uint8_t* __restrict out,
                                               int count) {
    for (int i = 0; i < count; ++i, out += step) {
      // A level run has located rows for one pixel only, so their positions and weight are taken
      // from entry 0 throughout.
      const int j = level ? 0 : i;
      const uint8_t *top = texels.row(rows.first[j]), *bottom = texels.row(rows.second[j]);
      const size_t left = columns.first[i], right = columns.second[i];
      BlendTexelQuad(out, Reader::Read(texels, top, left), Reader::Read(texels, top, right),
                     Reader::Read(texels, bottom, left), Reader::Read(texels, bottom, right),
                     columns.weights[i], rows.weights[j]);
      // Read gives a caller's inks uncomplemented, so they are complemented once, after the blend,
      // and not in each of the four texels. Stored texels pass unchanged.
      Reader::Finish(out);
    }
  }
};

}  // namespace sampling
