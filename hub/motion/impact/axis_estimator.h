// Around which axes the device is turned and pushed while its wearer moves steadily: by where "down" is while the
// heading stays, and by the accelerations meanwhile. Each estimate gets better with the time, and is dropped when he
// moves otherwise.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/impact/protocol.h"
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/statistics.h"

class TesselAxisEstimator {
 public:
  void start();
  std::optional<TesselAxisRecord> add(const DeviceMotionEntry& motion);  // one for ten samples

 private:
  struct Estimate {
    void add(Vector3 direction, u64 time);
    void reset();

    QVRMatrix3 matrix{};
    u32 count = 0;
    u64 time = 0;  // when it last forgot a bit
    Vector3 axis;
    float weight = 1;  // 0: sure, 1: unknown
  };
  struct Moment {
    Vector3 down, acceleration;  // in the device's frame
    bool moves = false, is_vigorous = false;
  };

  void filter(const DeviceMotionEntry& motion, Vector3 rate, float seconds);
  void step(u64 time);
  void estimate(u64 time);
  void estimate_turns(Vector3 down, u64 time, float deviation);
  void estimate_pushes(Vector3 acceleration, u64 time);
  void combine();
  void remember();
  void reset();
  TesselAxisRecord make_record(u64 time) const;

  // What the device feels, and the same in the reference frame.
  QVRLowPassFilter3 own_acceleration_, acceleration_, rotation_, turning_, down_;
  u64 last_time_ = 0;
  Vector3 last_rate_;  // degrees a second
  u32 samples_ = 0;

  QVRWindowStats<20> yaw_;  // degrees a second
  QVRRingBuffer<Moment, 10> moments_;
  u32 steady_run_ = 0;  // for how many steps the heading has stayed

  Estimate turns_, pushes_;
  Vector3 principal_;  // where "down" is most of the time
  Vector3 combined_;
  float combined_weight_ = 1;
};
