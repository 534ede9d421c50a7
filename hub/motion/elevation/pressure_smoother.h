// Smooths the pressure and delivers about three values a second. At 25 or more samples a second, each value is the mean
// of the last seconds. At lower rates, and for the six seconds until there are enough samples for the mean, the samples
// are low-pass filtered. Without values during these seconds, floors that the wearer climbs right after a rest would not
// be counted.
#pragma once
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/order.h"

struct SmoothedPressure {
  float pressure = -1;  // in pascals; -1: no value yet
  float range = -1;     // highest minus lowest pressure within the last second; -1: unknown
  u64 time = 0;         // in microseconds
};

class QVRPressureSmoother {
 public:
  static constexpr u32 kWindowDuration = 164;

  void reset() { *this = {}; }
  bool add(float pressure, u64 time);  // returns whether there is a new value

  const SmoothedPressure& newest() const { return newest_; }
  // These functions return the unfiltered samples.
  const QVRRingBuffer<float, kWindowDuration>& window() const { return window_; }
  const QVRRingBuffer<u64, 3>& intervals() const { return intervals_; }
  u64 last_sample_time() const { return last_sample_; }

 private:
  struct Parameters {  // parameters that are derived from the sample rate
    u32 taps, step;
    u64 delay;
    bool uses_medians;
  };
  enum class State : u8 { idle, filling, running };

  void update_parameters(u64 time);
  bool add_high_rate_sample(float pressure, u64 time);
  void stop_fast_mode();
  bool add_low_rate_sample(float pressure, u64 time, float interval);

  QVRRingBuffer<float, kWindowDuration> window_;
  QVRRingBuffer<float, 3> last_three_;
  QVRRingBuffer<u64, 3> intervals_;
  State fast_ = State::idle;
  Parameters parameters_{};
  u32 since_output_ = 0;  // number of samples since the last output
  bool filters_ = false;  // whether the pressure is low-pass filtered
  QVRLowPassFilter3 filter_;
  u64 first_sample_ = 0, last_sample_ = 0, last_output_ = 0;
  SmoothedPressure newest_;
};
