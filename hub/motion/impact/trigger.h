// Detects crashes, in which the device's horizontal speed changes strongly within 0.3 seconds. The acceleration, 800
// samples a second, is rotated into the reference frame by the attitude of the same time, so the two streams are first
// aligned.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/impact/protocol.h"
#include "hub/motion/maths/ring_buffer.h"

class ImpactTrigger {
 public:
  // Finds the maximum of the last 720 values.
  class RunningMaximum {
   public:
    void push(float value);
    void clear() { *this = {}; }
    bool is_full() const { return values_.is_full(); }
    bool is_empty() const { return !values_.count(); }
    float max_value() const { return highest_; }

   private:
    QVRRingBuffer<float, 720> values_;
    float highest_ = 0;
    u32 age_ = 0;  // number of values since the highest value
  };

  void restart();  // must be called when samples resume after a pause
  void add_motion(const DeviceMotionSample& motion);
  std::optional<TesselTriggerResult> add_acceleration(const AccelerometerSample& sample);

  // Simulates an impact at the next sample whose attitude is known. `path` is as in TesselTriggerResult.
  void force(u8 path) { forced_path_ = path; }
  void set_thresholds(const ImpactThresholds& wanted);

 private:
  struct Attitude {
    QVRQuaternion attitude;
    u64 time = 0;
  };

  bool bridge_gap_before(const AccelerometerSample& sample);
  bool alignAccelDM();
  u32 find_first_motion_from(u64 time) const;
  bool evaluate_sample(const AccelerometerSample& sample, const Attitude& attitude);
  void integrate_acceleration(Vector3 acceleration);
  void reset();

  // Samples that wait until there is an acceleration and an attitude for the same time.
  QVRRingBuffer<AccelerometerSample, 120> accelerations_;
  QVRRingBuffer<Attitude, 30> motions_;
  AccelerometerSample last_{};
  u8 forced_path_ = 0;

  QVRRingBuffer<Vector3, 480> inertial_;  // in g, in the reference frame
  Vector3 velocity_;                      // horizontal change of speed within the window, in m/s
  RunningMaximum speeds_;
  bool is_ready_ = false;
  u64 last_trigger_ = 0;
  TesselTriggerResult result_{.coupledThreshold = 1, .uncoupledThreshold = 16};
};
