// Smooths the activity classification. Each epoch is classified separately; the reported activity changes more slowly
// than these single results.
#pragma once
#include "hub/motion/activity/activity_code.h"

class ActivitySmoothing {
 public:
  enum Event : u8 {
    kMovingDetected,
    kWalkingDetected,
    kRunningDetected,
    kStillDetected,
    kLightMovementDetected,
    kCyclingDetected,
    kExerciseDetected,
    kFastTravelDetected,
    kEventCount
  };
  static Event event_for_code(u32 code);

  ActivitySmoothing() { smoothEvent(kStillDetected); }
  void smoothEvent(Event event);
  ActivityCode reportedCode() const { return state_; }

 private:
  static u32 still_epochs_;

  ActivityCode state_ = kStill;
  u32 interrupted_ = 0;  // number of epochs during the current walk that looked like another activity
};
