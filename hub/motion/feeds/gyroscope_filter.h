// Brings the gyroscope's samples, however fast they come, to some 50 a second without what is too quick for those.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/maths/low_pass.h"

class GyroscopeFilter {
 public:
  // What passes the filter now, if it is time for it.
  std::optional<GyroscopeEntry> filter(const GyroscopeEntry& sample);

  // The gyroscope says how often it measures. False: it has stopped.
  bool set_interval(u32 microseconds);

  void clear_statistics();
  u64 active_time() const { return active_time_; }  // microseconds
  float peak_rate() const { return peak_rate_; }    // degrees a second

 private:
  void tune(u32 interval);

  u32 nominal_interval_ = 0;
  u32 lower_bound_ = 0, upper_bound_ = 0;  // of intervals that are taken for it
  u64 last_ = 0;                           // 0: the next sample is the first one
  QVRDecimatedLowPass3 filter_;
  u64 active_time_ = 0;
  float peak_rate_ = -1;
};
