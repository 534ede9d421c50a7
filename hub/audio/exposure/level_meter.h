// Measures the A-weighted mean level of a sound.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

// A-weighting with three second-order filters in series. The output history of each filter is the input history of the
// next.
class AWeighting {
 public:
  enum Rate : u8 { k16kHz, k48kHz };

  void process(std::span<double> samples);  // replaces the samples by the weighted samples
  void reset() { history_ = {}; }

  Rate rate = k16kHz;

 private:
  static constexpr u32 kStageCount = 3;
  struct SamplePair {
    double latest, before;
  };
  std::array<SamplePair, kStageCount + 1> history_{};
};

class LevelMeter {
 public:
  // Filters the samples in place, and adds them to the level if `counts` is true. Full scale is 1.
  void process(std::span<double> samples, bool counts = true);
  float level(float calibration) const;  // in dBA, at least 0
  u64 count() const { return count_; }
  void reset(bool with_filter = true);
  void set_rate(AWeighting::Rate rate) {
    filter_.rate = rate;
    reset();
  }

 private:
  AWeighting filter_;
  double sum_ = 0;
  u64 count_ = 0;
};
