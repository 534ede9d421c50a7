// Notices a crash: the device's horizontal speed changes by much within 0.3 seconds. Acceleration, 800 samples a
// second, is turned into the reference frame by the attitude of the time, so both are brought together first.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/impact/protocol.h"
#include "hub/motion/maths/ring_buffer.h"

class ImpactTrigger {
 public:
  // The newest of the last values, however many.
  class Peak {
   public:
    void push(float value);
    void clear() { *this = {}; }
    bool is_full() const { return values_.is_full(); }
    bool is_empty() const { return !values_.count(); }
    float highest() const { return highest_; }

   private:
    QVRRingBuffer<float, 720> values_;
    float highest_ = 0;
    u32 age_ = 0;  // of the highest one
  };

  void restart();  // before samples come again after a pause
  void take_motion(const DeviceMotionEntry& motion);
  std::optional<TesselTriggerResult> take_acceleration(const AccelerometerEntry& sample);

  void force(u8 path) { forced_path_ = path; }  // at the next sample that is judged
  void set_thresholds(const ImpactThresholds& wanted);

 private:
  struct Attitude {
    QVRQuaternion attitude;
    u64 time = 0;
  };

  bool follow(const AccelerometerEntry& sample);
  bool alignAccelDM();
  u32 first_motion_from(u64 time) const;
  bool judge(const AccelerometerEntry& sample, const Attitude& attitude);
  void integrate(Vector3 acceleration);
  void reset();

  QVRRingBuffer<AccelerometerEntry, 120> accelerations_;  // that wait for each other
  QVRRingBuffer<Attitude, 30> motions_;
  AccelerometerEntry last_{};
  u8 forced_path_ = 0;

  QVRRingBuffer<Vector3, 480> inertial_;  // g, in the reference frame
  Vector3 velocity_;                      // that was gained, level; m/s
  Peak speeds_;
  bool is_ready_ = false;
  u64 last_trigger_ = 0;
  TesselTriggerResult result_{.coupledThreshold = 1, .uncoupledThreshold = 16};
};
