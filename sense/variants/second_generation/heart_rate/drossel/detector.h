// Detects the heart rate from light and motion, eight times a second. Every five seconds it reports the best estimate
// that it made at rest.
#pragma once
#include "sense/heart_rate/results/variance_tracker.h"
#include "sense/variants/second_generation/heart_rate/drossel/beat_quality.h"
#include "sense/variants/second_generation/heart_rate/drossel/rate_history.h"

// DrosselBeats has filter tables for slow to quick pulses. The host sets the range of the tables that may be used, and
// the table with which the detector begins.
struct DrosselFilterTables {
  u8 lowest = 0, highest = 4, first = 1;
};

class DrosselBeatDetector {
 public:
  // drossel_detect() returns these flags together with VarianceTracker::Flags. If kHalfSecondEnded or kLongWindowClosed
  // is among them, it also returns the number of the current filter table, see filter_table_from_flags().
  enum Flags : u32 { kNewBeats = 0x01 };
  static constexpr u32 filter_table_from_flags(u32 flags) { return flags >> 8 & 15; }

  explicit DrosselBeatDetector(const DrosselFilterTables& tables = {});
  u32 drossel_detect(float light, float motion);  // returns Flags

  const HeartRateEstimate& estimate() const { return estimate_; }
  const BeatQuality& quality() const { return quality_; }
  const BeatIntervals& intervals() const { return intervals_; }  // sorted intervals between beats
  const VarianceTracker& tracker() const { return tracker_; }
  float median_rate() const { return rates_.median(); }
  float irregularity() const { return irregularity_; }
  float irregularity_score() const {
    return irregularity_score_;
  }  // combines all signs of an irregular heartbeat

 private:
  void close_window(bool has_best);
  void choose_filter_table();

  DrosselFilterTables tables_;
  DrosselBeats beats_;
  BeatIntervals intervals_{};
  BeatQuality quality_{};
  HeartRateEstimate estimate_{.heart_rate = 72, .confidence = 0};
  VarianceTracker tracker_;
  RecentHeartRates rates_;
  float smooth_rate_ = 72;
  float irregularity_ = 0, irregularity_score_ = 0;
};
