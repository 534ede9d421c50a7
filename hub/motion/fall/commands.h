// Commands of the host that only the fall detection uses. The detection's settings are also a command (settings.h).
#pragma once
#include "hub/motion/fall/settings.h"

struct [[gnu::packed]] ActivityAfterImpact {
  static constexpr u8 kCommandCode = 42;
  u8 code = kCommandCode;
  u8 unused[3]{};
  u32 activity;
  float distance;  // distance since the impact, in metres
};

struct [[gnu::packed]] WorkoutTransition {
  static constexpr u8 kCommandCode = 44;
  u8 code = kCommandCode;
  u8 transition;  // a QVRHMXFallAlertStateMachineReferee::Transition
};
