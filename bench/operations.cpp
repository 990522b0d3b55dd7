// Every blend operation in every format, over an image that fits the second-level cache.

#include "bench/measure.h"

namespace {

constexpr PointI size{500, 64};

constexpr struct {
  const char* name;
  FrameBufferFormat format;
  enumPixelFormat texels;
} formats[] = {
    {"RGB8", {}, enumPixelFormat::ARGB8},
    {"RGB8g", {ColorModel::RGB, DepthKind::Gamma8}, enumPixelFormat::sRGBA8},
    {"RGB16", {ColorModel::RGB, DepthKind::Bits16}, enumPixelFormat::ARGB16},
    {"CMYK8", {ColorModel::DeviceNProcess, DepthKind::Bits8, 0, 4}, enumPixelFormat::ACMYK8},
    {"CMYK16", {ColorModel::DeviceNProcess, DepthKind::Bits16, 0, 4}, enumPixelFormat::ACMYK16},
};

// In the order of BlendOp, each with the share that we aim at for RGB8.
constexpr struct {
  const char *name, *aim;
} operations[] = {
    {"copy", "memset"},      {"source_over", "1/3"},    {"screen", "1/8"},
    {"exclusion", "1/8"},    {"multiply", "1/8"},       {"darken", "1/8"},
    {"lighten", "1/8"},      {"difference", "1/8"},     {"overlay", "1/8"},
    {"hard_light", "1/8"},   {"color_burn", "1/30"},    {"color_dodge", "1/30"},
    {"soft_light", "1/30"},  {"color", "1/50"},         {"hue", "1/50"},
    {"luminosity", "1/50"},  {"saturation", "1/50"},    {"linear_burn", "1/8"},
    {"linear_dodge", "1/8"}, {"linear_light", "1/8"},   {"pin_light", "1/8"},
    {"vivid_light", "1/30"}, {"modulate", "1/8"},       {"add_atop", "1/8"},
    {"tint", "1/8"},         {"destination_in", "1/8"}, {"multiply_atop", "1/8"},
    {nullptr, nullptr},      {"overprint", ""},
};

void measure(BlendOp op, const FrameBufferFormat& format, PixelFormat texels, int span_width) {
  Target target(size, format);
  const bool stand_in = format.depth_kind == DepthKind::Gamma8 && op >= BlendOp::multiply &&
                        op <= BlendOp::vivid_light;
  if (stand_in || !target->SetBlendOp(op)) return void(std::printf(" |%12s%12s", "", ""));

  const std::vector<uint8_t> image = target.pixels;
  const int pixel_size = GetSizeOfPixelInBytes(texels.type), pixels = span_width * size.y;
  const RectD rect{0, 0, double(span_width), size.y};
  const double solid = pixels * rate_of([&] { target->FillRectangle(rect); });
  const double sourced = pixels * rate_of([&] {
                           target->DrawImage(rect, {0, 0, span_width, size.y}, size, image.data(),
                                             size.x * pixel_size, true, texels, {}, nullptr, 0);
                         });
  const double copied = memcpy_rate(image.size()) / pixel_size;
  std::printf(" |");
  for (double rate : {solid, sourced})
    std::printf("%6.0f %-5s", rate / 1e6, share(rate, copied).c_str());
}

}  // namespace

void measure_operations(int span_width) {
  std::vector<uint8_t> memory(size.x * size.y * sizeof(Pixel_ARGB8));
  void* (*volatile set)(void*, int, size_t) = std::memset;
  const double filled = memory.size() * rate_of([&] { set(memory.data(), 1, memory.size()); });
  std::printf(
      "Spans of %d pixels: million pixels a second, and share of memcpy (memset has %s)\n%-22s",
      span_width, share(filled, memcpy_rate(memory.size())).c_str(), "                aim");
  for (const auto& format : formats) std::printf(" |%6s solid  from image", format.name);
  std::printf("\n");

  for (const auto& operation : operations) {
    if (!operation.name) continue;
    std::printf("%-15s %-6s", operation.name, operation.aim);
    for (const auto& format : formats)
      measure(BlendOp(&operation - operations), format.format, {format.texels}, span_width);
    std::printf("\n");
  }
  std::printf("\n");
}
