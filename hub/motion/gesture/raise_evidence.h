// Tells a raise from how gravity turns: the face has come up from where the arm was, it looks natural, and it stays.
#pragma once
#include "hub/motion/gesture/signals.h"

// Whether somebody who looks at the watch could hold the arm like this.
bool raisePlausible(const GestureSignals& signals, const GestureMemory& memory, const GestureLimits& limits);

// Grows while a movement looks like a raise. An object lives for one sample.
class RaiseEvidence {
 public:
  RaiseEvidence(const GestureSignals& signals, GestureMemory& memory, const GestureLimits& limits)
      : s_(signals), m_(memory), limits_(limits), start_(memory.posture.gravity), recent_(signals.recent) {}

  enum Judgement {
    kJudged,
    kNotRaising,  // or already raised
    kWait,        // this sample changes nothing at all
  };
  Judgement judge();

  bool is_steady() const { return steady_; }  // the face doesn't move any more
  bool is_late() const { return late_; }      // somebody looks again, right after the arm went down

 private:
  bool passes_gate() const;
  bool fits_posture() const;
  bool has_recent_start() const;
  bool continues() const;
  void describe_movement();
  bool may_begin() const;
  bool has_shape() const;
  bool waits_for_peak();
  void measure_rise();
  bool has_come_up_steadily();
  bool has_come_up_quickly();
  void begin();
  void weigh();
  bool is_vetoed() const;
  bool has_fallen_back() const;
  bool looks_slow() const;
  void gain();

  const GestureSignals& s_;
  GestureMemory& m_;
  const GestureLimits& limits_;
  const Vector3 &start_, &recent_;  // gravity

  bool late_ = false, steady_ = false;
  bool small_change_ = false, x_fits_ = false, y_fits_ = false, z_fits_ = false;
  u32 quarter_ = 0;                            // of the pitches
  float mean_ = 0, variance_ = 0;              // of the last quarter
  float rise_ = 0, peak_rise_ = 0, fall_ = 0;  // degrees
  u32 age_ = 0;                                // samples since the peak
};
