// What the host wants to have recorded.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] RecordSensors {
  static constexpr u8 kCode = 18;
  static constexpr u32 kAsBefore = 1;
  u8 code = kCode;
  u32 accelerometer = kAsBefore, gyroscope = kAsBefore;  // samples a second; 0: none
  u32 pressure = kAsBefore;                              // all of them, or 0: none
};
