// Commands of the host to record sensor samples.
#pragma once
#include "common/types.h"

struct [[gnu::packed]] RecordSensors {
  static constexpr u8 kCode = 18;
  static constexpr u32 kUnchanged = 1;
  u8 code = kCode;
  u32 accelerometer = kUnchanged,
      gyroscope = kUnchanged;  // in samples a second; 0: off, kUnchanged: unchanged
  u32 pressure = kUnchanged;   // 0: off, kUnchanged: unchanged, other values: records all samples
};
