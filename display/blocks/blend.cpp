#include "display/blocks/blend.h"

#include "display/pipeline/pixel_format.h"

namespace GXV {
namespace {
using BlendControl = FigureRegister<0x60004>;
using Colour = FigureRegister<0x60008>;      // blue; green and red follow
using BlendInput = FigureRegister<0x60014>;  // the others follow
constexpr u32 kBypassed = 1;

enum InputMode : u32 { kOff = 0, kOpaque = 0x10, kAlpha = 0x20, kNoAlpha = 0x30 };

InputMode mode_of(const Layer* layer, bool bypassed) {
  if (!layer) return kOff;
  if (bypassed) return kOpaque;
  const PixelFormatDescriptor* const format = getPixelFormatDescriptor(layer->surface->format);
  if (!format || !format->is_rgb()) return kOpaque;
  if (!hasAlpha(format)) return kNoAlpha;
  return layer->surface->alpha_mode ? kAlpha : kOpaque;
}
}  // namespace

bool UPBlock_Blend_v1::did_power_on() {
  colour_changed_ = true;
  return UPBlock::did_power_on();
}

void UPBlock_Blend_v1::set_default_colour(u32 colour) {
  colour_changed_ |= colour != colour_;
  colour_ = colour;
}

void UPBlock_Blend_v1::program_inputs(const SwapRequest& request,
                                      const std::array<const Layer*, kInputs>& inputs) {
  if (request.swap.enabled & kSwapHasColour) set_default_colour(request.swap.colour);
  if (std::exchange(colour_changed_, false))
    for (u32 i = 0; i < 3; ++i) stream.write(Colour{(colour_ >> 8 * i & 0xFF) * 0x1'0101}, 4 * i);
  const bool bypassed = !inputs[0] != !inputs[1];
  for (u32 i = 0; i < kInputs; ++i)
    stream.write(BlendInput{0x3FFF'FC00 | i | mode_of(inputs[i], bypassed)}, 4 * i);
  stream.write(BlendControl{0x10 | (bypassed ? kBypassed : 0)});
}

}  // namespace GXV
