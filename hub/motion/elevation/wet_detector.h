// Under water the pressure follows the height of the wrist, and that follows from how the arm is held. So the device is
// wet if the pressure of the last seconds is explained by the accelerometer's y axis.
#pragma once
#include "hub/motion/elevation/pressure_smoother.h"
#include "hub/motion/maths/sample_window.h"

class QVRBarometerWetDetector {
 public:
  struct Movement {
    const QVRAxisWindows& axes;  // 50 samples a second
    u32 interval;                // microseconds between them
    u64 time;                    // of the newest sample of all
  };
  void update(const QVRPressureSmoother& pressure, const Movement& movement, bool steps_strongly);
  bool is_wet() const { return is_wet_; }

 private:
  bool vote(const QVRPressureSmoother& pressure, const Movement& movement, bool& is_wet) const;
  void decide(bool vote, u64 time);

  QVRRingBuffer<u8, 6> votes_;
  bool is_wet_ = false;
  u64 last_wet_ = 0;
  u8 since_wet_ = 0;  // evaluations
};
