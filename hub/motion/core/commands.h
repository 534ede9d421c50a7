// Commands of the host to the motion algorithms. A command consists of its code and a fixed number of bytes. Every
// module receives every command, even if the service has found its contents invalid:
//
//   if (const auto* user = command.as<UserProfile>()) ...
//
// Up to six commands can wait to be processed. The service refuses another one with IoStatus::busy, and the host has to
// send it again.
//
// Commands that only one module uses are declared in that module's folder.
#pragma once
#include <array>

#include "common/types.h"

constexpr u32 kMotionCommandCode = 32;  // the message that carries a motion command to the service

struct MotionCommandLength {
  u8 code;
  u16 length;  // includes the code
};
constexpr MotionCommandLength kMotionCommandLengths[] = {
    {1, 5},   {2, 3},    {3, 16},  {4, 4},  {5, 24},  {6, 54}, {9, 3},    {10, 28}, {11, 3},
    {12, 81}, {13, 14},  {14, 16}, {15, 9}, {16, 56}, {17, 8}, {18, 13},  {19, 6},  {20, 1},
    {21, 2},  {22, 282}, {23, 1},  {24, 1}, {25, 2},  {26, 2}, {28, 2},   {30, 13}, {32, 93},
    {33, 1},  {34, 3},   {35, 29}, {36, 2}, {37, 29}, {38, 9}, {39, 2},   {40, 5},  {41, 2},
    {42, 12}, {43, 2},   {44, 2},  {45, 2}, {46, 4},  {64, 3}, {65, 200},
};
constexpr u32 kMaxMotionCommandSize = 282;

constexpr u32 motion_command_length(u8 code) {  // returns 0 for an unknown code
  for (const auto& command : kMotionCommandLengths)
    if (command.code == code) return command.length;
  return 0;
}

struct MotionCommand {
  std::array<u8, kMaxMotionCommandSize> bytes;

  u8 code() const { return bytes[0]; }

  template <typename T>
  const T* as() const {
    static_assert(sizeof(T) == motion_command_length(T::kCommandCode) && alignof(T) == 1);
    return code() == T::kCommandCode ? reinterpret_cast<const T*>(bytes.data()) : nullptr;
  }
};

struct [[gnu::packed]] Ping {
  static constexpr u8 kCommandCode = 1;
  u8 code = kCommandCode;
  u32 value;
};

// Replaces a signal from the hub to the cellular baseband, or ends the replacement (`is_on` is 0). `value` selects the
// signal and its new value:
//
//   0 to 4  the wearer's motion state (Sideband::State)
//   5 to 7  a second signal, which is always 5 unless it is replaced
//   8       no signal: `is_on` switches device motion on or off, like a request of the baseband
struct [[gnu::packed]] BasebandSignalOverride {
  static constexpr u8 kCommandCode = 2;
  u8 code = kCommandCode;
  u8 is_on, value;
};

// Arms an alarm, or clears it. The alarm fires once, when its condition has been true for `duration` without a break.
// The time before this command counts, too. The alarm wakes the host.
struct [[gnu::packed]] SetAlarm {
  static constexpr u8 kCommandCode = 3;
  enum Trigger : u32 {
    kResting = 1,
    kMoving = 2,
    kWalking = 3,
    kRunning = 4,
    kInVehicle = 5,
    kNotInVehicle = 6,
    kMovingAfterRest = 7,  // `duration` is that of the rest
    kAlways = 9,
    kOnFootAfterVehicle = 10,
    kRestingAfterVehicle = 11,
    kWalkingAndRunning = 12,  // both at the same time, which only a host can simulate
    kOnFoot = 13,             // walks or runs
    kStanding = 14,
    kSimulatedPosture = 16,
    // These alarms also fire when the wearer walks down, and ignore `duration`. They fire each time until they are
    // cleared, and do not wake the host.
    kClimbStarted = 20,
    kClimbEnded = 21,
  };
  u8 code = kCommandCode;
  u8 clears;
  u8 unused[2];
  u32 trigger;
  u64 duration;  // in microseconds
};

struct [[gnu::packed]] BatteryStatus {
  static constexpr u8 kCommandCode = 4;
  u8 code = kCommandCode;
  u8 is_connected, is_charging, may_charge;
};

struct [[gnu::packed]] Configuration {
  static constexpr u8 kCommandCode = 6;
  u8 code = kCommandCode;
  u8 activity_reports, step_reports;
  u8 force_activity_change, force_step_change;
  u8 threshold;  // no longer supported; must be 0
  u8 on_body_detection;
  u8 sticky_mode, unused1, mode;
  s8 log_level = -1;  // -1: no log
  // Seconds between two proactive estimations of the gyroscope's bias, and before the first one after the chip's start.
  // 0xFFFF: never.
  u16 proactive_estimation_pause = 900;
  u8 unused2[12];
  u8 gyro_bias_is_fixed, ignores_dynamic_bias, has_steady_optics;
  u8 reports_climbs, unused3;
  u8 sends_state;  // requests the latest reports again, except ShortReport::kStillness
  u64 last_fall_answer;
  // 0: the settings of the fall detection do not change, including `detects_falls`; 3: impacts are not counted.
  // The host also has to send GyroBiasFit (attitude/gyro_protocol.h), since no alert is sent without the attitude.
  // When the detection starts, the hub selects a range of the accelerometer that is wide enough for impacts. The host
  // must not select a smaller one afterwards with kRange, kCalibration or kScaledOrientationMatrix
  // (hub/sensors/kinds/motion_sensor.h).
  u8 fall_statistics;
  u8 records_falls, simulates_fall, studies_pressure, detects_falls;
  u8 unused4[3];
  u8 uses_baseband_speed;
  u8 pressure_always_on;
  u8 gyroscope_checks_baseband_loading, gyroscope_checks_charger, is_wet;
  u8 gyroscope_checks_speaker, compass_checks_baseband;
};

struct [[gnu::packed]] OnBodyDetection {
  static constexpr u8 kCommandCode = 12;
  u8 code = kCommandCode;
  u8 parameters[80];
};

// Coefficients of a pressure chip's error, which depends on the temperature.
struct [[gnu::packed]] PressureBiasFit {
  static constexpr u8 kCommandCode = 14;
  u8 code = kCommandCode;
  u8 unused[3]{};
  float slope = 0, offset = 0;  // `slope` in pascals for each degree; `offset` in pascals
  float highest_temperature = 3.4028235e38f;
};

// The workout that the wearer has started.
struct [[gnu::packed]] ActivitySession {
  static constexpr u8 kCommandCode = 15;
  u8 code = kCommandCode;
  u32 activity;  // 0: no workout
  u32 kind;      // variant of `activity`
};

struct [[gnu::packed]] UserProfile {
  static constexpr u8 kCommandCode = 16;
  u8 code = kCommandCode;
  // The reserved fields have no effect; they are only reported back to the host.
  u8 reserved1, reserved2, in_wheelchair, reserved3[2];
  u8 unused[2];
  float height;  // in metres
  float reserved4[3];
  float for_falls;  // converted to a u8, and only reported back in FallImpactRecord::userRecordByte
  float reserved5[4];
  float stride_base, cadence_centre;
  float reserved6;
};

// Warns that steps which are detected within the next five minutes may be false.
struct [[gnu::packed]] FalseStepWarning {
  static constexpr u8 kCommandCode = 28;
  u8 code = kCommandCode;
  u8 level;
};

// The device's attitude as the host has measured it with a camera at a place that it has recognised.
struct [[gnu::packed]] VisualLocalization {
  static constexpr u8 kCommandCode = 35;
  u8 code = kCommandCode;
  u64 time;
  float attitude[4];  // x, y, z, w
  float variance;
};
