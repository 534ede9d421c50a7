// The blender puts the layers on a background colour, with the first layer on top, and returns linear light.
#pragma once
#include <span>

#include "soc/display/colour_registers.h"

namespace soc {

struct PlacedLayer {
  s32 left, top;
  Image<Pixel> image;
};

class Blender {
 public:
  static constexpr u32 kInputs = 2;

  explicit Blender(const Storage& registers);

  bool has(u32 input) const { return modes_[input] != kOff; }
  bool gives_light() const { return decodes_; }  // otherwise, colours are not converted to light
  // Skips layers without an image.
  Image<Light> blend(u32 width, u32 height, std::span<const PlacedLayer, kInputs> layers) const;

 private:
  // How an input is blended: not at all, with colours that are already multiplied by alpha, with plain colours, or
  // without alpha.
  enum Mode : u32 { kOff = 0, kWeighted = 1, kPlain = 2, kOpaque = 3 };

  Light decode(const Light& colour) const { return decodes_ ? decoding_(colour) : colour; }
  void lay(const PlacedLayer& layer, Mode mode, Image<Light>& onto) const;

  bool is_bypassed_, decodes_;
  Mode modes_[kInputs];
  Light background_;
  CurveTables decoding_;
};

}  // namespace soc
