// Detects that a magnetic object may have magnetised the device. The coils in the compass chip can then clean the
// compass: they restore the original magnetisation of its sensors.
#pragma once
#include "hub/motion/compass/protocol.h"
#include "hub/motion/compass/saturation.h"

class QVRMagneticDisturbanceDetector {
 public:
  // Returns whether the compass should be cleaned now.
  bool update(Vector3 field, u64 time, const CompassMeasuringRange& range);
  void set_moving(bool on) { is_moving_ = on; }
  const MagneticDisturbance& report() const { return report_; }
  void record_demagnetization(bool has_succeeded);

 private:
  bool is_disturbance(Vector3 field, u64 time, bool was_saturated);

  SaturationDetector saturation_;
  MagneticDisturbance report_{};
  Vector3 largest_;  // the strongest field since the last event
  u64 first_time_ = 0, event_time_ = 0, report_time_ = 0, saturated_since_ = 0;
  u32 events_ = 0;  // number of events since the last report
  bool is_moving_ = false, was_cleaned_ = true, may_repeat_ = true;
};
