// How long the periods of a chip's own clock are. The factory has measured it, and the host passes the result on; a later
// version of it never gives way to an earlier one.
#pragma once
#include "hub/sensors/base/sensor.h"

constexpr u32 kTimeBase = 25;  // the property: u32 version, then what the version has

class TimeBase {
 public:
  // Of `percentage` hundredths each. The gyroscope has a clock of its own, so chips differ in which value counts when.
  struct Values {
    u32 a = 10'000, b = 10'000, c = 10'000, percentage = 100;
  };
  constexpr explicit TimeBase(const Values& values) : values(values) {}

  IoStatus reply(Writer& out) const;
  // `accepts`: whether the chip's clock can be like that. Nothing changes unless the answer is that it did.
  enum class Update { refused, known, changed };
  template <typename Accepts>
  Update update(Bytes data, Accepts accepts) {
    const auto request = parse(data);
    if (!request.version) return Update::refused;
    if (request.version <= version) return Update::known;
    if (!accepts(request.values)) return Update::refused;
    version = request.version;
    values = request.values;
    return Update::changed;
  }

  u32 version = 0;
  Values values;

 private:
  struct Request {
    u32 version;  // 0: none that is known
    Values values;
  };
  Request parse(Bytes data) const;
};
