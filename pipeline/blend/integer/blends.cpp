// Joins the integer operations with the loops, for each kind of pixel. Copies take short cuts.
#include "pipeline/blend/integer/blends.h"

#include "pipeline/blend/integer/loops.h"
#include "pipeline/blend/integer/source_over.h"

namespace integer_blend {
namespace {

// Tests the number of colorants on every call, so one Blend serves any DeviceN layout: with 4,
// pixels go through the packed loop, otherwise through the sliced one.
template <class V, Operation<V> operation, Paint form>
void blend_device_n(BlendContext& context, void* dst, const void* paint, int count) {
  const BlendFn blend = context.colorants == 4 ? blend_packed<V, operation, 4, form>
                                               : blend_sliced<V, operation, form>;
  blend(context, dst, paint, count);
}

template <class V, bool device_n, Operation<V> operation>
constexpr Blend loops() {
  if constexpr (device_n) {
    return {blend_device_n<V, operation, Paint::Solid>, blend_device_n<V, operation, Paint::Row>};
  } else {
    constexpr BlendFn row = blend_packed<V, operation, 3, Paint::Row>;
    // The row loop also fills the third member here. The DeviceN branch above names only two and
    // leaves the third at its default.
    return {blend_packed<V, operation, 3, Paint::Solid>, row, {row}};
  }
}

// Stores bytes_at(offset) all over a register's size or more, some places twice. The offsets are
// multiples of `unit`, and aligned if they can be: stores that straddle cache lines cost double.
template <size_t unit, class BytesAt>
void store_all(void* dst, size_t size, BytesAt bytes_at) {
  const auto put = [&](size_t at) { store(static_cast<uint8_t*>(dst) + at, bytes_at(at)); };
  // Wraps around if size is below register_size, so callers must send shorter runs elsewhere.
  const size_t last = size - register_size;
  // At most register_size, so no gap follows put(0). With unit 1 and dst 5 bytes past a boundary
  // it is 11, which is aligned. With unit 8 and dst 4 past, 12 is cut to 8 and the stores stay
  // unaligned, but on whole pixels.
  size_t at = (register_size - uintptr_t(dst) % register_size) / unit * unit;
  put(0);
  // For 100 bytes at an aligned dst, last is 84: this stores at 16, 32, 48 and 64, the next loop
  // at 80, and the final put covers 84 to 99, overlapping the one before.
  for (; at + 48 < last; at += 64) put(at), put(at + 16), put(at + 32), put(at + 48);
  for (; at < last; at += register_size) put(at);
  put(last);
}

template <class V>
void fill_rgb(BlendContext& context, void* dst, const void* paint, int count) {
  using Group = Packed<V, 3>;
  const size_t size = size_t(count) * Group::pixel_size;
  if (size < register_size)
    return blend_packed<V, copy, 3, Paint::Solid>(context, dst, paint, count);
  const V color = Group::repeated(static_cast<const uint8_t*>(paint));
  // One register serves at every offset only because each offset is a whole number of pixels;
  // otherwise the channels would shift.
  store_all<Group::pixel_size>(dst, size, [=](size_t) { return color; });
}

// These pixels don't divide a register, so a long run grows by copying what it has.
template <class V>
void fill_device_n(BlendContext& context, void* dst, const void* paint, int count) {
  constexpr int seed = 48;
  // Also ensures that the seed fits in the run.
  if (count <= 2 * seed) return blend_device_n<V, copy, Paint::Solid>(context, dst, paint, count);
  blend_device_n<V, copy, Paint::Solid>(context, dst, paint, seed);
  const size_t pixel_size = size_of<V>(context.colorants), size = count * pixel_size;
  // The finished part doubles: 200 pixels grow from 48 to 96 to 192, then the last 8 are copied.
  // Source and target never overlap, as memcpy requires, since no more than `done` bytes are taken
  // from the start.
  for (size_t done = seed * pixel_size; done < size; done *= 2) {
    std::memcpy(static_cast<uint8_t*>(dst) + done, dst, std::min(done, size - done));
  }
}

// Moves bytes unchanged, whatever the channels mean. Each load uses the offset of its store, so
// any byte offset will do and the unit can be 1.
template <class V>
void copy_stored(BlendContext& context, void* dst, const void* src, int count) {
  const size_t size = count * size_of<V>(context.colorants);
  if (size < register_size) return void(std::memmove(dst, src, size));
  store_all<1>(dst, size,
               [=](size_t at) { return load<V>(static_cast<const uint8_t*>(src) + at); });
}

// Operations available at both channel widths. An empty Blend means that there is no integer form.
template <class V, bool device_n>
Blend blend_of_any_width(BlendOp op) {
  using X = Operand<V>;
  constexpr Operation<V> tint_form = device_n ? twice_rounded_tint<X> : tint<X>;
  constexpr Operation<V> atop_form = device_n ? shifted_multiply_atop<X> : multiply_atop<X>;
  switch (op) {
    case BlendOp::copy:
      // A DeviceN paint row goes through the copy loop, while RGB takes it byte for byte.
      if constexpr (device_n)
        return {fill_device_n<V>, blend_device_n<V, copy, Paint::Row>, with_rows<copy_stored<V>>};
      return {fill_rgb<V>, copy_stored<V>, with_rows<copy_stored<V>>};
    case BlendOp::modulate: return loops<V, device_n, modulate>();
    case BlendOp::add_atop: return loops<V, device_n, add_atop>();
    case BlendOp::tint: return loops<V, device_n, tint_form>();
    case BlendOp::destination_in: return loops<V, device_n, destination_in>();
    case BlendOp::multiply_atop: return loops<V, device_n, atop_form>();
    case BlendOp::overprint:
      // Instantiated for DeviceN alone; RGB gets an empty Blend.
      if constexpr (device_n) return loops<V, device_n, overprint>();
      return {};
    default: return {};
  }
}

template <bool device_n>
Blend blend_of_bytes(BlendOp op, int colorants) {
  using V = U8x16;
  // The float recipes draw the same line: they cut linear_burn at the alpha only outside DeviceN.
  constexpr Operation<V> burn_form = device_n ? uncut_linear_burn<Bytes> : linear_burn<Bytes>;
  switch (op) {
    case BlendOp::source_over:
      if constexpr (!device_n)
        return rgb8_source_over;
      else
        return colorants == 4 ? cmyk8_source_over : loops<V, true, source_over>();
    case BlendOp::screen: return loops<V, device_n, screen>();
    case BlendOp::exclusion: return loops<V, device_n, exclusion>();
    case BlendOp::multiply: return loops<V, device_n, multiply>();
    case BlendOp::darken: return loops<V, device_n, darken>();
    case BlendOp::lighten: return loops<V, device_n, lighten>();
    case BlendOp::difference: return loops<V, device_n, difference>();
    case BlendOp::overlay: return loops<V, device_n, overlay>();
    case BlendOp::hard_light: return loops<V, device_n, hard_light>();
    case BlendOp::linear_burn: return loops<V, device_n, burn_form>();
    case BlendOp::linear_dodge: return loops<V, device_n, linear_dodge>();
    case BlendOp::linear_light: return loops<V, device_n, linear_light>();
    case BlendOp::pin_light: return loops<V, device_n, pin_light>();
    default: return blend_of_any_width<V, device_n>(op);
  }
}

}  // namespace
}  // namespace integer_blend

// 16-bit kinds skip blend_of_bytes, so screen, multiply and the others listed only there come back
// empty for them, as does everything for RGB8g.
Blend integer_blend_for(PixelLayout layout, BlendOp op) {
  using namespace integer_blend;
  switch (layout.kind) {
    case PixelKind::RGB8: return blend_of_bytes<false>(op, layout.colorants);
    case PixelKind::DeviceN8: return blend_of_bytes<true>(op, layout.colorants);
    case PixelKind::RGB16: return blend_of_any_width<U16x8, false>(op);
    case PixelKind::DeviceN16: return blend_of_any_width<U16x8, true>(op);
    default: return {};
  }
}

// Null unless the form is copy, or source_over on RGB8. RGB8g has neither.
BlendFn integer_layer_blend_for(PixelKind kind, BlendOp form) {
  using namespace integer_blend;
  if (kind == PixelKind::RGB8 && form == BlendOp::source_over) return rgb8_layer_source_over;
  if (kind == PixelKind::RGB8g || form != BlendOp::copy) return nullptr;
  // The width matters for the pixel size in copy_stored; the bytes are moved alike.
  return PixelLayout{kind}.channel_size() == 1 ? copy_stored<U8x16> : copy_stored<U16x8>;
}
