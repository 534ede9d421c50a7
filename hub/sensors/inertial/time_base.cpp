#include "hub/sensors/inertial/time_base.h"

IoStatus TimeBase::reply(Writer& out) const {
  const auto [a, b, c, percentage] = values;
  return HMX_reply(out, std::array{a * percentage / 100, b * percentage / 100, c * percentage / 100});
}

TimeBase::Request TimeBase::parse(Bytes data) const {
  constexpr u32 kHasPercentage = 2, kHasThird = 3, kNewest = 4;
  Reader reader(data);
  const u32 version = reader.read<u32>();
  ClockDurations request = values;
  request.a = request.b = request.c = reader.read<u32>();
  if (version >= kHasPercentage) request.percentage = reader.read<u32>();
  if (version >= kHasThird) request.c = reader.read<u32>();
  const bool is_known = !reader.failed() && version <= kNewest;
  return {is_known ? version : 0, request};
}
