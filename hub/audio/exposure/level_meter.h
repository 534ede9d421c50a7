// How loud a sound is to the human ear: its A-weighted mean level.
#pragma once
#include <array>
#include <span>

#include "common/types.h"

// Three filters of second order, one behind the other. Each one's output history is the next one's input history.
class AWeighting {
 public:
  enum Rate : u8 { k16000, k48000 };

  void process(std::span<double> samples);  // in place
  void reset() { history_ = {}; }

  Rate rate = k16000;

 private:
  static constexpr u32 kStages = 3;
  struct Pair {
    double latest, before;
  };
  std::array<Pair, kStages + 1> history_{};
};

class LevelMeter {
 public:
  void process(std::span<double> samples, bool counts = true);  // which it changes; 1 is the loudest
  float level(float calibration) const;                         // dBA, not below 0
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
