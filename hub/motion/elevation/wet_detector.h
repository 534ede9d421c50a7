// Detects that the watch is under water. The pressure then depends on the height of the wrist, and therefore on the
// angle of the arm: a swimmer's wrist is deepest when the thumb's side is turned up. The device is wet if this angle,
// which the accelerometer measures along the y axis, explains the pressure of the last seconds.
#pragma once
#include "hub/motion/elevation/pressure_smoother.h"
#include "hub/motion/maths/sample_window.h"

class QVRBarometerWetDetector {
 public:
  struct Movement {
    const QVRAxisWindows& axes;    // at 50 samples a second
    u32 interval;                  // interval of these samples in microseconds
    u64 time;                      // time of the newest sample
    float y_sign_away_from_thumb;  // direction of the y axis; see Orientation in activity/front_end.h
  };
  void update(const QVRPressureSmoother& pressure, const Movement& movement, bool steps_strongly);
  bool is_wet() const { return is_wet_; }

 private:
  bool evaluate_wetness(const QVRPressureSmoother& pressure, const Movement& movement, bool& is_wet) const;
  void update_state(bool vote, u64 time);

  QVRRingBuffer<u8, 6> votes_;
  bool is_wet_ = false;
  u64 last_wet_ = 0;
  u8 since_wet_ = 0;  // number of evaluations since the device was last wet
};
