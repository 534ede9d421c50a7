// Compensates for missing light: makes the picture brighter by a gain, and by an additional factor when the backlight
// is dimmed for a dark picture. The host chooses the brightness curve.
#pragma once
#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

class PixelCompensation {
 public:
  explicit PixelCompensation(Storage& registers) : registers_(registers) {}

  void written(u64 offset);  // call it after a register was written
  void pass(Image<Light>& picture, bool is_partial);
  bool end_frame();       // returns whether the backlight has changed
  bool is_stuck = false;  // resets never finish

 private:
  bool is_on() const { return registers_.get(kControl) & 1; }
  void dim(Image<Light>& picture, bool is_partial);
  void follow_curve(Image<Light>& picture) const;

  static constexpr u64 kControl = 0xB0004;
  Storage& registers_;
  float saved_ = 1;  // factor by which the backlight is reduced
};

float pixel_gain(const Storage& registers);

}  // namespace soc
