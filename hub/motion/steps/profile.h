// Information from the host about the wearer and the workout that is needed for counting steps.
#pragma once
#include "hub/motion/activity/activity_code.h"

// Movements of the arm that steps do not explain (QVRStepDetector::classify_energy). The host receives these values.
enum EnergyClass : u8 {
  kNoVibration,
  kFastVibration,
  kSlowVibrationOfRaisedArm,
  kMixedVibrationOfRaisedArm,  // partly fast
};

struct StepProfile {
  // The host's number for this kind of workout. Only the host has a name for each number.
  u8 workoutType = kNoWorkout;
  u32 alternateProfileSetting = 0;  // a value other than 0 counts strokes of the arms instead of steps
  bool forceStepping = false;
  float userHeight = 170;  // in centimetres; a usual height until the host sends the wearer's

  bool alternateProfile() const { return alternateProfileSetting && is_one_of({0, 14, 20, 21}); }

  // Returns whether the wearer is on foot during the whole workout.
  bool is_on_foot() const { return is_one_of({1, 2, 15, 16, 17, 18, 24}); }
  // Returns whether the workout has so many breaks that its epochs are shorter.
  bool has_frequent_breaks() const { return is_one_of({17, 18}); }
  bool keeps_arms_low() const { return workoutType == 9; }
  bool has_no_steps() const { return is_one_of({12, 19}); }
  bool is_workout() const { return workoutType; }
  // Returns whether steps are false if the arm vibrates in this way.
  bool expects_false_steps(EnergyClass vibration) const {
    return has_no_steps() || (workoutType == kCyclingWorkout && vibration == kFastVibration) ||
           (workoutType == 5 && vibration != kNoVibration);
  }

  s32 stepsToConfirm() const {  // the number of consecutive steps that are required before any of them counts
    return alternateProfile() ? 4 : is_on_foot() || keeps_arms_low() ? 6 : 8;
  }
  // Length of an epoch in samples at 50 Hz.
  s32 epochLength() const { return !alternateProfile() && has_frequent_breaks() ? 64 : 128; }

 private:
  bool is_one_of(std::initializer_list<u8> types) const {
    for (const u8 type : types)
      if (type == workoutType) return true;
    return false;
  }
};
