// Messages between the host and the modules that detect and collect impacts. No impact is detected before the host has
// sent GyroBiasFit (attitude/gyro_protocol.h), and there is no pressure before it has set the pressure sensor's
// property kPressureCompensation (hub/sensors/kinds/pressure.h).
#pragma once
#include <cstring>

#include "common/types.h"

struct ImpactCounts {  // number of entries to send, for each stream
  s32 high_rate_acceleration, acceleration, pressure, device_motion, field, audio;
  s32 timeout;  // the collection times out after this number of entries of the fast accelerometer
};
struct ImpactThresholds {
  // Accelerations in g that count as an impact: the mean within 0.3 s for a large change of speed (coupled), and the
  // peak for a hard blow (uncoupled). The defaults are 1 and 16. The swinging arm of a runner can reach 1.6 for
  // `coupled`, so a host that wants to be notified only of crashes should send a higher value.
  float coupled, uncoupled;
};

struct [[gnu::packed]] ImpactCommand {
  enum Kind : u32 {
    kReset = 0,
    kReportState = 1,
    kEnable = 2,     // impacts are reported from now on, but only recorded after kConfigure or kArm
    kConfigure = 3,  // followed by ImpactCounts
    kArm = 4,
    kSimulateImpact = 5,  // followed by a u8: simulates an impact with this TesselTriggerResult::path
    kSetThresholds = 7,   // followed by ImpactThresholds
  };
  static constexpr u8 kCommandCode = 65;
  u8 code = kCommandCode;
  Kind kind;
  u8 argument[195]{};

  template <typename T>
  T as() const {
    T value;
    std::memcpy(&value, argument, sizeof value);
    return value;
  }
  template <typename T>
  static ImpactCommand make(Kind kind, const T& value) {
    ImpactCommand command{.kind = kind};
    std::memcpy(command.argument, &value, sizeof value);
    return command;
  }
};
static_assert(sizeof(ImpactCommand) == 200);

struct [[gnu::packed]] TesselRecord {
  enum Stream : u8 {
    kState = 0,
    kFastAcceleration = 1,
    kAcceleration = 2,
    kPressure = 3,
    kDeviceMotion = 4,
    kFinished = 5,
    kTimedOut = 6,
    kTrigger = 7,  // contains a TesselTriggerResult
    kMagneticField = 9,
    kAxisRecord = 10,  // contains TesselAxisRecord entries
  };
  u8 code = 51;
  Stream stream;
  u32 state;
  u32 count = 0;  // number of entries
  u8 data[200]{};
};
static_assert(sizeof(TesselRecord) == 210);

// Entries of the streams. The pressure stream consists of PressureSample records. The stored entries
// are sent first, and only as fast as new ones arrive, so the host receives those of the impact up to 25 seconds later.
struct [[gnu::packed]] TesselVectorSample {
  float x, y, z;
  u64 time;
};
struct [[gnu::packed]] CollectedMotion {
  // x, y, z, w. It is (0, 0, 0, 1) until the attitude is known, up to a second after kEnable.
  float attitude[4];
  float rotation_rate[3];  // in radians a second
  u64 time;
};

struct TesselTriggerResult {
  // Bit 0: a large change of speed; bit 1: a smaller change with a hard blow. For an impact that the host has forced,
  // this also contains the bits that the host has chosen.
  u8 path;
  u8 forced;
  u8 unused1[6];
  u64 time;  // when the impact was detected, 0.6 s after a hard blow
  u8 unused2[16];
  // Thresholds and measured accelerations in g, for bit 0 of `path` (coupled) and bit 1 (uncoupled). The members whose
  // names end with "change" contain the change of speed, as the mean acceleration within 0.3 s.
  float coupledThreshold, uncoupledThreshold;
  float coupled_peak, coupled_change;
  float uncoupled_peak, uncoupled_change;
  u8 unused3[48];
};
static_assert(sizeof(TesselTriggerResult) == 104);

// The axis along which the device swings, in the device's frame. It is combined from two estimates: `axis_a` from
// the direction of gravity, `axis_b` from the accelerations. The weights are uncertainties: 0 means certain, 1 means
// unknown.
struct TesselAxisRecord {
  u64 time;
  float combined[3], combined_weight;
  float axis_b[3], weight_b;
  u32 count_b;
  float axis_a[3], weight_a;
  u32 count_a;
  u64 last_time, time_b, time_a;
  float matrix_a[9], matrix_b[9];
};
static_assert(sizeof(TesselAxisRecord) == 160 && sizeof(TesselVectorSample) == 20 &&
              sizeof(CollectedMotion) == 36);
