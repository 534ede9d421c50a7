#include "hub/ranging/link/time_sync.h"

#include "hub/framework/log.h"
#include "hub/framework/timed_pin.h"
#include "kernel/assert.h"
#include "kernel/power/power.h"

namespace {
constexpr u32 kPulsePin = 80;
constexpr u64 kPulseDuration = 15'000;  // in microseconds
}  // namespace

void RhuneTimesync::start() {
  constexpr u32 kHigh = 1 << 8;
  KSQ_require(pins.configure(kPulsePin, KSQ_PIN_OUTPUT | kHigh, nullptr));
}

IoStatus RhuneTimesync::startPulse() {
  if (__atomic_exchange_n(&is_pulsing_, true, __ATOMIC_ACQUIRE)) return IoStatus::busy;
  _ksq_power_hold_update(true);
  u64 start;
  ignore(HMX_gpio_pin_write_timed(kPulsePin, false, &start));
  over_.argument = this;
  over_.callback = [](void* time_sync) { static_cast<RhuneTimesync*>(time_sync)->end_sync_pulse(); };
  KSQ_timer_call_after(&over_, kPulseDuration);
  return IoStatus::ok;
}

void RhuneTimesync::end_sync_pulse() {
  ignore(HMX_gpio_pin_write_timed(kPulsePin, true, &end_));
  _ksq_power_hold_update(false);
  __atomic_store_n(&is_pulsing_, false, __ATOMIC_RELEASE);
}

bool RhuneTimesync::handleTimesyncPacket(Bytes message) {
  Reader reader(message);
  reader.read<u64>();
  const u64 radio = reader.read<u64>();
  if (reader.failed()) {
    HMX_log(kLogDebug, "mangled/no header for timesync packet");
    return false;
  }
  if (is_pulsing_) {
    ignore(HMX_failure(IoStatus::busy));
    return false;
  }
  last_ = {.hub = end_, .radio = radio};
  return true;
}
