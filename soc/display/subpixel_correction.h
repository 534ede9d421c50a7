// Corrects each subpixel by factory measurements. Curves convert its grey value to a drive value and back; in between,
// the deviation of this subpixel from a map is added. The curves depend on the panel's brightness.
#pragma once
#include <array>
#include <vector>

#include "soc/display/panel_map.h"

namespace soc {

class SubpixelCorrection {
 public:
  static bool is_on(const Storage& registers) { return registers.get(0x98004) & 1; }
  explicit SubpixelCorrection(const PanelMap::Source& source);

  u32 correct(u32 pixel, u32 x, u32 y) const;  // pixels are 0x00RRGGBB

 private:
  static constexpr u32 kNodes = 17;
  struct Curve {
    std::array<float, kNodes> inputs, outputs;
    std::array<float, kNodes - 1> slopes;
    float operator()(float input) const;
  };
  struct Colour {
    std::array<float, 256> drive;  // by grey value
    Curve grey;                    // by drive value
  };
  static Colour colour(const Storage& registers, u32 brightness, u32 index);

  std::array<Colour, 3> dark_, bright_;  // curves for the measured brightnesses below and above the panel's
  float place_ = 0;                      // position of the panel's brightness between them
  std::vector<PanelMap> deviations_;     // by colour
};

}  // namespace soc
