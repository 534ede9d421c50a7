// Finds impacts in the samples of the fast accelerometer, which come 800 times a second.
#pragma once
#include <optional>

#include "hub/motion/core/samples.h"
#include "hub/motion/fall/impact_record.h"
#include "hub/motion/maths/iir_filter.h"
#include "hub/motion/maths/ring_buffer.h"

class ImpactFinder {
 public:
  static constexpr u32 kBatchSize = 16;
  struct Attitude {
    u64 time = 0;
    Vector3 up{0, 0, 1}, down{0, 0, -1};  // the directions "up" and "down" in the device's frame
  };

  std::optional<FallImpactRecord> add(std::span<const AccelerometerSample, kBatchSize> samples);
  void add(const Attitude& attitude) { attitudes_.push(attitude); }
  // When a falling device hits the ground, it is decelerated. peak_deceleration() returns the strongest stored
  // deceleration in g, as a negative number, or kNotComputedValue if none is stored.
  void discard_decelerations(u64 before);  // removes the decelerations before this time
  float peak_deceleration() const;

  const QVRRingBuffer<Vector3, 160>& samples() const { return samples_; }
  const QVRRingBuffer<u64, 11>& batch_times() const { return batch_times_; }

 private:
  static constexpr u32 kSampleRate = 800;
  static const QVRIIRCoefficients kAntiAliasFilter;

  struct Deceleration {
    u64 time;
    float least;
  };

  float vertical_component(Vector3 smooth, u64 time) const;
  float max_squared_acceleration_change() const;

  QVRIIRFilter3<2> anti_alias_{kAntiAliasFilter};
  QVRRingBuffer<Attitude, 3> attitudes_;
  QVRRingBuffer<Vector3, 160> samples_;
  QVRRingBuffer<float, 160> verticals_;  // vertical acceleration without gravity
  QVRRingBuffer<Deceleration, 14> decelerations_;
  QVRRingBuffer<u64, 11> batch_times_;
  u32 since_check_ = 0;
};
