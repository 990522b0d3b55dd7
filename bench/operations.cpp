// Every blend operation in every format, over an image that fits the second-level cache.

#include "bench/measure.h"

namespace {

// Fills a small image in two ways, with a solid colour and from an image, and prints the speed of
// both as a table with a row for each operation and a pair of figures for each format.
// measure_operations walks the names and hands measure the position of a name as its BlendOp.
// measure makes a new Target for each cell, so no blend state passes from one cell to the next.
constexpr PointI size{500, 64};

// In the order of BlendOp.
constexpr const char* operations[] = {
    "copy",         "source_over",    "screen",        "exclusion",   "multiply",   "darken",
    "lighten",      "difference",     "overlay",       "hard_light",  "color_burn", "color_dodge",
    "soft_light",   "color",          "hue",           "luminosity",  "saturation", "linear_burn",
    "linear_dodge", "linear_light",   "pin_light",     "vivid_light", "modulate",   "add_atop",
    "tint",         "destination_in", "multiply_atop", nullptr,       "overprint",
};

void measure(BlendOp op, const Format& format, int span_width) {
  Target target(size, format.pixels);
  // These pairs get an empty cell, as do those that SetBlendOp refuses. Two blanks of 12 are as
  // wide as the two figures would be (6 + 1 + 5 each), so the columns stay in line.
  const bool stand_in = format.pixels.depth_kind == DepthKind::Gamma8 && op >= BlendOp::multiply &&
                        op <= BlendOp::vivid_light;
  if (stand_in || !target->SetBlendOp(op)) return void(std::printf(" |%12s%12s", "", ""));

  const std::vector<uint8_t> image = target.pixels;
  const RectD rect{0, 0, double(span_width), size.y};
  const auto fill = [&] { target->FillRectangle(rect); };
  const auto draw_image = [&] {
    target->DrawImage(rect, {0, 0, span_width, size.y}, size, image.data(),
                      size.x * format.pixel_size(), true, format.texels, {}, nullptr, 0);
  };
  // One run covers span_width by 64 pixels: 512 for spans of 8. Times the pixel size, that gives
  // bytes, the unit of the plain loops.
  const auto print = [&](auto draw, double plain_rate(size_t)) {
    const double rate = span_width * size.y * rate_of(draw);
    std::printf("%6.0f %-5s", rate / 1e6,
                share(rate * format.pixel_size(), plain_rate(image.size())).c_str());
  };
  std::printf(" |");
  print(fill, op == BlendOp::copy ? plain_store_rate : plain_source_over_rate);
  print(draw_image, op == BlendOp::copy ? plain_copy_rate : plain_source_over_rate);
}

}  // namespace

void measure_operations(int span_width) {
  const auto plain = [](double plain_rate(size_t)) {
    return plain_rate(size.x * size.y * sizeof(Pixel_ARGB8)) / sizeof(Pixel_ARGB8) / 1e6;
  };
  std::printf(
      "Spans of %d pixels: million pixels a second, and their bytes as a share of a plain loop's.\n"
      "For copy that loop stores (%.0f in RGB8) or copies (%.0f), for the others it is source_over "
      "(%.0f).\n%15s",
      span_width, plain(plain_store_rate), plain(plain_copy_rate), plain(plain_source_over_rate),
      "");
  for (const Format& format : formats) std::printf(" |%6s solid  from image", format.name);
  std::printf("\n");

  for (const auto& name : operations) {
    // The null entry holds position 27, so that overprint still gets 28.
    if (!name) continue;
    std::printf("%-15s", name);
    for (const Format& format : formats) measure(BlendOp(&name - operations), format, span_width);
    std::printf("\n");
  }
  std::printf("\n");
}
