// A spot ink on a band of cyan: once knocking it out, once overprinting it.
#include "recipes.h"

// What the inks leave of white paper, if the fifth is orange.
static Pixel_ARGB8 proof(const uint8_t* inks) {
  const auto light = [&](int process_ink, int taken_by_orange) {
    const int left = (255 - inks[process_ink]) * (255 - inks[3]) / 255;
    return uint8_t(left * (255 - inks[4] * taken_by_orange / 255) / 255);
  };
  return {light(2, 230), light(1, 110), light(0, 0), 255};
}

void draw_inks(Rasterizer& r) {
  std::vector<uint8_t> inks(320 * 120 * 6);  // C, M, Y, K, the spot ink and alpha.
  const FrameBufferFormat format{ColorModel::DeviceNProcess, DepthKind::Bits8, 4, /*inks=*/5};
  const auto page = open_page(inks.data(), {320, 120}, format);

  const DeviceNColor8 paper{{0, 0, 0, 0}, 255, process_selector};
  const DeviceNColor8 cyan{{170, 0, 0, 0}, 255, process_selector};
  const DeviceNColor8 spot{{0, 0, 0, 255}, 255, /*selector=*/4};
  page->Clear(&paper);
  page->SetForegroundColor(&cyan);
  page->FillRectangle({12, 60, 308, 112});

  page->SetForegroundColor(&spot);
  page->FillCircle({95, 54}, 44);  // Left: knocks the cyan out.
  page->SetOverprint(true);
  page->FillCircle({225, 54}, 44);  // Right: leaves it.
  page->Resolve(nullptr, false);

  std::vector<Pixel_ARGB8> pixels;
  for (size_t i = 0; i < inks.size(); i += 6) pixels.push_back(proof(&inks[i]));
  r.DrawImage({0, 0, 320, 120}, {0, 0, 320, 120}, {320, 120}, pixels.data(), 320 * 4, true,
              {enumPixelFormat::ARGB8}, {}, nullptr, 0);
}
