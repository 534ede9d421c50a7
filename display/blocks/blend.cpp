#include "display/blocks/blend.h"

#include "display/colour/curve_lut.h"
#include "display/colour/transfer_functions.h"
#include "display/pipeline/pixel_format.h"

namespace GXV {
namespace {
using BlendControl = FigureRegister<0x60004>;
using Colour = FigureRegister<0x60008>;      // blue; green and red follow
using BlendInput = FigureRegister<0x60014>;  // the others follow
using Hold = FigureRegister<0x63034>;
using Counter = FigureRegister<0x63038>;

constexpr u32 kBypassed = 1, kBlends = 16;
constexpr u32 kNoInput = 0x3FFF'FC00;
enum InputMode : u32 { kOff = 0, kOpaque = 0x10, kAlpha = 0x20, kNoAlpha = 0x30 };

constexpr LutKnot kKnots[] = {{0, 0}, {0x400, 0x10'0000}, {0x401, 0x12'0000}};
constexpr LutLayout kCurve{
    .samples = 1026, .knots = kKnots, .full_scale = 0x100'0000, .output_bits = 24, .table_register = 0x6001C};

InputMode mode_of(const Layer* layer, bool is_bypassed) {
  if (!layer) return kOff;
  if (is_bypassed) return kOpaque;
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(layer->surface->format);
  if (!format || !format->is_rgb()) return kOpaque;
  if (!hasAlpha(format)) return kNoAlpha;
  return layer->surface->alpha_mode ? kAlpha : kOpaque;
}
}  // namespace

bool UPBlock_Blend_v1::did_boot() {
  set_default_colour(pipe.read_node("display-default-color", 0));
  return true;
}

bool UPBlock_Blend_v1::did_power_on() {
  colour_changed_ = needs_curve_ = true;
  return UPBlock::did_power_on();
}

void UPBlock_Blend_v1::did_stop() {
  for (u32 i = 0; i < 3; ++i) stream.write(Colour{0}, 4 * i);
  stream.write(BlendControl{0});
  for (u32 i = 0; i < kInputs; ++i) stream.write(BlendInput{kNoInput | i}, 4 * i);
}

bool UPBlock_Blend_v1::is_ready(ActiveRegion& region) {
  if (needs_curve_) return false;
  u32 active = 0;
  for (u32 i = 0; i < kSwapLayers; ++i) {
    const Layer& layer = region.request.layers[i];
    if (!region.request.has(i) || !layer.is_shown()) continue;
    ++active;
    const PixelFormatDescriptor* const format = getPixelFormatDescriptor(layer.surface->format);
    if (!format || !format->is_rgb() || !hasAlpha(format)) return false;
  }
  return active == 1;
}

u32 UPBlock_Blend_v1::read_status() { return stream.read<Counter>().word; }

void UPBlock_Blend_v1::set_default_colour(u32 colour) {
  colour_changed_ |= colour != colour_;
  colour_ = colour;
}

void UPBlock_Blend_v1::program_degamma(const SwapRequest& request,
                                       const std::array<const Layer*, kInputs>& inputs, bool is_passthrough) {
  if (std::exchange(needs_curve_, false)) program_lut(stream, srgb_decode, kCurve);
  if (request.has_colour()) set_default_colour(request.swap.colour);
  if (std::exchange(colour_changed_, false))
    for (u32 i = 0; i < 3; ++i) stream.write(Colour{(colour_ >> 8 * i & 0xFF) * 0x1'0101}, 4 * i);
  if (std::exchange(needs_full_program, false)) stream.write(Hold{held});
  const bool is_single = !inputs[0] != !inputs[1];
  const bool is_bypassed = is_passthrough || is_single;
  for (u32 i = 0; i < kInputs; ++i)
    stream.write(BlendInput{kNoInput | i | mode_of(inputs[i], is_bypassed)}, 4 * i);
  stream.write(BlendControl{(is_bypassed ? kBypassed : 0) | (is_passthrough ? 0 : kBlends)});
}

}  // namespace GXV
