// One plane for each channel, through the three vertex colours.
#include "texture/color_interpolator.h"

#include <array>

#include "platform/channel.h"
#include "texture/double_lanes.h"
#include "texture/plane.h"
#include "texture/texel_mix.h"

using namespace sampling;

namespace {

// A vertex colour in the channels of a sample. Inks turn into the paper that they leave bare.
template <class Type>
auto vertex_values(const void* record, bool premultiply) {
  typename Type::Stored color = Type::Decode(load<typename Type::Caller>(record));
  // Runs while the channels are still integers, before premultiplying, so that alpha scales the
  // complemented values and not the inks as they were given.
  ComplementInks<Type>(&color);
  constexpr int max = channel_max<typename Type::Channel>;
  // An alpha of 128 out of 255 gives a factor of about 0.502, so a channel of 200 becomes about
  // 100.4. A full alpha gets exactly 1, which leaves the colour free of rounding.
  const float factor = premultiply && color.back() != max ? color.back() * (1.0f / max) : 1;
  std::array<float, color.size()> values;
  for (size_t k = 0; k < values.size(); ++k) values[k] = color[k] * factor;
  // The loop has scaled alpha by itself as well, so it is put back here.
  values.back() = color.back();
  return values;
}

// Calls visit with the texel type whose channels a layout's vertex colours and samples have.
template <class Visit>
auto with_texel_type(PixelKind kind, Visit visit) {
  switch (kind) {
    case PixelKind::RGB8: return visit(Texel_ARGB8(), enumPixelFormat::ARGB8);
    case PixelKind::RGB8g: return visit(Texel_sRGBA8(), enumPixelFormat::sRGBA8);
    case PixelKind::RGB16: return visit(Texel_ARGB16(), enumPixelFormat::ARGB16);
    case PixelKind::DeviceN8: return visit(Texel_ACMYK8(), enumPixelFormat::ACMYK8);
    default: return visit(Texel_ACMYK16(), enumPixelFormat::ACMYK16);
  }
}

}  // namespace

ColorInterpolator::ColorInterpolator(PixelLayout layout, bool process_colors)
    : layout_(layout), process_colors_(process_colors) {}

// Stores the selector only after both checks have passed, so a refusal leaves the earlier one in
// force.
bool ColorInterpolator::take_selector(const void* const colors[3]) {
  const auto selector = [&](int i) { return record_selector(layout_, colors[i]); };
  if (selector(0) != selector(1) || selector(0) != selector(2)) return false;
  if (!accepts_color(layout_, process_colors_, colors[0])) return false;
  selector_ = selector(0);
  return true;
}

bool ColorInterpolator::SetupVertexColors(const PointD points[3], const void* const colors[3],
                                          bool premultiply) {
  // Comes before any member is written; a refused set-up therefore keeps the previous planes and
  // flags.
  if (layout_.device_n() && !take_selector(colors)) return false;
  straight_ = !premultiply;
  with_texel_type(layout_.kind, [&](auto type, enumPixelFormat) {
    SolveColorPlanes<decltype(type)>(points, colors, premultiply);
  });
  return true;
}

template <class Type>
void ColorInterpolator::SolveColorPlanes(const PointD points[3], const void* const colors[3],
                                         bool premultiply) {
  const auto c0 = vertex_values<Type>(colors[0], premultiply);
  const auto c1 = vertex_values<Type>(colors[1], premultiply);
  const auto c2 = vertex_values<Type>(colors[2], premultiply);
  // Alpha is linear, so inside the triangle it is never below its least vertex value. With all
  // three at the maximum its plane is level, and corners sampled just outside the triangle are
  // opaque too.
  may_have_transparency_ =
      std::min({c0.back(), c1.back(), c2.back()}) < channel_max<typename Type::Channel>;
  const PlaneSolver solver(points);
  for (size_t k = 0; k < c0.size(); ++k) {
    const Plane plane = solver.Solve<float>(c0[k], c1[k], c2[k]);
    dx_[k] = plane.dx;
    dy_[k] = plane.dy;
    // The half turns the later truncation into rounding: 99.6 is kept as 100.1 and comes out as
    // 100.
    origin_[k] = plane.origin + 0.5;
  }
}

// Evaluated at the pixel's top left corner. What is not a number comes out as the maximum.
template <class Type>
void ColorInterpolator::FetchInterpolatedColor(const void* source, void* samples,
                                               const SampleRun& run) {
  using Channel = typename Type::Channel;
  // A local copy, because writes through a byte pointer may alias the object and would force its
  // planes to be reloaded for each pixel.
  const ColorInterpolator planes = *static_cast<const ColorInterpolator*>(source);
  auto* out = static_cast<uint8_t*>(samples);
  const int y = run.y, count = run.count;
  F64x2 column = F64x2{} + double(run.x);
  const auto channel_pair = [&](int k) {
    const F64x2 row = load<F64x2>(planes.dy_ + k) * double(y);
    const F64x2 value =
        (row + column * load<F64x2>(planes.dx_ + k)) + load<F64x2>(planes.origin_ + k);
    // Limited before Truncate, which would turn a value too large for an int into the most
    // negative number. For bytes 300.7 gives 255, while -3.2 is left to saturate to 0.
    const F64x2 limited = AtMost(value, channel_max<Channel>);
    return sizeof(Channel) == 1 ? limited : AtLeast(limited, 0);  // Bytes saturate when stored.
  };
  // Columns are whole numbers, so adding 1 is exact and a pixel's colour doesn't depend on where
  // its run began.
  for (int i = 0; i < count; ++i, column += 1, out += Type::sample_size) {
    StoreChannels<Channel, 4>(out, Truncate(channel_pair(0), channel_pair(2)));
    // The fifth channel is converted straight from double, without a saturating store, so even
    // bytes need the lower limit here. The pair's other lane is the spare sixth entry and is
    // dropped.
    if (Type::inks) store(out + 4 * sizeof(Channel), Channel(AtLeast(channel_pair(4), 0)[0]));
  }
}

// The unit points at this object, and the fetch function reads the planes through it, so the
// interpolator must outlive the unit.
SourceUnit ColorInterpolator::GetFetchFunctions() const {
  SourceUnit unit = with_texel_type(layout_.kind, [&](auto type, enumPixelFormat format) {
    return SourceUnit{this, FetchInterpolatedColor<decltype(type)>, {format, selector_}, straight_};
  });
  if (layout_.device_n() && selector_ < process_selector)
    unit.format.type = layout_.channel_size() == 1 ? enumPixelFormat::AT8 : enumPixelFormat::AT16;
  return unit;
}
