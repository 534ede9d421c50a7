// Model of the light that an OLED panel emits. Its subpixels become darker with use, if ageing is enabled:
//
//   pipe.panel.ages = true;
//   pipe.panel.nits = 650;
//   ... pipe.panel.light().at(x, y) ...
#pragma once
#include "soc/core/time.h"
#include "soc/display/light.h"

namespace soc {

class Oled {
 public:
  // For each colour, the time after which a subpixel has lost 1 - 1/e of its light, in seconds at the highest
  // brightness and 30 degrees.
  static constexpr Light kLifetime = {5.0e8f, 6.5e8f, 2.4e8f};
  static constexpr float kMaxNits = 1000;  // in nits

  void show(const Image<Light>& picture, Time now);
  // Ages the subpixels according to the pictures that were shown since the last call. `show` does this, too.
  void age_until(Time now);
  Image<Light> light() const;  // returns the light relative to a new panel at the same brightness
  static float remaining_light(float age, u32 colour);

  bool ages = false;
  float nits = 650;
  Image<Light> age;  // age of each subpixel, in seconds at the highest brightness

 private:
  Image<Light> shown_;
  Time since_ = 0;
};

}  // namespace soc
