// Model of the display pipe's blender, which puts the layers on a background colour, with the first layer on top. The
// result is linear light.
#pragma once
#include <span>

#include "soc/display/colour_registers.h"

namespace soc {

struct PositionedLayer {
  s32 left, top;
  Image<Pixel> image;
};

class Blender {
 public:
  static constexpr u32 kInputCount = 2;

  explicit Blender(const RegisterStorage& registers);

  bool has_input(u32 input) const { return modes_[input] != kOff; }
  // Returns whether the blender converts colours to linear light.
  bool outputs_linear_light() const { return decodes_; }
  // Blends the layers. Those without an image are skipped.
  Image<Light> blend(u32 width, u32 height, std::span<const PositionedLayer, kInputCount> layers) const;

 private:
  // How an input is blended: kPremultipliedAlpha: the colours are already multiplied by alpha; kStraightAlpha: they are
  // not; kOpaque: alpha is ignored.
  enum Mode : u32 { kOff = 0, kPremultipliedAlpha = 1, kStraightAlpha = 2, kOpaque = 3 };

  Light to_linear_light(const Light& colour) const { return decodes_ ? decoding_(colour) : colour; }
  void blend_layer(const PositionedLayer& layer, Mode mode, Image<Light>& target) const;

  bool is_bypassed_, decodes_;
  Mode modes_[kInputCount];
  Light background_;
  CurveTables decoding_;
};

}  // namespace soc
