// Messages about the gyroscope between the host and this image. Each begins with its code.
#pragma once
#include <limits>

#include "hub/motion/core/reports.h"

struct [[gnu::packed]] GyroBiasFit {
  static constexpr u8 kCommandCode = 10;
  u8 code = kCommandCode;
  u8 age = 0;  // age of the fit in hours
  u8 unused[2]{};
  // `slope`: degrees a second for each degree Celsius; `intercept`: degrees a second at 0 degrees Celsius.
  PackedVector3 slope{}, intercept{};
};

struct [[gnu::packed]] HoldGyroBias {
  static constexpr u8 kCommandCode = 45;
  u8 code = kCommandCode;
  u8 is_on;
};

struct [[gnu::packed]] RequestGyroBias {
  static constexpr u8 kCommandCode = 21;
  u8 code = kCommandCode;
  u8 is_on;
};

struct [[gnu::packed]] ClearGyroscopeStatistics {
  static constexpr u8 kCommandCode = 24;
  u8 code = kCommandCode;
};

// The range of the gyroscope's temperature in the last ten minutes. `lowest` is above `highest` if it was off.
struct [[gnu::packed]] GyroTemperatureReport {
  u8 code = 54;
  u8 unused[3]{};
  float lowest = std::numeric_limits<float>::max(), highest = -std::numeric_limits<float>::max();
};

struct [[gnu::packed]] GyroEstimationReport {
  u8 code = 17;
  u8 unused1 = 1;
  u8 has_stopped, event;
  u16 interval;  // in microseconds
  u16 unused2 = 0;
  PackedVector3 dynamic, variance;
  float temperature;
};

struct [[gnu::packed]] GyroBiasReport {
  u8 code = 29;
  u8 is_ready, coexistence;
  u8 unused = 0;
  PackedVector3 bias, variance;  // in radians a second
  float temperature;
};

struct [[gnu::packed]] GyroscopeReport {
  u8 code = 38;
  u64 active_time;  // in microseconds
  u8 unused[3]{};
  float peak_rotation_rate;  // in degrees a second
};
static_assert(sizeof(GyroTemperatureReport) == 12 && sizeof(GyroEstimationReport) == 36);
static_assert(sizeof(GyroBiasReport) == 32 && sizeof(GyroscopeReport) == 16);
