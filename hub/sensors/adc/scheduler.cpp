#include "hub/sensors/adc/scheduler.h"

#include "hub/framework/services/registry.h"

// Finds the services of all channels. Channels that the host's loader has disabled are skipped.
void ADCScheduler::systemReady(RunLoop& main) {
  SensorWithRegisterPort::systemReady(main);
  if (channels_.empty()) HMX_assert_fail_str("No virtual channels specified");
  for (VirtualChannel& channel : channels_) {
    ServiceRecord* const service = HMX_service_find_by_name(channel.name);
    if (!service) {
      HMX_log(kLogError, "Failed to register virtual channel %s", channel.name);
      continue;
    }
    Writer priority(std::span(reinterpret_cast<u8*>(&channel.priority), sizeof channel.priority));
    if (HMX_service_get_property(service, kAdcPriority, priority, this) != IoStatus::ok)
      HMX_assert_fail_str("Failed to get priority from service");
    channel.sensor = static_cast<ADCChannel*>(&service->service());
  }
}

IoStatus ADCScheduler::processCommand(u32 code, Bytes data, Writer& out) {
  return code == kAdcReschedule ? reschedule() : SensorWithRegisterPort::processCommand(code, data, out);
}

ADCScheduler::VirtualChannel* ADCScheduler::select_channel() {
  VirtualChannel* best = nullptr;
  for (VirtualChannel& channel : channels_) {
    const u32 interval = channel.sensor ? channel.sensor->controller->requestedInterval() : 0;
    HMX_log(kLogDebug, "Channel %d has priority %d and report interval %d",
            static_cast<int>(&channel - channels_.data()), channel.priority, interval);
    if (interval && (!best || channel.priority < best->priority)) best = &channel;
  }
  return best;
}

IoStatus ADCScheduler::reschedule() {
  VirtualChannel* const before = std::exchange(selected_, select_channel());
  const bool has_changed = before != selected_;
  if (has_changed && before) {
    before->sensor->notifyStateChange(0, 0, kSingleSamples);
    if (const IoStatus status = setEnabled(false); status != IoStatus::ok) ignore(HMX_failure(status));
  }
  if (!selected_) return updateReportState();
  controller = selected_->sensor->controller;
  if (!has_changed) return updateReportState();
  select_input(*selected_);
  const bool was_running = is_running();
  const IoStatus status = updateReportState();
  return status == IoStatus::ok && was_running ? setEnabled(true) : status;
}

void ADCScheduler::notify_clients_of_interval(u32 interval) {
  notifyStateChange(interval, interval, kSingleSamples);
  if (selected_) selected_->sensor->notifyStateChange(interval, interval, kSingleSamples);
}
