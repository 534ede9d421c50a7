// Commands of the host to record sensor samples.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] RecordSensors {
  static constexpr u8 kCode = 18;
  static constexpr u32 kAsBefore = 1;
  u8 code = kCode;
  u32 accelerometer = kAsBefore, gyroscope = kAsBefore;  // in samples a second; 0: off, kAsBefore: unchanged
  u32 pressure = kAsBefore;  // 0: off, kAsBefore: unchanged, other values: records all samples
};
