// What lies under an optical front end: skin with a pulse, daylight that shines past the band, or nothing at all.
//
//   skin.pulse = [](double seconds) { return 60 + seconds; };  // beats a minute
#pragma once
#include <cmath>
#include <functional>
#include <numbers>

namespace soc {

struct Skin {
  std::function<double(double seconds)> pulse = [](double) { return 60.0; };
  double reflectance = 0.5;   // share of the light that comes back; 0: nobody wears it
  double pulse_depth = 0.01;  // share of that which the pulse takes away
  double daylight = 0.02;     // that reaches the photodiodes, as a share of our full light

  // Share of our light that comes back now. Beats are counted from the last call on.
  double returned(double seconds) {
    phase_ += (seconds - last_) * pulse(seconds) / 60;
    last_ = seconds;
    const double angle = 2 * std::numbers::pi * phase_;
    return reflectance * (1 - pulse_depth * (std::sin(angle) + 0.3 * std::sin(2 * angle + 1)) / 1.3);
  }

 private:
  double phase_ = 0, last_ = 0;
};

}  // namespace soc
