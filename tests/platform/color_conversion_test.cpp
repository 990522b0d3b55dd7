/*
 * Checks the lookup tables between bytes and linear values, in which 8192 stands for 1.0, and then
 * the premultipliers built for each pixel format. The table tests cover known points, the round
 * trip of each byte, and indices beyond the normal range. The premultiplier tests fetch a function
 * by format and run it on one row, and one test calls a function directly to check its strides.
 */
#include "platform/color_conversion.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace {

using Converter = ColorValueEncodingConverter;
const Converter& tables = g_ConvertColorValue;

TEST(ColorConversion, FollowsTheCurve) {
  // Bytes 10 and 11 lie on either side of the point where the sRGB curve changes from its straight
  // part to its power part.
  const int points[][2] = {{0, 0},      {1, 2},      {10, 25},   {11, 27},
                           {128, 1768}, {188, 4120}, {255, 8192}};
  for (const auto& [byte, linear] : points) EXPECT_EQ(tables.encoded_to_linear[byte], linear);
  EXPECT_EQ(tables.linear_to_encoded[4096], 188);
  EXPECT_EQ(tables.alpha_to_linear[0], 0);
  EXPECT_EQ(tables.alpha_to_linear[128], 4112);
  EXPECT_EQ(tables.alpha_to_linear[255], 8192);
  // The switch lies at half a byte step: 16 * 255 / 8192 is 0.498 and rounds to 0, while 17 gives
  // 0.529 and rounds to 1.
  EXPECT_EQ(tables.linear_to_alpha[16], 0);
  EXPECT_EQ(tables.linear_to_alpha[17], 1);
}

// Blend products come out one unit high, and must not move a pixel that they multiply by 1.0.
TEST(ColorConversion, EveryByteSurvivesDecodingAndOneUnitMore) {
  // The dark end is tightest: byte 1 decodes to 2, so both 2 and 3 must encode back to 1.
  for (int byte = 0; byte < 256; ++byte) {
    for (const int unit : {0, 1}) {
      EXPECT_EQ(tables.linear_to_encoded[tables.encoded_to_linear[byte] + unit], byte);
      EXPECT_EQ(tables.linear_to_alpha[tables.alpha_to_linear[byte] + unit], byte);
    }
  }
}

TEST(ColorConversion, EncodingRisesAndSaturates) {
  for (const uint8_t* table : {tables.linear_to_encoded, tables.linear_to_alpha}) {
    EXPECT_TRUE(std::is_sorted(table, table + 8192));
    EXPECT_EQ(std::count(table + 8192, table + 32768, 255), 32768 - 8192);
    // A negative sixteen-bit number read as unsigned lands in this upper half, and has to give 0
    // rather than 255.
    EXPECT_EQ(std::count(table + 32768, table + 65536, 0), 32768);
  }
}

template <class Channel>
std::vector<Channel> premultiplied(enumPixelFormat type, const std::vector<Channel>& straight) {
  std::vector<Channel> result(straight.size());
  const int width = int(straight.size() * sizeof(Channel)) / GetSizeOfPixelInBytes(type);
  // With a single row there is no next row to step to, so strides of 0 will do.
  Converter::premultiplier(type)(result.data(), 0, straight.data(), 0, width, 1);
  return result;
}

template <class Channel>
struct Example {
  enumPixelFormat type;
  std::vector<Channel> straight, expected;
};

// Each: a translucent pixel, an opaque one and a transparent one.
TEST(ColorConversion, PremultipliesEachFormat) {
  using Type = enumPixelFormat;
  // Inks are scaled as distance from 255: 155 is 100 away, half alpha leaves 50, and the result is
  // 205, so a transparent pixel ends at 255 and not 0. sRGB is scaled in linear light, which is
  // why 255 at alpha 128 gives 188 and not 128.
  const Example<uint8_t> narrow[] = {
      {Type::ARGB8,
       {255, 100, 1, 128, 1, 2, 3, 255, 7, 8, 9, 0},
       {128, 50, 1, 128, 1, 2, 3, 255, 0, 0, 0, 0}},
      {Type::sRGBA8,
       {255, 188, 0, 128, 1, 2, 3, 255, 7, 8, 9, 0},
       {188, 138, 0, 128, 1, 2, 3, 255, 0, 0, 0, 0}},
      {Type::ACMYK8,
       {0, 255, 155, 55, 128, 1, 2, 3, 4, 255, 6, 7, 8, 9, 0},
       {127, 255, 205, 155, 128, 1, 2, 3, 4, 255, 255, 255, 255, 255, 0}},
      {Type::AT8, {155, 128, 1, 255, 9, 0}, {205, 128, 1, 255, 255, 0}},
  };
  const Example<uint16_t> wide[] = {
      {Type::ARGB16,
       {65535, 1000, 1, 32768, 1, 2, 65535, 65535, 7, 8, 9, 0},
       {32768, 500, 1, 32768, 1, 2, 65535, 65535, 0, 0, 0, 0}},
      {Type::ACMYK16,
       {0, 65535, 64535, 63535, 32768, 0, 2, 3, 4, 65535, 6, 7, 8, 9, 0},
       {32767, 65535, 65035, 64535, 32768, 0, 2, 3, 4, 65535, 65535, 65535, 65535, 65535, 0}},
      {Type::AT16, {64535, 32768, 1, 65535, 9, 0}, {65035, 32768, 1, 65535, 65535, 0}},
  };
  for (const auto& e : narrow) EXPECT_EQ(premultiplied(e.type, e.straight), e.expected);
  for (const auto& e : wide) EXPECT_EQ(premultiplied(e.type, e.straight), e.expected);
  for (const Type type : {Type::None, Type::Index1, Type::Index8, Type::Index16, Type(11)})
    EXPECT_EQ(Converter::premultiplier(type), nullptr);
}

TEST(ColorConversion, PremultipliesByEachSidesStride) {
  const uint8_t bottom_up[] = {10, 20, 30, 255, 200, 100, 50, 51};
  std::vector<uint8_t> padded(12, 77);
  // The source starts at its last row and steps back by 4 bytes, so the pixel with alpha 51 comes
  // out first, scaled by a fifth. The two bytes that pad each output row must keep their 77.
  Converter::PreMul_ARGB8(padded.data(), 6, bottom_up + 4, -4, 1, 2);
  EXPECT_EQ(padded, (std::vector<uint8_t>{40, 20, 10, 51, 77, 77, 10, 20, 30, 255, 77, 77}));
}

}  // namespace
