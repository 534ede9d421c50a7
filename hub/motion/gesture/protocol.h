// How the host speaks with the service "gesture".
#pragma once
#include "common/types.h"

constexpr u32 kGestureCommand = 32;  // the message that carries one of these

struct [[gnu::packed]] ScheduleGesture {
  static constexpr u8 kId = 3;
  u8 id = kId;
  u8 state;   // to be reported instead of the real one; 0: nothing that was scheduled happens any more
  u64 after;  // microseconds after the one before, or from now on
};

struct [[gnu::packed]] WristOrientation {
  static constexpr u8 kId = 4;
  u8 id = kId;
  u8 wrist = 0, crown = 0;  // on which side: 0 left, 1 right
  u8 unused = 0;
};

struct [[gnu::packed]] ControlGestures {
  static constexpr u8 kId = 5;
  enum Control : u8 {
    kReset = 1,
    kForce = 2,       // the wrist is up
    kFindBursts = 3,  // of motion; the option is the threshold in thousandths of g
    kFindRaises = 4,
    kMayWake = 6,  // the host
    kTellsWhileAsleep = 8,
  };
  u8 id = kId;
  u8 control, option = 0;
  u8 unused = 0;
};

struct [[gnu::packed]] GestureReport {
  enum State : u8 {  // besides those of gesture.h
    kGyroscopeOn = 6,
    kGyroscopeOff = 7,
  };
  static constexpr u8 kScheduled = 6;  // a type

  u8 version = 2;
  u8 state;
  u8 type;
  u8 host_is_awake;
  u16 raises, drops;
  u64 time;  // of the last one of both, microseconds
};
static_assert(sizeof(GestureReport) == 16);
