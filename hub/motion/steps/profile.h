// What the host says about the wearer and the workout, as far as it matters for steps.
#pragma once
#include "common/types.h"

struct StepProfile {
  u8 workoutType = 0;               // the host's number; 0: there is none
  u32 alternateProfileSetting = 0;  // not 0: strokes of the arms are counted
  bool forceStepping = false;
  float userHeight = 0;  // centimetres
  float tiltSign = 1;    // -1: the x axis points to the hand

  bool alternateProfile() const { return alternateProfileSetting && is_one_of({0, 14, 20, 21}); }

  // What the numbers of workouts mean for steps.
  bool is_on_foot() const { return is_one_of({1, 2, 15, 16, 17, 18, 24}); }  // all the time
  bool is_interrupted() const { return is_one_of({17, 18}); }  // so often that it is watched closely
  bool has_low_arms() const { return workoutType == 9; }
  bool has_no_steps() const { return is_one_of({12, 19}); }

  s32 stepsToConfirm() const {  // so many in a row, or none of them was a step
    return alternateProfile() ? 4 : is_on_foot() || has_low_arms() ? 6 : 8;
  }
  s32 epochLength() const { return !alternateProfile() && is_interrupted() ? 64 : 128; }  // samples at 50 Hz

 private:
  bool is_one_of(std::initializer_list<u8> types) const {
    for (const u8 type : types)
      if (type == workoutType) return true;
    return false;
  }
};
