// Commands of the host that only the activity algorithms use.
#pragma once
#include "common/types.h"

// Speed measured by satellite positioning, in units of 2^-24 metres a second.
struct [[gnu::packed]] GpsSpeed {
  static constexpr u8 kCommandCode = 5;
  u8 code = kCommandCode;
  u8 is_valid;
  u8 unused[2];
  s32 speed, uncertainty;
  u8 unused2[12];
};

struct [[gnu::packed]] BluetoothConnections {
  static constexpr u8 kCommandCode = 9;
  u8 code = kCommandCode;
  u8 connected, disconnected;
};

// Overrides the detected activity, for tests and demonstrations.
struct [[gnu::packed]] SimulateMotionState {
  static constexpr u8 kCommandCode = 19;
  u8 code = kCommandCode;
  u8 is_on;
  u32 activity;
};
struct [[gnu::packed]] SimulateMotionStateYouth {
  static constexpr u8 kCommandCode = 34;
  u8 code = kCommandCode;
  u8 is_on, kind;
};

struct [[gnu::packed]] ClearPaceHistory {
  static constexpr u8 kCommandCode = 33;
  u8 code = kCommandCode;
};

// Grades the movements of a young wearer (ActivityReport::kind in core/reports.h). The host also has to send
// GyroBiasFit (attitude/gyro_protocol.h). Otherwise, vigorous movements can be reported as moderate.
struct [[gnu::packed]] EnableYouthFitnessMode {
  static constexpr u8 kCommandCode = 36;
  u8 code = kCommandCode;
  u8 is_on;
};

// The host's own rule for when a walk counts as a workout.
struct [[gnu::packed]] SetWorkoutWalkRule {
  static constexpr u8 kCommandCode = 38;
  u8 code = kCommandCode;
  u16 window, active;  // in seconds
  float speed;         // in miles an hour
};

struct [[gnu::packed]] KeepLightSensorOn {
  static constexpr u8 kCommandCode = 41;
  u8 code = kCommandCode;
  u8 is_on;
};
