// Activities don't change as quickly as the impression of a few seconds does: what is reported, from what each epoch looks
// like.
#pragma once
#include "hub/motion/activity/activity_code.h"

class ActivitySmoothing {
 public:
  enum Event : u8 {
    kSeemsMoving,
    kSeemsWalking,
    kSeemsRunning,
    kSeemsStill,
    kSeemsGentle,
    kSeemsCycling,
    kSeemsExercise,
    kTravelsFast,
    kEvents
  };
  static Event event_of(u32 code);

  ActivitySmoothing() { smoothEvent(kSeemsStill); }
  void smoothEvent(Event event);
  ActivityCode reportedCode() const { return state_; }

 private:
  static u32 still_epochs_;

  ActivityCode state_ = kStill;
  u32 interrupted_ = 0;  // epochs that looked different since the walk began
};
