// The seven types of texel: how callers hold them, how they are stored, and where they go in a
// sample. All are premultiplied, with alpha last; a transparent stored texel is all zero.
#pragma once

#include <array>
#include <cstdint>
#include <type_traits>

#include "platform/channel.h"
#include "platform/color_conversion.h"
#include "platform/lanes.h"
#include "texture/sampler.h"

namespace sampling {

template <class ChannelType, int channel_count, bool has_inks>
struct TexelType {
  using Channel = ChannelType;
  using Stored = std::array<Channel, channel_count>;
  using Caller = Stored;

  // Inks are stored as the complements of what callers hold, and end a sample of five channels.
  static constexpr bool inks = has_inks;
  static constexpr int sample_size = (inks ? 5 : 4) * sizeof(Channel);
  static constexpr int sample_offset = sample_size - sizeof(Stored);

  // To and from values that can be mixed.
  static const Stored& Decode(const Caller& texel) { return texel; }
  static Caller Encode(const Stored& texel) { return texel; }
};

using Texel_ARGB8 = TexelType<uint8_t, 4, false>;
using Texel_ARGB16 = TexelType<uint16_t, 4, false>;
using Texel_ACMYK8 = TexelType<uint8_t, 5, true>;
using Texel_ACMYK16 = TexelType<uint16_t, 5, true>;
using Texel_AT8 = TexelType<uint8_t, 2, true>;
using Texel_AT16 = TexelType<uint16_t, 2, true>;

struct Texel_sRGBA8 : TexelType<int16_t, 4, false> {
  using Caller = std::array<uint8_t, 4>;

  static Stored Decode(const Caller& texel) {
    const Color_scRGBA16 color = g_ConvertColorValue.decode(load<Color_sRGBA8>(&texel));
    return {color.b, color.g, color.r, color.a};
  }
  static Caller Encode(const Stored& texel) {
    const Color_sRGBA8 color = g_ConvertColorValue.encode(load<Color_scRGBA16>(&texel));
    return {color.b, color.g, color.r, color.a};
  }
};

// An integer of 1, 2, 4 or 8 bytes: several channels move as one.
template <size_t size>
using Word = std::conditional_t<size <= 2, std::conditional_t<size == 1, uint8_t, uint16_t>,
                                std::conditional_t<size == 4, uint32_t, uint64_t>>;

// Between the caller's inks and the stored ones, either way.
template <class Type>
void ComplementInks([[maybe_unused]] void* texel) {
  if constexpr (Type::inks) {
    using Inks = Word<sizeof(typename Type::Stored) - sizeof(typename Type::Channel)>;
    store(texel, Inks(~load<Inks>(texel)));
  }
}

template <class Type>
inline constexpr typename Type::Caller transparent_texel = [] {
  typename Type::Caller texel{};
  for (size_t k = 0; Type::inks && k + 1 < texel.size(); ++k) --texel[k];
  return texel;
}();

// Complements the inks of as many texels as fill whole blocks, and tells how many that were. A
// block is five registers, which every type of texel divides.
template <class Type>
int copy_complemented(uint8_t* out, const uint8_t* in, int count) {
  using Block = std::array<U8x16, 5>;
  static constexpr auto inks = [] {
    std::array<typename Type::Caller, sizeof(Block) / sizeof(typename Type::Caller)> texels{};
    for (auto& texel : texels) texel = transparent_texel<Type>;
    return texels;
  }();
  const Block mask = load<Block>(&inks);
  const int blocks = count / int(inks.size());
  for (int block = 0; block < blocks; ++block) {
#pragma GCC unroll 5
    for (const U8x16 flip : mask) {
      store(out, load<U8x16>(in) ^ flip);
      out += sizeof flip, in += sizeof flip;
    }
  }
  return blocks * int(inks.size());
}

template <TexelForm form>
unsigned palette_index(const TexelRows& texels, const uint8_t* row, size_t x) {
  if (form == TexelForm::Index8) return row[x];
  if (form == TexelForm::Index16) return load<uint16_t>(row + 2 * x);
  const size_t bit = x + texels.first_bit;
  return row[bit / 8] >> (7 - bit % 8) & 1;
}

// Reads texels of one form. What `Read` gives can be mixed; `Finish` makes that a stored texel.
template <class Type, TexelForm form>
struct TexelReader {
  using Stored = typename Type::Stored;
  using Caller = typename Type::Caller;

  // The rows hold stored texels.
  static constexpr bool as_stored =
      form == TexelForm::Stored ||
      (form == TexelForm::Direct && !Type::inks && std::is_same_v<Stored, Caller>);

  static decltype(auto) Read(const TexelRows& texels, const uint8_t* row, size_t x) {
    if constexpr (form == TexelForm::Stored) {
      return reinterpret_cast<const Stored*>(row)[x];
    } else if constexpr (form == TexelForm::Direct) {
      return Type::Decode(reinterpret_cast<const Caller*>(row)[x]);
    } else {
      const unsigned index = palette_index<form>(texels, row, x);
      const auto* palette = static_cast<const Caller*>(texels.palette);
      return Type::Decode(index < texels.palette_count ? palette[index] : transparent_texel<Type>);
    }
  }

  static void Finish(uint8_t* texel) {
    if (form != TexelForm::Stored) ComplementInks<Type>(texel);
  }

  static void Copy(const TexelRows& texels, const uint8_t* row, size_t x, uint8_t* out) {
    const Stored& texel = Read(texels, row, x);
    std::memcpy(out, &texel, sizeof texel);
    Finish(out);
  }

  // Writes stored texels `step` bytes apart.
  template <int step>
  static void CopyRun(const TexelRows texels, const uint8_t* row, size_t x, int count,
                      uint8_t* out) {
    if (as_stored && step == sizeof(Stored)) {
      std::memmove(out, row + x * step, size_t(count) * step);
      return;
    }
    int done = 0;
    if constexpr (form == TexelForm::Direct && Type::inks && step == sizeof(Stored)) {
      done = copy_complemented<Type>(out, row + x * step, count);
    }
    for (; done < count; ++done) Copy(texels, row, x + done, out + ptrdiff_t(done) * step);
  }
};

// Calls visit with a TexelReader for the form.
template <class Type, class Visit>
auto WithReader(TexelForm form, Visit visit) {
  switch (form) {
    case TexelForm::Stored: return visit(TexelReader<Type, TexelForm::Stored>());
    case TexelForm::Direct: return visit(TexelReader<Type, TexelForm::Direct>());
    case TexelForm::Index1: return visit(TexelReader<Type, TexelForm::Index1>());
    case TexelForm::Index8: return visit(TexelReader<Type, TexelForm::Index8>());
    default: return visit(TexelReader<Type, TexelForm::Index16>());
  }
}

}  // namespace sampling
