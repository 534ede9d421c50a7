// Derives features of impacts from the accelerometer's last five seconds: the exact time of each impact, and the
// movement of the arm around it.
#pragma once
#include "hub/motion/core/samples.h"
#include "hub/motion/fall/hard_peaks.h"
#include "hub/motion/fall/rest_log.h"

class JoltFinder {
 public:
  static constexpr u32 kBatchSize = 10;

  explicit JoltFinder(ImpactHistory& impacts) : impacts_(impacts) {}

  void add(std::span<const AccelerometerSample, kBatchSize> samples, float min_jerk);
  bool is_ready() const { return history_.count() >= 210; }

  // Sets the time of the impact's peak, once the samples contain the impact. Must be called repeatedly until then.
  void set_peak_time(FallImpactRecord& impact) const;
  // Computes the features once the arm has come to rest, but after a second at the latest.
  void fill_features(FallImpactRecord& impact) const;
  bool was_active_before(u64 impact) const;

  const QVRRingBuffer<AccelerometerSample, 500>& history() const { return history_; }

 private:
  struct Candidate {
    u64 time = 0;
    float jump = 0;
    u32 countdown = 0;  // number of samples after the jolt that are still missing
  };

  void detect_jolt(u32 index);
  void classify_jolt();
  bool is_still() const;
  u32 nearest_sample(u64 time) const;

  ImpactHistory& impacts_;
  QVRRingBuffer<AccelerometerSample, 500> history_;
  QVRRingBuffer<Vector3, 20> newest_;
  RestLog rest_;
  ImpactPeakFinder peaks_;
  Candidate candidate_;
};
