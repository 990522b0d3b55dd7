// Draws the picture on the project's front page: demo <output.png> <font folder>
#include <chrono>
#include <cstdio>
#include <exception>

#include "font.h"
#include "samples.h"
#include "scene.h"

namespace {

// A grid of ten columns. A tile takes one, a card two and the scene eight.
constexpr int columns = 10, side_column = 8, margin = 38, gutter = 16, column_pitch = 134;
// The width is two margins and ten columns less the last gutter: 76 + 1340 - 16 = 1400. The height
// ends with the third row of tiles: 758 + 2 * 92 + 56 is 998, and the label's drop of 22 and a
// margin of 38 make 1058.
constexpr PointI page_size{1400, 1058};
constexpr PointI tile_size{column_pitch - gutter, 56}, card_size{2 * column_pitch - gutter, 132};
constexpr int card_pitch = 174, tile_pitch = 92;
constexpr int formats_top = 572, blends_top = 758;
constexpr double label_size = 16, label_drop = 22;

// Column 8 begins at 1110, so a card there, 252 wide, ends at 1362, one margin from the edge.
constexpr int column_x(int column) { return margin + column * column_pitch; }

// Only refers to the font, which has to outlive the page.
struct Page {
  const Font& font;
  Image image{page_size, rgb8_level0};

  // Puts a picture on the grid, with a name and a quieter remark below it.
  void place(const Image& picture, int column, int top, const std::string& name,
             const char* remark = "") {
    image.draw_layer(picture, {column_x(column), top});
    PointD pen{double(column_x(column)), top + picture.size().y + label_drop};
    // draw returns the pen's new place, so the remark starts right after the name and its two
    // spaces.
    pen = font.draw(image, name + "  ", pen, label_size, palette::pale);
    font.draw(image, remark, pen, label_size, palette::mist);
  }
};

void show_scene(Page& page) {
  // The same scene with and without anti-aliasing. Only the smooth one is shown whole; the two
  // cards beside it enlarge the same detail of each.
  Image scene = draw_scene(page.font, rgb8), jagged = draw_scene(page.font, rgb8_level0);
  page.place(
      scene, 0, margin, "Scene",
      "radial gradients, textured triangles with per-pixel depth, a layer with a drop shadow");
  const Image smooth = magnified(card_size, scene, scene_detail);
  const Image rough = magnified(card_size, jagged, scene_detail);
  page.place(smooth, side_column, margin, "Anti-aliasing", "level 4, enlarged");
  page.place(rough, side_column, margin + card_pitch, "Anti-aliasing", "level 0, enlarged");
}

void show_clipping(Page& page) {
  page.place(clip_sample(card_size), side_column, margin + 2 * card_pitch, "Clipping",
             "a rotated image");
}

void show_formats(Page& page) {
  // A card is two columns wide, so the five begin at every second column and fill the row.
  page.place(format_sample(card_size, rgb8), 0, formats_top, "RGB8", "8 bits a channel");
  page.place(format_sample(card_size, rgb8g), 2, formats_top, "RGB8g", "linear: no dark fringe");
  page.place(format_sample(card_size, rgb16), 4, formats_top, "RGB16", "16 bits a channel");
  page.place(format_sample(card_size, cmyk8), 6, formats_top, "DeviceN8", "4 to 31 inks");
  page.place(format_sample(card_size, cmyk16), 8, formats_top, "DeviceN16", "inks in 16 bits");
}

void show_blend_operations(Page& page) {
  // In the order of BlendOp.
  const char* const names[] = {
      "copy",         "source_over",    "screen",       "exclusion",   "multiply",   "darken",
      "lighten",      "difference",     "overlay",      "hard_light",  "color_burn", "color_dodge",
      "soft_light",   "color",          "hue",          "luminosity",  "saturation", "linear_burn",
      "linear_dodge", "linear_light",   "pin_light",    "vivid_light", "modulate",   "add_atop",
      "tint",         "destination_in", "multiply_atop"};
  page.font.draw(page.image, "Blend operations", {margin, blends_top + 20}, 24, palette::white);
  page.font.draw(page.image, "three discs over a gradient;", {margin, blends_top + 44}, label_size,
                 palette::mist);
  page.font.draw(page.image, "the top band is transparent", {margin, blends_top + 64}, label_size,
                 palette::mist);
  int cell = 2;  // After the heading.
  const auto add = [&](const Image& tile, const char* name) {
    // The integer division comes first and gives the row: cell 12 lands in column 2 of the second
    // row, at 758 + 92 = 850.
    page.place(tile, cell % columns, blends_top + cell / columns * tile_pitch, name);
    ++cell;
  };
  // The position of a name is its BlendOp, so a name added or moved here would label the wrong
  // tile. Overprint isn't next in that order and has its own sample, so it is added separately.
  for (size_t op = 0; op < std::size(names); ++op)
    add(blend_sample(tile_size, BlendOp(op)), names[op]);
  add(overprint_sample(tile_size), "overprint");
}

}  // namespace

// The try covers the whole body, so an unreadable font or a failed write ends as a message and
// exit code 1; wrong arguments give 2.
int main(int argc, char** argv) try {
  if (argc != 3) {
    std::fputs("Usage: demo <output.png> <font folder>\n", stderr);
    return 2;
  }
  const Font font(std::string(argv[2]) + "/DejaVuSans.ttf");
  const auto start = std::chrono::steady_clock::now();

  Page page{font};
  // Has to come before the pictures, since it covers the whole page.
  page.image.clear(palette::night);
  show_scene(page);
  show_clipping(page);
  show_formats(page);
  show_blend_operations(page);

  // Taken before the file is written, and started after the font was read, so the time is that of
  // drawing alone.
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  page.image.write_png(argv[1]);
  std::printf("The picture is in %s. Drawing it took %.0f ms.\n", argv[1], time.count());
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
