// The yardsticks: what SSE2 does with one long row when there is nothing to set up, clip or choose.
// memset and memcpy won't do for that: they use the widest registers that the machine has.

#include <emmintrin.h>

#include "bench/measure.h"

namespace {

// Four pixels of 8-bit RGB: s + d(1 − a), rounded.
__m128i source_over(__m128i s, __m128i d) {
  const __m128i alpha = _mm_srli_epi32(s, 24), low_bytes = _mm_set1_epi16(255);
  const __m128i rest = _mm_or_si128(alpha, _mm_slli_epi32(alpha, 16)) ^ low_bytes;
  const auto faded = [&](__m128i channels) {
    const __m128i product = _mm_add_epi16(_mm_mullo_epi16(channels, rest), _mm_set1_epi16(128));
    return _mm_mulhi_epu16(product, _mm_set1_epi16(257));
  };
  return _mm_adds_epu8(s, faded(d & low_bytes) | _mm_slli_epi16(faded(_mm_srli_epi16(d, 8)), 8));
}

template <class Blend>
double bytes_a_second(size_t size, Blend blend) {
  const std::vector<uint8_t> source = noise(size / sizeof(Pixel_ARGB8), {});
  std::vector<uint8_t> destination = source;
  const auto* const from = reinterpret_cast<const __m128i*>(source.data());
  auto* const to = reinterpret_cast<__m128i*>(destination.data());
  const size_t count = size / sizeof(__m128i);
  return size * rate_of([=] {
#pragma GCC unroll 4
           for (size_t i = 0; i < count; ++i) {
             // A volatile store is neither left out nor made part of a memset or memcpy.
             *static_cast<volatile __m128i*>(to + i) = blend(from[i], to[i]);
           }
         });
}

}  // namespace

double plain_store_rate(size_t size) {
  return bytes_a_second(size, [](__m128i, __m128i) { return _mm_set1_epi32(0x60402010); });
}

double plain_copy_rate(size_t size) {
  return bytes_a_second(size, [](__m128i s, __m128i) { return s; });
}

double plain_source_over_rate(size_t size) {
  return bytes_a_second(size, [](__m128i s, __m128i d) { return source_over(s, d); });
}
