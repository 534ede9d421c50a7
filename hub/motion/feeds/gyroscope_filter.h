// Reduces the gyroscope's samples to about 50 a second with a low-pass filter, independent of their original rate.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/maths/low_pass.h"

class GyroscopeFilter {
 public:
  // Takes a sample. Returns the filtered value when the next output sample is due.
  std::optional<GyroscopeSample> filter(const GyroscopeSample& sample);

  // Takes the gyroscope's new sample interval. Returns false if the gyroscope has stopped.
  bool set_interval(u32 microseconds);

  void clear_statistics();
  u64 active_time() const { return active_time_; }                  // in microseconds
  float peak_rotation_rate() const { return peak_rotation_rate_; }  // in degrees a second

 private:
  void configure(u32 interval);

  u32 nominal_interval_ = 0;
  u32 lower_bound_ = 0, upper_bound_ = 0;  // range of measured intervals that count as the nominal interval
  u64 last_ = 0;                           // time of the last sample; 0: no sample yet
  QVRDecimatedLowPass3 filter_;
  u64 active_time_ = 0;
  float peak_rotation_rate_ = -1;
};
