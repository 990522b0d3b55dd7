// The span fetches of textures. A batch of pixels is first located along each axis, whatever the
// texels are; then its texels are read and mixed, whatever the wrap modes were.
#pragma once

#include <algorithm>
#include <cstring>

#include "texture/sampler.h"
#include "texture/texel_mix.h"
#include "texture/texel_types.h"

namespace sampling {

template <class Type>
uint8_t* first_texel(void* samples) {
  return static_cast<uint8_t*>(samples) + Type::sample_offset;
}

template <class Type>
void fetch_transparent(const void*, void* samples, const SampleRun& run) {
  std::memset(samples, 0, size_t(run.count) * Type::sample_size);
}

template <class Type>
void fetch_gradient(const void* source, void* samples, const SampleRun& run) {
  const int x = run.x, y = run.y, count = run.count;
  const Sampler& sampler = *static_cast<const Sampler*>(source);
  const auto* ramp = reinterpret_cast<const typename Type::Stored*>(sampler.texels.pixels);
  uint8_t* out = first_texel<Type>(samples);
  Taps taps;
  for (int done = 0; done < count; done += batch_size) {
    const int batch = std::min(count - done, batch_size);
    sampler.gradient.locate(x + done, y, batch, taps);
    for (int i = 0; i < batch; ++i, out += Type::sample_size) {
      const auto* entry = ramp + taps.first[i];
      LerpRampTexels(out, entry[0], entry[1], taps.weights[i]);
    }
  }
}

// The fetches that read texels of any form.
template <class Type, class Reader>
class TexelFetch {
 public:
  static void at_offset(const void* source, void* samples, const SampleRun& run) {
    const int x = run.x, y = run.y, count = run.count;
    const Sampler& sampler = *static_cast<const Sampler*>(source);
    const uint8_t* row = sampler.texels.row(ptrdiff_t(y) + sampler.image_origin.y);
    Reader::template copy_run<step>(sampler.texels, row, ptrdiff_t(x) + sampler.image_origin.x,
                                    count, first_texel<Type>(samples));
  }

  static void mapped(const void* source, void* samples, const SampleRun& run) {
    const auto [x, y, count, from] = run;
    const Sampler& sampler = *static_cast<const Sampler*>(source);
    uint8_t* out = first_texel<Type>(samples);
    Taps rows;
    if (sampler.v.coordinate.dx != 0) return sample<false>(sampler, rows, out, x, y, count, from);

    sampler.v.locate({x, y, 1, from}, rows);
    if (sampler.column_offset && (!sampler.v.filtered || rows.weights[0] == full_weight))
      copy_row(sampler, rows, out, x, y, count, from);
    else
      sample<true>(sampler, rows, out, x, y, count, from);
  }

 private:
  static constexpr int step = Type::sample_size;

  // Pixels fall on the texels of one row, so whole runs are copied.
  static void copy_row(const Sampler& sampler, Taps& rows, uint8_t* out, int x, int y, int count,
                       std::optional<int> from) {
    const int64_t width = sampler.u.size;
    for (int run; count > 0; x += run, count -= run, out += ptrdiff_t(run) * step) {
      int64_t column = int64_t(x) + *sampler.column_offset;
      if (sampler.u.wrap == WrapMode::Repeat) column = (column % width + width) % width;
      run = column >= width ? count : std::min<int64_t>(count, (column < 0 ? 0 : width) - column);
      if (column < 0 || column >= width)
        sample<true>(sampler, rows, out, x, y, run, from);
      else
        Reader::template copy_run<step>(sampler.texels, sampler.texels.row(rows.first[0]), column,
                                        run, out);
    }
  }

  // A level span stays on the rows that the caller has located for its first pixel.
  template <bool level>
  static void sample(const Sampler& sampler, Taps& rows, uint8_t* out, int x, int y, int count,
                     std::optional<int> from) {
    Taps columns;
    for (int done = 0; done < count; done += batch_size) {
      const int batch = std::min(count - done, batch_size);
      sampler.u.locate({x + done, y, batch, from}, columns);
      if (!level) sampler.v.locate({x + done, y, batch, from}, rows);
      const auto gather = sampler.u.filtered ? gather_filtered<level> : gather_nearest<level>;
      gather(sampler.texels, columns, rows, out + ptrdiff_t(done) * step, batch);
    }
  }

  template <bool level>
  static void gather_nearest(const TexelRows& texels, const Taps& columns, const Taps& rows,
                             uint8_t* __restrict out, int count) {
#pragma GCC unroll 4
    for (int i = 0; i < count; ++i, out += step)
      Reader::copy(texels, texels.row(rows.first[level ? 0 : i]), columns.first[i], out);
  }

  template <bool level>
  [[gnu::flatten]] static void gather_filtered(const TexelRows& texels, const Taps& columns,
                                               const Taps& rows, uint8_t* __restrict out,
                                               int count) {
    for (int i = 0; i < count; ++i, out += step) {
      const int j = level ? 0 : i;
      const uint8_t *top = texels.row(rows.first[j]), *bottom = texels.row(rows.second[j]);
      const size_t left = columns.first[i], right = columns.second[i];
      BlendTexelQuad(out, Reader::read(texels, top, left), Reader::read(texels, top, right),
                     Reader::read(texels, bottom, left), Reader::read(texels, bottom, right),
                     columns.weights[i], rows.weights[j]);
      Reader::finish(out);
    }
  }
};

}  // namespace sampling
