// Estimates what touches the glass over several seconds: nothing or an occasional finger (0), something uncertain (1),
// or water, a sleeve or a resting hand (2). The estimate is updated once per second from the changes in the
// measurements.
#pragma once
#include "sense/touch/screening/frame.h"

class TouchKindEstimator {
 public:
  static void tulvo_class_estimate_reset(TouchKindEstimate& estimate);

  void reset() { *this = {}; }
  // `forced` is the kind that the host has selected, or 3 if it has selected none.
  void update(const ScreeningFrame& frame, u8 forced, ScreeningRecord& record);

  // Returns whether it is uncertain what touches the glass. Contacts must then meet stricter conditions to be accepted.
  bool tulvo_orientation_uncertain(const TouchKindEstimate& estimate) const;

 private:
  s32 tulvo_long_hold_time() const;
  void step(s32 motion, u8 forced, TouchKindEstimate& estimate) const;

  // Start of the current second, and start of the second in which the previous frame was processed, in milliseconds.
  u32 second_ = 0, previous_second_ = 0;
  s32 motion_ = 0, largest_mean_ = 0;
  u8 large_contacts_ = 0;
  bool is_released_ = false;
};
