// Periods of a chip's own clocks. They are measured in production and set by the host. An earlier version of the record
// never replaces a later one.
#pragma once
#include "hub/sensors/base/sensor.h"

constexpr u32 kTimeBaseProperty =
    25;  // property of the sensor: u32 version, followed by the values of that version

class TimeBase {
 public:
  // The chip's clocks are not exact. `a`, `b` and `c` show how long nominal 10 ms of a clock really take, in units of
  // `percentage` / 100 microseconds. `a` belongs to the clock that is in use. Only the BMI262 has two clocks: `c`
  // belongs to the one that runs while only the accelerometer is on, and `b` to the other one.
  struct ClockDurations {
    u32 a = 10'000, b = 10'000, c = 10'000, percentage = 100;
  };
  constexpr explicit TimeBase(const ClockDurations& values) : values(values) {}

  IoStatus reply(Writer& out) const;
  // Takes new periods. `accepts` returns whether the chip's clock can have these periods. The values only change if the
  // result is `changed`.
  enum class Update { refused, unchanged, changed };
  template <typename Accepts>
  Update update(Bytes data, Accepts accepts) {
    const auto request = parse(data);
    if (!request.version) return Update::refused;
    if (request.version <= version) return Update::unchanged;
    if (!accepts(request.values)) return Update::refused;
    version = request.version;
    values = request.values;
    return Update::changed;
  }

  u32 version = 0;
  ClockDurations values;

 private:
  struct Request {
    u32 version;  // 0: the host's record is invalid
    ClockDurations values;
  };
  Request parse(Bytes data) const;
};
