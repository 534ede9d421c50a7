// Measures the heart rate continuously from one light and the wrist's motion, eight times a second, with a result every
// five seconds.
#pragma once
#include <optional>

#include "sense/heart_rate/results/result.h"
#include "sense/heart_rate/results/sample_bins.h"
#include "sense/heart_rate/results/signal_quality.h"
#include "sense/heart_rate/results/wear_score.h"
#include "sense/variants/second_generation/heart_rate/drossel/detector.h"

struct DrosselFrame {
  u16 number;  // counts the algorithm's frames
  u64 time;
  float lit, dark;
  float motion[3];
  // true: motion[0] is the largest movement of the wrist, and motion[1] is the movement from which WatchWornScore
  // determines whether the watch is worn. false: `motion` contains the movements along the three axes.
  bool has_motion_variance;
  bool is_bad, is_saturated;
};

class DrosselHeartRate {
 public:
  static constexpr u32 kFramesPerSecond = 8;

  struct Timestamps {  // read by the host; kept when a new measurement begins
    // Time of the latest restart of the detector by the host or after a long pause; 0: the next frame restarts it.
    // Restarts by gain control do not change this time.
    u64 restart;
    u64 last_frame;
  };

  explicit DrosselHeartRate(const DrosselFilterTables& tables = {}, const Timestamps& timestamps = {})
      : tables_(tables), detector_(tables), timestamps_(timestamps) {}
  void begin(u64 time) { start_ = time; }
  void drossel_state_reset();          // call after missing or faulty frames
  u32 add(const DrosselFrame& frame);  // returns the number of frames missing before this one
  void restart(
      const DrosselFilterTables& tables);  // takes effect with the next frame; discards the last beats

  // The outcome of the last frame.
  const std::optional<ArbiterResult>& result() const { return result_; }
  u32 flags() const { return flags_; }  // the detector's flags
  // The detector's flags at the end of a half second, if one ended during the last call of add(), otherwise 0. After
  // missing frames, add() also processes their replacements. So the half second may have ended before the last frame,
  // whose flags() may differ. If several half seconds ended, these are the flags of the one with which five minutes
  // ended (VarianceTracker::kLongWindowClosed), otherwise of the latest one.
  u32 half_second_flags() const { return half_second_flags_; }
  bool has_updated_watch_worn_score() const { return has_updated_watch_worn_score_; }
  // Returns the numbers of missing and flagged samples once a second, otherwise null.
  const SampleBins<1>* new_bins() const { return has_new_bins_ ? &state_.bins : nullptr; }

  const DrosselBeatDetector& detector() const { return detector_; }
  const SignalQuality& quality() const { return state_.quality; }
  const Timestamps& timestamps() const { return timestamps_; }

 private:
  void process_current_frame();
  void restart_if_due();
  void restart_detector();
  void update_motion();
  ArbiterResult make_result();

  DrosselFilterTables tables_;
  DrosselBeatDetector detector_;
  WatchWornScore wear_;
  u32 wear_frames_ = 0;
  u64 start_ = 0;
  Timestamps timestamps_;

  struct State {  // cleared by a reset
    SampleBins<1> bins;
    SignalQuality quality{kFramesPerSecond};
    bool has_last = false;
    float variability = 0;  // of the heartbeats, at the time of the least motion since the last result
    bool has_new_beats = false;
  } state_;
  DrosselFrame current_{};

  // Values collected since the last result.
  u8 motion_count_ = 0;  // number of half-second periods with motion
  float min_motion_ = VarianceTracker::kMaxRestMotion;

  bool has_updated_watch_worn_score_ = false, has_new_bins_ = false;
  u32 flags_ = 0, half_second_flags_ = 0;
  std::optional<ArbiterResult> result_;
};
