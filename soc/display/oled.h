// The light of an OLED panel, whose subpixels grow darker the more they have shone. It only does if somebody wants it to:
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
  // Seconds at its highest brightness and 30 degrees until a colour has lost the part 1 - 1/e.
  static constexpr Light kLife = {5.0e8f, 6.5e8f, 2.4e8f};
  static constexpr float kHighest = 1000;  // nits

  void show(const Image<Light>& picture, Time now);
  void age_until(Time now);    // by what it has shown since; also with each picture
  Image<Light> light() const;  // part of what a new panel gives at that brightness
  static float left(float age, u32 colour);

  bool ages = false;
  float nits = 650;
  Image<Light> age;  // seconds at the highest brightness

 private:
  Image<Light> shown_;
  Time since_ = 0;
};

}  // namespace soc
