// Simulates what is in front of an optical front end: skin with a pulse, ambient light, or nothing.
//
//   skin.pulse = [](double seconds) { return 60 + seconds; };  // beats a minute
#pragma once
#include <cmath>
#include <functional>
#include <numbers>

namespace soc {

struct Skin {
  std::function<double(double seconds)> pulse = [](double) { return 60.0; };
  double reflectance = 0.5;   // share of the green light that is reflected; 0: the device is not worn
  // How much more light the photodiodes receive from an infrared lamp than from a green one with the same current. Dark
  // skin absorbs most of the green light, but little of the infrared light. There, the factor is about 20.
  double infrared = 4;
  double pulse_depth = 0.01;  // share of the reflected light that varies with the pulse
  // Light that reaches the photodiodes from outside, as a share of the front end's full light.
  double daylight = 0.02;

  // Returns the share of the front end's light that is reflected now. The phase of the pulse advances with each call.
  double reflected_share(double seconds) {
    phase_ += (seconds - last_) * pulse(seconds) / 60;
    last_ = seconds;
    const double angle = 2 * std::numbers::pi * phase_;
    return reflectance * (1 - pulse_depth * (std::sin(angle) + 0.3 * std::sin(2 * angle + 1)) / 1.3);
  }

 private:
  double phase_ = 0, last_ = 0;
};

}  // namespace soc
