// Fills a pixel with each of the three kinds of path, and succeeds if just those are painted.
#include <rasterizer.h>

#if __has_include("platform/memory.h")
#error A host sees more than include/.
#endif

// Fills one pixel each through a triangle list, a linear path and a segment path, using only the
// public headers. The clip mask is reset before any painting, and the paint is left at its default
// white. Pixels 1 and 3 must stay 0, and main returns 0 only if all five match.
static std::vector<PointD> pixel_at(double x) { return {{x, 0}, {x + 1, 0}, {x + 1, 1}, {x, 1}}; }

int main() {
  std::vector<uint32_t> pixels(5);
  std::unique_ptr<Rasterizer> r(CreateRasterizer());
  if (!r || !r->Attach(pixels.data(), {5, 1}, {})) return 1;
  r->SetDrawingMode(DrawingMode::ClipMaskMode);
  r->ResetClipMask(ClipReset::Everything);
  r->SetDrawingMode(DrawingMode::PaintMode);

  Corvane::TriangleList triangles;
  triangles.AddPart(Corvane::TriangleList::Kind::Fan, pixel_at(0));
  r->FillTriangleList(triangles, nullptr, 0);

  Corvane::LinearPath figures;
  figures.AddFigure(pixel_at(2));
  r->FillLinearPath(figures);

  Corvane::SegmentPath segments;
  // Starting at the last corner lets the four lines close the square.
  segments.MoveTo({4, 1});
  for (PointD corner : pixel_at(4)) segments.LineTo(corner);
  r->FillSegmentPath(segments);

  constexpr uint32_t white = 0xFFFFFFFF;
  return pixels != std::vector<uint32_t>{white, 0, white, 0, white};
}
