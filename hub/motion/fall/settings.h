// What the host wants of the fall detection.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] FallSettings {
  static constexpr u8 kCode = 32;
  u8 code = kCode;

  float fallPeakMinimum = 50;      // g; below it a fall is none
  float impactReportMinimum = 16;  // g; below it nobody wants to know
  float reserved1 = 44;
  float nearFallPeakMinimum = 44;  // g
  float class_thresholds[3] = {4.5f, 34.6f, 4.3f};
  float reserved2[3] = {8.2f, 20, 8};

  // For an emergency call: so many windows of a second without motion, and so many of them in a row.
  u32 sosQuietWindows = 24, sosQuietRun = 10;

  float motionJerkThreshold = 0.05f;  // g; below it the wearer rests
  float cycling_down_spread = 0.08f, cycling_arm_spread = 0.08f, cyclingYPeak = 7;
  float cyclingDistanceLimit = 45;  // metres; whoever rides on has not fallen
  u32 cyclingCodeCount = 8;
  u32 stillWindowsStrong = 2, stillWindowsWeak = 3;  // during a workout, after a strong impact and a weak one
  u32 sosQuietRunWorkout = 10;
  u8 cancelOnActivityFlags[3]{};  // steps, getting up, any motion

  enum Control : u8 { kStart = 1, kStop = 2 };
  u8 refereeModeOverride = 0, generalMachineModeOverride = 0;
  u8 cyclingMachineControl = 0, generalMachineControl = 0;
  u8 unused = 0;
};
static_assert(sizeof(FallSettings) == 93);
