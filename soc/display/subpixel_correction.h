// Model of the display pipe's correction of subpixels, which is based on measurements of the panel. A curve converts
// the grey value of a subpixel to a drive value. Then the deviation of this subpixel is added, which comes from a map,
// and another curve converts the result back. The curves depend on the panel's brightness.
#pragma once
#include <array>
#include <vector>

#include "soc/display/panel_map.h"

namespace soc {

class SubpixelCorrection {
 public:
  static bool is_on(const RegisterStorage& registers) { return registers.get(0x98004) & 1; }
  explicit SubpixelCorrection(const PanelCorrectionMap::Source& source);

  u32 correct_pixel(u32 pixel, u32 x, u32 y) const;  // pixels are 0x00RRGGBB

 private:
  static constexpr u32 kNodeCount = 17;
  struct Curve {
    std::array<float, kNodeCount> inputs, outputs;
    std::array<float, kNodeCount - 1> slopes;
    float operator()(float input) const;
  };
  struct Colour {
    std::array<float, 256> drive;  // drive value for each grey value
    Curve grey;                    // converts drive values back to grey values
  };
  static Colour colour(const RegisterStorage& registers, u32 brightness, u32 index);

  // Curves were measured at several brightnesses. These are the ones for the nearest brightness below the panel's, and
  // for the nearest one above it.
  std::array<Colour, 3> dark_, bright_;
  float place_ = 0;  // position of the panel's brightness between these two brightnesses, from 0 to 1
  std::vector<PanelCorrectionMap> deviations_;  // one map for each colour
};

}  // namespace soc
