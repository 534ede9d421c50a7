// Estimates the axis along which the device swings, in the device's frame, while the wearer's movement is steady and
// the heading is constant. There are two estimates: the axis along which the direction of gravity changes, and the axis
// along which the device is accelerated. Both improve with time, and are discarded when the movement changes.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/impact/protocol.h"
#include "hub/motion/maths/low_pass.h"
#include "hub/motion/maths/statistics.h"

class TesselAxisEstimator {
 public:
  void start();
  // Takes a sample of device motion. Returns a record for every tenth sample.
  std::optional<TesselAxisRecord> add(const DeviceMotionSample& motion);

 private:
  struct Estimate {
    void add(Vector3 direction, u64 time);
    void reset();

    QVRMatrix3 matrix{};
    u32 count = 0;
    u64 time = 0;  // when the weight of older directions was last decreased
    Vector3 axis;
    float uncertainty = 1;  // of `axis`; 0: certain, 1: unknown
  };
  struct Movement {
    Vector3 down, acceleration;  // in the device's frame
    bool moves = false, is_vigorous = false;
  };

  void filter(const DeviceMotionSample& motion, Vector3 rate, float seconds);
  void step(u64 time);
  void update_estimates(u64 time);
  void estimate_turn_axis(Vector3 down, u64 time, float deviation);
  void estimate_acceleration_axis(Vector3 acceleration, u64 time);
  void combine_estimates();
  void store_movement();
  void reset();
  TesselAxisRecord make_record(u64 time) const;

  // Filtered movement: `device_acceleration_` and `down_` are in the device's frame, the others in the reference frame.
  QVRLowPassFilter3 device_acceleration_, reference_acceleration_, rotation_rate_, angular_acceleration_,
      down_;
  u64 last_time_ = 0;
  Vector3 last_rate_;  // last rotation rate in degrees a second
  u32 samples_ = 0;

  QVRWindowStats<20> yaw_;  // rotation rate about the vertical axis in degrees a second
  QVRRingBuffer<Movement, 10> movements_;
  u32 steady_run_ = 0;  // number of consecutive samples in which the heading was constant

  Estimate turns_, pushes_;
  Vector3 principal_;  // the usual direction of "down"
  Vector3 combined_;
  float combined_uncertainty_ = 1;
};
