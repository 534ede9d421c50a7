// Settings of the fall detection, which the host sends.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] FallSettings {
  static constexpr u8 kCommandCode = 32;
  u8 code = kCommandCode;

  // In g; a fall with a weaker impact causes no alarm, not even for a near fall. The accelerometer measures at most
  // 32 g on each axis, so an impact only reaches the default if it is strong on all three axes. Even a hard fall can
  // stay below it, for example from a bicycle. To receive alarms for such falls, the host must send a lower value.
  float fallPeakMinimum = 50;
  float impactReportMinimum = 16;  // in g; weaker impacts are not reported
  float reserved1 = 44;
  float nearFallPeakMinimum = 44;  // in g
  float class_thresholds[3] = {4.5f, 34.6f, 4.3f};
  float reserved2[3] = {8.2f, 20, 8};

  // Conditions for an emergency call, in windows of one second without motion: their total number, and how many of them
  // must be consecutive.
  u32 sosQuietWindows = 24, sosQuietRun = 10;

  float motionJerkThreshold = 0.05f;  // in g; with smaller changes, the wearer is at rest
  float cycling_down_spread = 0.08f, cycling_arm_spread = 0.08f, cyclingYPeak = 7;
  // Distance in metres. A wearer who has ridden further after the impact has not fallen.
  float cyclingDistanceLimit = 45;
  u32 cyclingCodeCount = 8;
  // During a workout, the wearer must lie still for this many consecutive windows before an alert is sent. The number
  // depends on whether the impact was strong or weak.
  u32 stillWindowsStrong = 2, stillWindowsWeak = 3;
  u32 sosQuietRunWorkout = 10;
  // Three flags: whether the evaluation of a fall during a workout ends when the wearer walks, when the wearer gets up,
  // and when the wearer moves at all.
  u8 cancelOnActivityFlags[3]{};

  enum Control : u8 { kStart = 1, kStop = 2 };
  u8 refereeModeOverride = 0, generalMachineModeOverride = 0;
  u8 cyclingMachineControl = 0, generalMachineControl = 0;
  u8 unused = 0;
};
static_assert(sizeof(FallSettings) == 93);
