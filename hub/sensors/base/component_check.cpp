#include "hub/sensors/base/component_check.h"

#include <algorithm>
#include <cstdio>

#include "hub/framework/log.h"
#include "hub/framework/time.h"
#include "hub/sensors/base/sensor.h"

namespace {
constexpr const char* kEventNames[] = {"enable", "disabl", "ap en", "ap dis", "lockup", "recvr", "now"};
static_assert(std::size(kEventNames) == ComponentCheck::kEventCount);

constinit ComponentCheck checks[] = {ComponentCheck("accel"), ComponentCheck("compass"),
                                     ComponentCheck("pressure")};
}  // namespace

ComponentCheck* ComponentCheck::find(std::string_view name, FervonSensor& sensor) {
  const auto found = std::ranges::find(checks, name, &ComponentCheck::name);
  if (found == std::end(checks)) return nullptr;
  found->sensor_ = &sensor;
  return found;
}

void ComponentCheck::record(Event event, u64 time) {
  if (event >= kEventCount || !sensor_) HMX_assert_fail(event);
  entries_[event] = {time, sensor_->last_sample_time, sensor_->sample_counter(), sensor_->controller->count};
}

void ComponentCheck::sampleSeen(u64 time) {
  if (std::exchange(is_locked_up_, false)) return record(kRecovered, time);
  const u64 previous = std::exchange(last_sample_, time);
  if ((ignores_gaps && sensor_->output_mode == OutputMode::processed) || !sensor_->is_running()) return;
  const SensorRates& rates = sensor_->rates;
  const u64 longest_gap = 250'000 + 2 * u64{std::max(rates.report, rates.applied_latency)};
  if (previous >= time || time - previous <= longest_gap) return;
  record(kLockup, time);
  is_locked_up_ = true;
}

void ComponentCheck::print(Event event, TaggedWriter& out) const {
  if (event >= kEventCount) HMX_assert_fail(event);
  const Entry& entry = entries_[event];
  const auto printed = [](u64 time) { return static_cast<unsigned long long>(time); };
  char text[64];
  std::snprintf(text, sizeof text, "%-6s: ts=%llu samples=%u/%u last=%llu", kEventNames[event],
                printed(entry.time), entry.samples, entry.deliveries_to_host,
                printed(entry.last_sample_time));
  _hmx_tlv_append_end(out << text);
}

void ComponentCheck::snapshot_registers() {
  const RegisterList list = sensor_->getRegisterList();
  for (u64 i = 0; i < std::min(list.addresses.size(), registers_.size()); ++i)
    ignore(sensor_->readRegisters(list.addresses[i], writable_bytes_of(registers_[i]).first(list.width)));
}

void HMX_request_register_snapshot() {
  HMX_service_broadcast_notification({.kind = Notification::take_register_snapshot});
}
