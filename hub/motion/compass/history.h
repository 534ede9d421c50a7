// Stores the compass's good calibrations of the recent past. Each is called a fit, because a sphere was fitted to
// samples of the field. A fit has more weight if many other fits agree with it.
#pragma once
#include "hub/motion/compass/calibration.h"
#include "hub/motion/maths/ring_buffer.h"

class CalibrationHistory {
 public:
  // Takes a new fit. Returns whether the current calibration was replaced, either by this fit or by a better stored fit
  // that agrees with it.
  bool add_fit(const CompassCalibration& fit, u64 time);
  // Removes all fits. If `keeps_current`, the current calibration stays as a single entry.
  void clear(bool keeps_current);

  const CompassCalibration& current() const { return current_; }
  void clear_current_calibration() { current_ = identity_calibration(); }

 private:
  static constexpr u32 kMaxFits = 15;
  struct Candidate {
    u32 support = 0;  // number of entries that agree with this entry, including itself
    const CompassCalibration* entry = nullptr;
    const CompassCalibration* best = nullptr;  // the agreeing entry with the highest `probability`

    float score() const { return static_cast<float>(support) / kMaxFits; }
  };

  bool store_fit(const CompassCalibration& fit, u64 time);
  Candidate evaluate_candidate(const CompassCalibration& entry) const;
  Candidate find_best_fit(u64 time, const Candidate& newest) const;
  bool is_better(const Candidate& candidate) const;
  bool is_more_recent(const Candidate& candidate, u64 time) const;
  bool replace_current_calibration(const Candidate& candidate, u64 time);
  void activate(const CompassCalibration& fit);

  QVRRingBuffer<CompassCalibration, kMaxFits> entries_;
  CompassCalibration current_ = identity_calibration();
  float score_ = 0;
  u64 next_at_ = 0;
};
