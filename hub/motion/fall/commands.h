// What the host says to the fall detection alone. Its settings are a command, too.
#pragma once
#include "hub/motion/fall/settings.h"

struct [[gnu::packed]] RideAfterImpact {
  static constexpr u8 kCode = 42;
  u8 code = kCode;
  u8 unused[3]{};
  u32 activity;
  float distance;  // metres since then
};

struct [[gnu::packed]] PauseWorkout {
  static constexpr u8 kCode = 44;
  u8 code = kCode;
  u8 transition;  // QVRHMXFallAlertStateMachineReferee::Transition
};
