// Simulates what is in front of an optical front end: skin with a pulse, ambient light, or nothing. Movements of the
// wrist shift the tissue under the watch, which changes the light, too.
//
//   skin.pulse = [](double seconds) { return 60 + seconds; };  // beats a minute
#pragma once
#include <array>
#include <functional>

#include "common/types.h"

namespace soc {

struct Skin {
  std::function<double(double seconds)> pulse = [](double) { return 60.0; };
  double reflectance = 0.5;  // share of the green light that is reflected; 0: the device is not worn
  // How much more light the photodiodes receive from an infrared LED than from a green one with the same current. Dark
  // skin absorbs most of the green light, but little of the infrared light. There, the factor is about 20.
  // Only the model of the second generation's chip uses it. In the first generation, flickering sunlight on dark skin
  // can therefore look as if the watch was taken off.
  double infrared = 4;
  double pulse_depth = 0.01;  // share of the reflected light that varies with the pulse; cold skin: 0.002
  // Light that reaches the photodiodes from outside, as a share of the front end's full light.
  double daylight = 0.02;

  // Returns the wrist's acceleration in g. If it is not set, the wrist rests.
  using WristAcceleration = std::array<double, 3>;
  std::function<WristAcceleration(double seconds)> acceleration;
  // The largest share of the reflected light that varies with the movement. It depends on the strap.
  double looseness = 0.02;

  // Returns the share of the front end's light that is reflected to a photodiode now. Times must not decrease.
  double measure_reflected_fraction(double seconds, u32 photodiode);

 private:
  void advance(double seconds);

  double phase_ = 0, last_ = 0;
  // The acceleration as the tissue follows it, and its average over some seconds, to which the tissue adapts.
  WristAcceleration tissue_{}, usual_{};
};

}  // namespace soc
