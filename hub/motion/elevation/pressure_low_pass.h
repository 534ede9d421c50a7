// Filters the pressure with a short, constant delay. Delivers nearly five values a second while the samples are less
// than 80 ms apart; a longer interval restarts the filter.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/maths/iir_filter.h"

class PressureLowPassFilter {
 public:
  std::optional<FilteredPressureSample> add(float pressure, u64 time) {
    constexpr u64 kMaxInterval = 80'000, kDelay = 300'000, kOutputInterval = 200'000;
    const u64 interval = time - last_input_;
    if (time < last_input_) {
      filter_.reset();
      return {};
    }
    last_input_ = time;
    if (interval >= kMaxInterval) {
      filter_.reset();
      return {};
    }
    const float filtered = filter_.filter(pressure);
    if (time <= last_output_ + kOutputInterval + kDelay) return {};
    last_output_ = time - kDelay;
    return FilteredPressureSample{last_output_, filtered};
  }

 private:
  static constexpr float kNumerator[] = {0.095465966f, -0.17268863f, 0.095465966f},
                         kDenominator[] = {1, -1.8089812f, 0.8272245f};
  static constexpr QVRIIRCoefficients kCoefficients{kNumerator, kDenominator, 2};

  QVRIIRFilter<2> filter_{kCoefficients};
  u64 last_input_ = 0, last_output_ = 0;
};
