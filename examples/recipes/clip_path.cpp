// Stripes that show only inside a diamond with a hole.
#include "recipes.h"

void draw_clip_path(Rasterizer& r) {
  Corvane::LinearPath path;  // Even-odd, so the second figure is a hole.
  path.AddFigure({{160, 6}, {308, 60}, {160, 114}, {12, 60}});
  path.AddFigure({{130, 42}, {190, 42}, {190, 78}, {130, 78}});

  r.BeginClip(/*keep_previous=*/true);
  r.SetDrawingMode(DrawingMode::ClipMaskMode);
  r.FillLinearPath(path);
  r.SetDrawingMode(DrawingMode::PaintMode);

  const Pixel_ARGB8 colors[] = {{110, 50, 20, 255}, {188, 156, 8, 255}};
  for (int i = 0; i < 20; ++i) {
    r.SetForegroundColor(&colors[i % 2]);
    r.FillRectangle({16.0 * i, 0, 16.0 * i + 16, 120});
  }
  r.EndClip();
}
