// Messages between the host and the service "gesture".
#pragma once
#include "common/types.h"

constexpr u32 kGestureCommandCode = 32;  // contains one of the following structures; `id` tells which

struct [[gnu::packed]] ScheduleGestureStateCommand {
  static constexpr u8 kId = 3;
  u8 id = kId;
  u8 state;  // the state to report instead of the real one; 0: cancels all scheduled states
  // Delay in microseconds after the previously scheduled state, or after the current time if there is none.
  u64 after;
};

// How the watch is worn. Raised wrists, headings, steps and falls are only recognised correctly if this is right. Until
// the host sends it, the watch is assumed to be on the left wrist with the crown on the right. The wake detector has
// its own properties for this (kWristSide and kCrownSide in hub/sensors/wake/detector.cpp).
struct [[gnu::packed]] WristOrientation {
  static constexpr u8 kId = 4;
  u8 id = kId;
  u8 wrist = 0, crown = 0;  // the side of the wrist and of the crown: 0 left, 1 right
  u8 unused = 0;
};

struct [[gnu::packed]] GestureControlCommand {
  static constexpr u8 kId = 5;
  enum Control : u8 {
    // Forgets that the arm is up, and sets the numbers of raises and drops to 0. The host should send this command when
    // it switches the display off while the arm is still up, and before it sleeps:
    //
    // - An arm that rests on a table stays level after a look at the watch, and does not count as lowered. Without this
    //   command, the host is not told when the wearer looks again.
    // - While the arm is up, the core wakes 50 times a second, even if the host sleeps. This command reduces this to 13
    //   times.
    //
    // If the host sends it within a second after GestureState::held was reported, the same raise is reported again.
    kReset = 1,
    kForceRaise = 2,  // treats the arm as raised; sent if the host itself has detected a raise
    // Detects bursts of motion instead of raises until kDetectWristRaises; `option` is the threshold in thousandths of
    // g. This needs 400 samples of the accelerometer a second, and wakes the core 200 times a second.
    kDetectMotionBursts = 3,
    kDetectWristRaises = 4,
    // Raises may wake the host, unless `option` is 0. By default, they may not, and are not reported to a host that is
    // awake either. A swimmer's strokes can count as raises unless the host has started workout 19 (ActivitySession in
    // hub/motion/core/commands.h). On the left wrist, a quarter of the simulated raises after a walk are reported 0.7 s
    // later than others.
    kAllowHostWake = 6,
    // Has no effect: while the host sleeps, its link discards reports that do not wake it.
    kReportsWhileAsleep = 8,
  };
  u8 id = kId;
  u8 control, option = 0;
  u8 unused = 0;
};

struct [[gnu::packed]] GestureReport {
  enum State : u8 {  // states in addition to those in gesture.h
    kGyroscopeOn = 6,
    kGyroscopeOff = 7,
  };
  // The host has scheduled the state with ScheduleGestureStateCommand.
  static constexpr u8 kScheduledStateType = 6;

  u8 version = 2;
  u8 state;
  u8 type;
  u8 host_is_awake;
  u16 raises, drops;
  u64 time;  // time when the arm was last raised or lowered, in microseconds
};
static_assert(sizeof(GestureReport) == 16);
