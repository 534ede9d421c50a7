// Model of the display pipe's pixel compensation. It makes the picture brighter by a gain that the firmware sets, and
// by another factor if the backlight is dimmed because the picture is dark. The host can set the brightness curve.
#pragma once
#include "soc/display/light.h"
#include "soc/storage.h"

namespace soc {

class PixelCompensation {
 public:
  explicit PixelCompensation(RegisterStorage& registers) : registers_(registers) {}

  void on_register_written(u64 offset);  // must be called after a register was written
  void apply(Image<Light>& picture, bool is_partial);
  bool end_frame();       // returns whether the backlight has changed
  bool is_stuck = false;  // if true, resets never finish

 private:
  bool is_on() const { return registers_.get(kControlRegister) & 1; }
  void dim_backlight(Image<Light>& picture, bool is_partial);
  void apply_curve(Image<Light>& picture) const;

  static constexpr u64 kControlRegister = 0xB0004;
  RegisterStorage& registers_;
  float saved_ = 1;  // factor by which the backlight is dimmed
};

float pixel_gain(const RegisterStorage& registers);

}  // namespace soc
