#include "hub/sensors/kinds/gyro.h"

#include "hub/framework/log.h"

void Gyro::processSample(u64 time, u32 temperature, const Axes& counts) {
  const u64 when = time - group_delay_;
  if (shouldEmit(when) && controller->isDue(when))
    emit_periodic_sample(kGyroscopeSample, when, temperature, convertSample(counts, 1));
}

IoStatus Gyro::setProperty(u32 key, Bytes data, Client client) {
  constexpr u32 kHeldByClient = 0;
  if (is_suspended() && key != kSuspended) return HMX_failure(IoStatus::not_ready);
  if (key == kIgnoredProperty) return IoStatus::ok;
  if (key != kKeepAwake) return InertialSensor::setProperty(key, data, client);
  Reader reader(data);
  const bool on = reader.read<u32>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  hold(kHeldByClient, on);
  return IoStatus::ok;
}

void Gyro::hold(u32 reason, bool on) {
  const bool was_held = holds_;
  holds_ = on ? holds_ | 1u << reason : holds_ & ~(1u << reason);
  const bool is_held = holds_;
  if (is_held != was_held && hold_changed_) hold_changed_(is_held);
}
