// Commands of the host to record sensor samples.
#pragma once
#include "common/types.h"

// The samples are sent in blocks of almost a thousand bytes. An incomplete block is only sent when later samples have
// filled it, even if the recording was off in between.
struct [[gnu::packed]] RecordSensors {
  static constexpr u8 kCommandCode = 18;
  static constexpr u32 kUnchanged = 1;
  u8 code = kCommandCode;
  u32 accelerometer = kUnchanged,
      gyroscope = kUnchanged;  // in samples a second; 0: off, kUnchanged: unchanged
  // 0: off, kUnchanged: unchanged, other values: records all samples. There are none before the host has set the
  // pressure sensor's property kPressureCompensation (hub/sensors/kinds/pressure.h).
  u32 pressure = kUnchanged;
};
