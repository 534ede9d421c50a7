#include "soc/sense/skin.h"

#include <algorithm>
#include <cmath>

#include "sense/heart_rate/native/pulse.h"

namespace soc {
namespace {
constexpr u32 kPhotodiodeCount = 4;
// How strongly a movement along each axis shifts the tissue in front of each photodiode.
constexpr Skin::WristAcceleration kTissueShiftByAcceleration[kPhotodiodeCount] = {
    {0.8, 0.3, 0.5}, {0.4, 0.8, -0.4}, {0.6, -0.5, 0.6}, {-0.3, 0.7, 0.6}};
}  // namespace

// The tissue follows the wrist with a delay.
void Skin::advance(double seconds) {
  constexpr double kDelay = 0.06, kAdaptation = 2, kStep = 0.01, kMemory = 5 * kAdaptation;
  if (seconds <= last_) return;
  phase_ += (seconds - last_) * pulse(seconds) / 60;
  if (acceleration) {
    const double passed = std::min(seconds - last_, kMemory), steps = std::ceil(passed / kStep);
    for (double left = steps; left-- > 0;) {
      const WristAcceleration now = acceleration(seconds - passed * left / steps);
      for (std::size_t axis = 0; axis < now.size(); ++axis) {
        tissue_[axis] += passed / steps / kDelay * (now[axis] - tissue_[axis]);
        usual_[axis] += passed / steps / kAdaptation * (now[axis] - usual_[axis]);
      }
    }
  }
  last_ = seconds;
}

double Skin::measure_reflected_fraction(double seconds, u32 photodiode) {
  advance(seconds);
  const u32 place = photodiode % kPhotodiodeCount;
  // The pulse reaches the photodiodes one after the other.
  const double pulse = 2 * pulse_wave(phase_ - 0.02 * place) - 1;
  double shift = 0;
  for (std::size_t axis = 0; axis < tissue_.size(); ++axis)
    shift += kTissueShiftByAcceleration[place][axis] * (tissue_[axis] - usual_[axis]);
  return reflectance * (1 - pulse_depth * pulse) * (1 + looseness * std::tanh(shift));
}

}  // namespace soc
