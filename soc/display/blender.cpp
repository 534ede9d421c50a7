#include "soc/display/blender.h"

namespace soc {
namespace {
constexpr u64 kControlRegister = 0x60004, kBackgroundColourRegisters = 0x60008, kInputRegisters = 0x60014,
              kCurveRegisters = 0x6001C;
constexpr u32 kBypassBit = 1, kGammaDecodeBit = 16;
constexpr CurveKnot kCurveKnots[] = {{0, 0}, {0x400, 1}, {0x401, 1.125}};
}  // namespace

Blender::Blender(const RegisterStorage& registers) {
  const auto at = [&](u64 offset) { return static_cast<u32>(registers.get(offset)); };
  is_bypassed_ = at(kControlRegister) & kBypassBit;
  decodes_ = at(kControlRegister) & kGammaDecodeBit;
  for (u32 i = 0; i < kInputCount; ++i) modes_[i] = static_cast<Mode>(at(kInputRegisters + 4 * i) >> 4 & 3);
  for (u32 i = 0; i < 3; ++i)
    background_[2 - i] = static_cast<float>(at(kBackgroundColourRegisters + 4 * i)) / 0xFF'FFFF;
  if (decodes_) decoding_ = {registers, kCurveRegisters, kCurveKnots, 0x1p24};
}

Image<Light> Blender::blend(u32 width, u32 height,
                            std::span<const PositionedLayer, kInputCount> layers) const {
  Image<Light> blended(width, height, to_linear_light(background_));
  for (u32 i = kInputCount; i-- > 0;)
    if (has_input(i) && !layers[i].image.pixels.empty())
      blend_layer(layers[i], is_bypassed_ ? kOpaque : modes_[i], blended);
  return blended;
}

void Blender::blend_layer(const PositionedLayer& layer, Mode mode, Image<Light>& target) const {
  const Image<Pixel>& image = layer.image;
  Light colour = image.pixels[0].colour, light = to_linear_light(colour);
  for (u32 y = 0; y < image.height; ++y)
    for (u32 x = 0; x < image.width; ++x) {
      const u32 right = static_cast<u32>(layer.left) + x, below = static_cast<u32>(layer.top) + y;
      if (right >= target.width || below >= target.height)
        continue;  // the layer's pixel is outside of the panel
      const Pixel& pixel = image.at(x, y);
      // Decoding is skipped if the colour is that of the previous pixel, which is often the case.
      if (pixel.colour != colour) {
        colour = pixel.colour;
        light = to_linear_light(colour);
      }
      Light& under = target.at(right, below);
      if (mode == kOpaque) {
        under = light;
        continue;
      }
      const float strength = mode == kStraightAlpha ? pixel.alpha : 1;
      for (u32 i = 0; i < 3; ++i) under[i] = strength * light[i] + (1 - pixel.alpha) * under[i];
    }
}

}  // namespace soc
