#include "hub/sensors/base/controller.h"

#include <algorithm>

#include "hub/framework/random.h"
#include "hub/sensors/base/sensor.h"

namespace {
// Moves a client's time by `later - earlier`, but not below 0. A `time` of 0 stays 0, because it means that the client
// has not received a sample yet and gets the next one.
u64 shift_due_time(u64 time, u64 later, u64 earlier) {
  return time && time + later > earlier ? time + later - earlier : 0;
}

bool is_motion_sample(u16 type) {
  return type == kGyroscopeSample || type == kAccelerationSample || type == kMagneticSample ||
         type == kInternalAccelerationSample;
}
}  // namespace

u32 HMX_bus_param_get(const SensorClient& client, u32 property) {
  switch (property) {
    case SensorClient::kActive: return client.is_active;
    case SensorClient::kInterval: return client.interval;
    case SensorClient::kLatency: return client.latency;
    case SensorClient::kSecondaryInterval: return client.secondary_interval;
    case SensorClient::kMode: return client.mode;
    case SensorClient::kThreshold: return client.threshold;
    case SensorClient::kMeasurementDuration: return client.duration;
    default: return 0;
  }
}

void HMX_bus_param_set(SensorClient& client, u32 property, u32 value) {
  switch (property) {
    case SensorClient::kActive: client.is_active = static_cast<u8>(value); return;
    case SensorClient::kInterval: client.interval = value; return;
    case SensorClient::kLatency: client.latency = value; return;
    case SensorClient::kSecondaryInterval: client.secondary_interval = value; return;
    case SensorClient::kMode: client.mode = static_cast<u8>(value); return;
    case SensorClient::kThreshold: client.threshold = value; return;
    case SensorClient::kMeasurementDuration: client.duration = value; return;
    default: return;
  }
}

void SensorClient::reschedule(u32 new_sensor_interval) {
  next_due = shift_due_time(next_due, sensor_interval / 2, new_sensor_interval / 2);
  sensor_interval = new_sensor_interval;
}

SensorClient* SensorController::find(Client identity) const {
  const auto found = std::ranges::find(clients, identity, &SensorClient::identity);
  return identity && found != clients.end() ? &*found : nullptr;
}

SensorClient* SensorController::find_or_add_client(Client identity) {
  if (SensorClient* const known = find(identity)) return known;
  if (!identity) return nullptr;
  const auto free = std::ranges::find_if_not(clients, &SensorClient::is_used);
  if (free == clients.end()) return nullptr;
  ever_used_ = std::max(ever_used_, static_cast<u32>(free - clients.begin()) + 1);
  free->identity = identity;
  return &*free;
}

void SensorController::remove(Client identity) {
  SensorClient* const client = find(identity);
  if (client) *client = {};
  earliest_due_ = kUnknownTime;
}

bool SensorController::set(Client identity, u32 property, u32 value) {
  SensorClient* const client = find_or_add_client(identity);
  if (client) HMX_bus_param_set(*client, property, value);
  return client || !identity;
}

bool SensorController::request(Client identity, u32 interval) {
  SensorClient* const client = find_or_add_client(identity);
  if (!client) return false;
  client->next_due = client->interval ? shift_due_time(client->next_due, interval, client->interval) : 0;
  client->interval = interval;
  client->reschedule(sensor.rates.report);
  earliest_due_ = kUnknownTime;
  return true;
}

u32 SensorController::requested_value(Client identity, u32 property) const {
  const SensorClient* const client = find(identity);
  return client ? HMX_bus_param_get(*client, property) : 0;
}

u32 SensorController::clientMinimum(u32 property, bool only_streaming) const {
  u32 smallest = 0;
  for (const SensorClient& client : ever_used_clients())
    if (client.is_used() && client.is_active && (client.interval || !only_streaming))
      smallest = min_nonzero(smallest, HMX_bus_param_get(client, property));
  return smallest;
}

u32 SensorController::secondaryInterval() {
  if (test_mode == SensorTestMode::silent) return 0;
  if (test_mode == SensorTestMode::host_only)
    return requested_value(counted_client, SensorClient::kSecondaryInterval);
  return clientMinimum(SensorClient::kSecondaryInterval, true);
}

u32 SensorController::requestedInterval() {
  if (test_mode == SensorTestMode::silent) return 0;
  if (test_mode == SensorTestMode::host_only) return requested_value(counted_client, SensorClient::kInterval);
  return clientMinimum(SensorClient::kInterval, true);
}

u32 SensorController::latency() {
  if (test_mode == SensorTestMode::silent) return 0;
  if (test_mode == SensorTestMode::host_only) return requested_value(counted_client, SensorClient::kLatency);
  return lowest_client_latency();
}

// Returns the smallest latency that a client has requested. If no client has requested a latency, returns the smallest
// requested interval.
u32 SensorController::lowest_client_latency() {
  u32 smallest = 0;
  for (const SensorClient& client : ever_used_clients())
    if (client.is_streaming() && client.is_active && client.latency)
      smallest = min_nonzero(smallest, std::max(client.interval, client.latency));
  return smallest ? smallest : clientMinimum(SensorClient::kInterval, true);
}

// Returns how long samples for a client may wait. A sleeping host reads its samples later anyway.
u32 SensorController::max_latency_of(const SensorClient& client) const {
  constexpr u32 kMaxDelayWhileAsleep = 80'000;
  const u32 latency = client.max_latency();
  if (!host_sleeps || latency >= kMaxDelayWhileAsleep) return latency;
  return client.is_host_process || client.identity == counted_client ? kMaxDelayWhileAsleep : latency;
}
SensorClient& SensorController::lowest_latency_client() const {
  return *std::ranges::min_element(ever_used_clients(), {},
                                   [this](const SensorClient& each) { return max_latency_of(each); });
}
u32 SensorController::max_latency() const {
  return test_mode == SensorTestMode::off ? max_latency_of(lowest_latency_client()) : 0;
}
void SensorController::count_wakeup() { ++lowest_latency_client().wakeups; }

void SensorController::setModeRequest(u8 mode, Client client) { set(client, SensorClient::kMode, mode); }
u32 SensorController::modeRequest() { return clientMinimum(SensorClient::kMode, true); }

void SensorController::sensorIntervalChanged(u32 interval) {
  earliest_due_ = kUnknownTime;
  for (SensorClient& client : ever_used_clients())
    if (client.is_streaming()) client.reschedule(interval);
}

bool SensorController::isDue(u64 time, bool force) {
  if (force) return true;
  if (earliest_due_ == kUnknownTime)
    for (const SensorClient& client : ever_used_clients())
      if (client.is_streaming()) earliest_due_ = std::min(earliest_due_, client.next_due);
  return earliest_due_ != kUnknownTime && earliest_due_ <= time;
}

void SensorController::deliverReport(const SensorReport& report, bool force, u32 flags) {
  SensorReport forms[] = {report, report};
  const bool has_copy = report.header.type == kAccelerationSample;
  forms[1].header.type = kInternalAccelerationSample;
  send_to_clients(std::span(forms).first(has_copy ? 2 : 1), force, flags);
}

bool SensorController::needs_sample(const SensorClient& client, u64 time, bool force,
                                    u32 report_flags) const {
  return force || report_flags & kWakeHost || test_mode == SensorTestMode::deliver_to_all_clients ||
         client.next_due < time || !has_flag(kDeliversOnlyWhenDue);
}

void SensorController::send_to_clients(std::span<SensorReport> reports, bool force, u32 report_flags,
                                       Bytes extra_data) {
  const u64 time = reports[0].header.time;
  if (!SensorController::isDue(time, force)) return;
  add_noise(reports);
  const ReportDelivery delivery;
  for (SensorClient& client : ever_used_clients()) {
    if (!client.is_used() || !(force || client.interval) || !needs_sample(client, time, force, report_flags))
      continue;
    if (!force) {
      client.next_due = shift_due_time(time, client.interval, client.sensor_interval / 2);
      earliest_due_ = kUnknownTime;
    }
    if (client.identity == counted_client) ++count;
    for (const SensorReport& report : reports) {
      if (extra_data.empty()) {
        delivery.send_to_owner(client.identity,
                               {*sensor.record, report.header, report.payload(), report_flags});
        continue;
      }
      const ReportWithExtraData longer(report, extra_data);
      delivery.send_to_owner(client.identity,
                             {*sensor.record, longer.header, longer.payload(), report_flags});
    }
  }
}

// Adds noise to motion samples; in the noise test, the noise can also replace them.
void SensorController::add_noise(std::span<SensorReport> reports) const {
  if (sensor.output_mode != OutputMode::processed || !is_motion_sample(reports[0].header.type)) return;
  constexpr u32 kMaxAmplitude = 1u << 31;  // `2 * amplitude - 1` must fit into 32 bits
  const u32 amplitude = std::min(sensor.noiseAmplitude(noise_level), kMaxAmplitude);
  const bool is_test = test_mode == SensorTestMode::noise;
  if (!amplitude || (is_test && noise_kind > kRandomNoise)) return;

  const auto draw = [&] { return HMX_random_uniform(2 * amplitude - 1); };
  std::array noise{draw() + 1 - amplitude, draw() + 1 - amplitude, draw() + 1 - amplitude};
  if (is_test && noise_kind == kConstantNoise) noise.fill(amplitude);
  for (SensorReport& report : reports) {
    auto sample = report.as<HMX_motion_sample>();
    const auto add = [&](s32 axis, u32 to_add) {
      return static_cast<s32>(is_test ? to_add : static_cast<u32>(axis) + to_add);
    };
    sample.x = add(sample.x, noise[0]);
    sample.y = add(sample.y, noise[1]);
    sample.z = add(sample.z, noise[2]);
    report.set(sample);
  }
}
