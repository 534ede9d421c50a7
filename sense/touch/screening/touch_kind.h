// What touches the glass over seconds: nothing or a finger now and then (0), something uncertain (1), or water, a sleeve or a
// hand at rest (2). Estimated once a second from how much the glass moved.
#pragma once
#include "sense/touch/screening/frame.h"

class TouchKind {
 public:
  static void tulvo_class_estimate_reset(ClassEstimate& estimate);

  void reset() { *this = {}; }
  // `forced` is the host's choice; none: 3.
  void update(const ScreeningFrame& frame, u8 forced, ScreeningRecord& record);

  // Fingers have to prove themselves.
  bool tulvo_orientation_uncertain(const ClassEstimate& estimate) const;

 private:
  s32 tulvo_long_hold_time() const;
  void step(s32 motion, u8 forced, ClassEstimate& estimate) const;

  u32 second_ = 0, previous_second_ = 0;  // milliseconds
  s32 motion_ = 0, largest_mean_ = 0;
  u8 large_contacts_ = 0;
  bool is_released_ = false;
};
