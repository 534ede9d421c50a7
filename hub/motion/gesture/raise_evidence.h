// Detects a raise of the wrist from the direction of gravity. In a raise, the face of the watch has turned up compared
// with the arm's previous posture, the new posture looks natural, and it lasts.
#pragma once
#include "hub/motion/gesture/signals.h"

// Returns whether a wearer who looks at the watch could hold the arm in its current posture.
bool raisePlausible(const GestureSignals& signals, const GestureDetectorState& memory,
                    const GestureLimits& limits);

// Updates the evidence for a raise with one sample. Each object is used for a single sample.
class WristRaiseEvidence {
 public:
  WristRaiseEvidence(const GestureSignals& signals, GestureDetectorState& memory, const GestureLimits& limits)
      : s_(signals), m_(memory), limits_(limits), start_(memory.posture.gravity), recent_(signals.recent) {}

  enum Result {
    kClassified,
    kNotRaising,  // there is no raise, or the wrist is already raised
    kWait,        // ignore this sample
  };
  Result classify_movement();

  bool is_watch_steady() const { return steady_; }  // the face no longer moves
  // Returns whether the movement continues a raise that has begun recently, but was not confirmed.
  bool continues_unconfirmed_raise() const { return late_; }

 private:
  bool passes_preconditions() const;
  bool matches_posture() const;
  bool has_recent_raise_start() const;
  bool is_raise_continued() const;
  void update_settled_axes();
  bool can_begin_raise() const;
  bool matches_raise_shape() const;
  bool needs_more_samples();
  void measure_wrist_rise();
  bool is_steady_raise();
  bool is_quick_raise();
  void start_raise();
  void update_evidence();
  bool is_excluded_movement() const;
  bool is_arm_lowered_again() const;
  bool is_ambiguous() const;
  void increase_evidence();

  const GestureSignals& s_;
  GestureDetectorState& m_;
  const GestureLimits& limits_;
  const Vector3 &start_, &recent_;  // directions of gravity before the raise and now

  bool late_ = false, steady_ = false;
  bool small_change_ = false, x_fits_ = false, y_fits_ = false, z_fits_ = false;
  u32 quarter_ = 0;                            // a quarter of the number of stored pitches
  float mean_ = 0, variance_ = 0;              // mean and variance of the last quarter of the pitches
  float rise_ = 0, peak_rise_ = 0, fall_ = 0;  // in degrees
  u32 age_ = 0;                                // number of samples since the peak
};
