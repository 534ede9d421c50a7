#include "hub/sensors/light/ambient_light.h"

#include <algorithm>
#include <bit>

#include "hub/framework/log.h"
#include "hub/framework/services/reply.h"
#include "hub/framework/services/reports.h"

void AmbientLight::setDeviceInfo(u32 id, const char* vendor, const char* model, const char* version) {
  device_ = {id, vendor, model, version};
}

IoStatus AmbientLight::init(RunLoop& main) {
  override_.attach(main);
  wake_hint_.init<&AmbientLight::wakeHint>(this);
  main.addEventSource(wake_hint_);
  return IoStatus::ok;
}

void AmbientLight::systemReady(RunLoop&) {
  ALS_LOG("%s", "systemReady");
  if (ServiceRecord* const hints = HMX_service_find_by_name("wakehint"))
    ignore(HMX_service_register_data_callback(hints, on_wake_hint, this, this));
  HMX_event_source_enable(wake_hint_);
  _hmx_state_time_reset(power_log_);
  if (power_log_.report("als", reinterpret_cast<u64>(record)) != IoStatus::ok)
    HMX_log(kLogError, "Couldn't register ioreporters");
}

void AmbientLight::on_wake_hint(void* self, const HMX_report&) {
  static_cast<AmbientLight*>(self)->wake_hint_.signal();
}

bool AmbientLight::matchesUsage(u32 page, u32 usage) {
  return page == kSensorUsagePage && usage == kLightUsage;
}

// Functions that manage the clients of the sensor.

AmbientLight::Listener* AmbientLight::find(Client client) {
  const auto found = std::ranges::find(listeners_, client, &Listener::client);
  return found == listeners_.end() ? nullptr : &*found;
}

bool AmbientLight::has_clients() const {
  return primaryActive || std::ranges::any_of(listeners_, [](const Listener& each) { return each.client; });
}

IoStatus AmbientLight::set_client_interval(Client client, u32 interval) {
  Listener* listener = client ? find(client) : nullptr;
  if (!interval) {
    if (listener) *listener = {};
    return IoStatus::ok;
  }
  if (!listener) listener = find(nullptr);
  if (!listener || !client) return HMX_failure(IoStatus::no_space);
  if (listener->interval != interval) *listener = {.client = client, .interval = interval};
  return IoStatus::ok;
}

// Makes this client the primary one. It may have been a normal client before.
void AmbientLight::set_primary_client(Client client) {
  primaryClient = client;
  Listener* const listener = client ? find(client) : nullptr;
  if (!listener) return;
  *listener = {};
  primaryActive = true;
}

// Sends a reading to the clients for which it is due. Clients for which should_deliver was not called have
// unregistered, so their entries are removed.
void AmbientLight::publish(u64 time, const HMX_light_sample& reading) {
  last_report_ = time;
  HMX_service_publish_filtered(record, kSensorData, 0, time, bytes_of(reading), should_deliver);
  for (Listener& listener : listeners_)
    if (!std::exchange(listener.is_registered, false)) listener = {};
  if (!has_clients()) ignore(enable(0));
}

bool AmbientLight::should_deliver(HMXService& service, Client client) {
  return static_cast<AmbientLight&>(service).shouldDeliver(client);
}

bool AmbientLight::shouldDeliver(Client client) {
  Listener* const listener = find(client);
  if (!listener) return primaryActive;
  listener->is_registered = true;
  if (!listener->interval) {
    HMX_log(kLogError, "Client 0x%lx has report interval %d", reinterpret_cast<unsigned long>(client), 0);
    return false;
  }
  if (last_report_ <= listener->next_due) return false;
  listener->next_due =
      last_report_ + listener->interval - std::min(currentInterval() / 2, listener->interval);
  return true;
}

// Functions that read and write properties of light sensors.

IoStatus AmbientLight::getProperty(u32 key, Writer& out, Client client) {
  ALS_LOG("%s: get Property key = 0x%x", "getProperty", key);
  switch (key) {
    case kLightRawMode: return HMX_reply(out, rawMode);
    case kGainControl: return HMX_reply(out, gainControl);
    case kLightSensorVendor: return HMX_reply_string(out, device_.vendor);
    case kLightSensorChipId: return HMX_reply_u32(out, device_.id);
    case kTag: return HMX_reply_u32(out, record->tag);
    case kHostRequestedMode: return HMX_reply(out, apMode);
    default: return HMXService::getProperty(key, out, client);
  }
}

IoStatus AmbientLight::select_highest_allowed_gain(u32 allowed) {
  constexpr u32 kGains = 4;
  gain_index_ = std::max(static_cast<s32>(std::bit_width(allowed % (1u << kGains))) - 1, 0);
  if (!gainControl) return IoStatus::ok;
  ALS_LOG("%s - newGain = 2^%d\n", "setProperty", gain_index_);
  applyGain();
  return IoStatus::ok;
}

IoStatus AmbientLight::set_word_for_host(u32 index, Bytes data) {
  Reader reader(data);
  const u16 value = reader.read<u16>();
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  if (index < host_readable_words_.size()) host_readable_words_[index] = {value, true};
  return IoStatus::ok;
}

IoStatus AmbientLight::setProperty(u32 key, Bytes data, Client client) {
  if (data.empty()) return HMX_failure(IoStatus::bad_argument);
  Reader reader(data);
  const u32 value = data.size() < sizeof(u32) ? reader.read<u8>() : reader.read<u32>();
  switch (key) {
    case kReportInterval: {
      ALS_LOG("%s: set report interval %d", "setProperty", value);
      if (is_primary_client(client))
        primaryActive = value != 0;
      else if (const IoStatus status = set_client_interval(client, value); status != IoStatus::ok)
        return status;
      const bool is_needed = has_clients();
      updatePowerAccounting(is_needed);
      return is_needed ? setInterval(value / 1000) : enable(0);
    }
    case kAllowedGains: return select_highest_allowed_gain(value);
    case kLightRawMode: rawMode = static_cast<u8>(value); return IoStatus::ok;
    case kLightCalibration:
      ALS_LOG("%s: Recieve calibration data.", "setProperty");
      set_primary_client(client);
      return applyCalibration(data);
    case kHostRequestedMode:
      ALS_LOG("%s: AP requested mode %d, current = %d", "setProperty", value, apMode);
      apMode = static_cast<u8>(value);
      return IoStatus::ok;
    case kUnknownLightSetting217: setting217_ = static_cast<u8>(value); return IoStatus::ok;
    case kFirstWordForHost:
    case kSecondWordForHost: return set_word_for_host(key - kFirstWordForHost, data);
    case kLogLevel:
      logLevel = value;
      ALS_LOG("%s Setting log level = %d", "setProperty", value);
      return IoStatus::ok;
    case kLuxOverride: {
      if (data.size() != sizeof(LuxOverride::Record)) return set_word_for_host(0, data);
      const bool is_added = override_.add(Reader(data).read<LuxOverride::Record>());
      return is_added ? IoStatus::ok : HMX_failure(IoStatus::no_space);
    }
    default: return HMXService::setProperty(key, data, client);
  }
}
