// Evaluates the variation of the acceleration's magnitude. Every 2.5 seconds, WristClassifier calculates a score. It is
// high while the wrist rests, but also while the watch lies on a table. Each of two detectors reports kWorn if enough
// scores of the latest minutes were high. Pauses do not count as time, so these scores can be hours old. After the
// second detector has reported kNotWorn, it starts again as if all of these scores had been high. So it usually reports
// kWorn 2.5 seconds later, even if the wrist still moves.
#pragma once
#include <array>
#include <bitset>

#include "common/numeric.h"
#include "sense/heart_rate/results/wear_score.h"

struct WearDetectorSettings {
  u8 threshold;
  u8 min_percent;  // the result is kWorn if at least this share of the scores exceeds the threshold
  u8 windows;      // number of windows with 24 scores each
};

class WearDetector {
 public:
  enum State : u8 { kNotWorn, kWorn, kUnknown };

  WearDetector(float threshold, u8 windows, u8 min_percent, bool first)
      : threshold_(threshold), min_percent_(min_percent) {
    decision_ring_reset(windows);
    set_all_decisions(first);
  }
  void change_settings(const WearDetectorSettings& settings);
  WearDetectorSettings settings() const;
  State decision_ring_push(u8 score);
  State state() const { return state_; }  // kUnknown after a change, until there are enough scores
  void set_all_decisions(bool is_worn);

 private:
  static constexpr u32 kScoresPerWindow = 24, kMaxScoreCount = 1024;
  void decision_ring_reset(u8 windows);

  float threshold_;
  u8 min_percent_;
  u32 capacity_, count_, next_;
  std::bitset<kMaxScoreCount> bits_;
  State state_ = kNotWorn;
};

class WristClassifier {
 public:
  static constexpr u32 kDetectorCount = 2;

  bool add(const float (&acceleration)[3]);  // returns true if there is a new score
  u8 score() const { return score_; }
  float variance() const { return variance_; }
  WearDetector::State wrist_rule_state(u32 rule) const { return detectors[rule].state(); }

  std::array<WearDetector, kDetectorCount> detectors{WearDetector{229.5f, 5, 100, false},
                                                     WearDetector{234.6f, 10, 70, true}};

 private:
  Biquads<2> filter_{kFilterCoefficients};
  static const float kFilterCoefficients[10];
  u32 count_ = 0;
  float mean_ = 0, squares_ = 0, variance_ = 0;
  WatchWornScore wear_;
  u8 score_ = 0;
};
