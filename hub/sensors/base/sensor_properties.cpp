// Properties and commands of every sensor.
#include <algorithm>
#include <cstdio>

#include "hub/framework/log.h"
#include "hub/framework/services/registry.h"
#include "hub/sensors/base/component_check.h"
#include "hub/sensors/base/sensor.h"

namespace {
constexpr u16 kGenericVendorNumber = 0, kGenericProductNumber = 0;

void copy_name(std::string_view name, SensorClientInfo& info) { name.copy(info.name, sizeof info.name - 1); }

// Writes the name of a client, which can be a service, an endpoint of a service, or a process of the host.
void write_client_name(Client client, SensorClientInfo& info) {
  const auto is_it = [&](const ServiceRecord* record) {
    return client && (record->object == client || record->object->endpoint == client);
  };
  const auto services = HMX_lookup_table();
  const auto found = std::ranges::find_if(services, is_it);
  if (found != services.end()) return copy_name((*found)->name, info);
  if (!client) return copy_name("(null)", info);
  std::snprintf(info.name, sizeof info.name, "%p", client);
}
}  // namespace

IoStatus FervonSensor::getProperty(u32 key, Writer& out, Client client) {
  const auto has = [&](SensorController::Flag flag) {
    return HMX_reply_u32(out, controller->has_flag(flag));
  };
  switch (key) {
    case kReportInterval: return HMX_reply_u32(out, rates.report);
    case kRawOutput: return HMX_reply_u32(out, output_mode == OutputMode::raw);
    case kVendor: return HMX_reply_string(out, device_.vendor);
    case kModel: return HMX_reply_string(out, device_.model);
    case kChipId: return HMX_reply_u32(out, device_.id);
    case kChipVersion:
    case kChipVersion + 1: return HMX_reply_string(out, device_.version);
    case kLatency: return HMX_reply_u32(out, rates.applied_latency);
    case kUnusedProperty: return HMX_reply_u32(out, 0);
    case kSupportedRates: return write_sample_rates(out);
    case kFilterEnabled: return has(SensorController::kFilterSupported);
    case kIntervalCapped: return has(SensorController::kLimitsInterval);
    case kDeliversWhenDue: return has(SensorController::kDeliversOnlyWhenDue);
    case kFilterActive: return has(SensorController::kFilterRunning);
    case kWarmUpTime: return HMX_reply_u32(out, warm_up_);
    case kChipSampleInterval: return reply_number(out, &FervonSensor::readChipInterval);
    case kChipState: return out.remaining() < sizeof(u32) ? IoStatus::bad_argument : readChipState(out);
    case kSuspended: return HMX_reply_u32(out, is_suspended_);
    case kRegisterDump: return replyRegisterDump(out);
    case kFirstComponentCheckText ... kLastComponentCheckText:
      return write_component_check_text(key - kFirstComponentCheckText, out);
    case kDeliversUncalibratedSamples: return HMX_reply_u32(out, uncalibrated_delivery_);
    case kSupportedIntervals: return getIntervalTable(out);
    case kBatchPeriod: return HMX_reply_u32(out, rates.announced_batch_period);
    case kHostRequests:
      return HMX_reply(
          out,
          SensorHostRequests{.batch_period = rates.batch_period,
                             .latency = rates.latency,
                             .host_latency = controller->requested_value(endpoint, SensorClient::kLatency),
                             .host_interval = controller->requested_value(endpoint, SensorClient::kInterval),
                             .watermark = host_watermark_});
    case kTestMode: return HMX_reply_u32(out, static_cast<u32>(controller->test_mode));
    case kRequestedChipMode: return HMX_reply_u32(out, controller->modeRequest());
    case kUnknownSetting88: return HMX_reply_u32(out, setting88_);
    case kVendorNumber: return HMX_reply_u16(out, kGenericVendorNumber);
    case kProductNumber: return HMX_reply_u16(out, kGenericProductNumber);
    case kSampleInterval: return HMX_reply_u32(out, rates.sample);
    default: return HMXService::getProperty(key, out, client);
  }
}

IoStatus FervonSensor::write_sample_rates(Writer& out) const {
  for (const auto& [interval, code] : intervals_)
    if (interval && interval <= 1'000'000 && !out.write(1'000'000 / interval)) return IoStatus::bad_argument;
  return IoStatus::ok;
}
IoStatus FervonSensor::getIntervalTable(Writer& out) {
  return write_values(out, intervals_) ? IoStatus::ok : IoStatus::bad_argument;
}

IoStatus FervonSensor::replyRegisterDump(Writer& out) {
  const RegisterList list = getRegisterList();
  const u32 count = static_cast<u32>(list.addresses.size());
  if (out.remaining() < sizeof count * (1 + u64{count})) return HMX_failure(IoStatus::bad_argument);
  out.write(count);
  for (const u16 address : list.addresses) {
    u16 value = 0;
    ignore(readRegisters(address, writable_bytes_of(value).first(list.width)));
    out.write(address);
    out.write(value);
  }
  return IoStatus::ok;
}

IoStatus FervonSensor::write_component_check_text(u32 section, Writer& out) {
  TaggedWriter text(out);
  dumpComponentCheck(section, text);
  return IoStatus::ok;
}

void FervonSensor::dumpComponentCheck(u32 section, TaggedWriter& out) {
  const auto line = [&](const char* name, auto first, auto... others) {
    out << name << u32{first};
    ((out << ", " << u32{others}), ...);
    _hmx_tlv_append_end(out << "]");
  };
  if (component_check && section <= 3) {
    if (section == 0) {
      line("raw=[", rates.secondary, rates.sample);
      line("smp=[", rates.requested, rates.report);
      line("bat=[", rates.latency, rates.applied_latency, rates.batch_period);
    }
    if (section == 3) component_check->record(ComponentCheck::kRequested, HMX_get_time());
    for (u32 event = 2 * section; event < std::min<u32>(2 * section + 2, ComponentCheck::kEventCount);
         ++event)
      component_check->print(static_cast<ComponentCheck::Event>(event), out);
  }
  if (section != 3) return;
  line("power=[", u8{is_running_});
  line("lockup=[", lockup_status_);
  line("opmode=[", operating_mode_);
}

IoStatus FervonSensor::setProperty(u32 key, Bytes data, Client client) {
  Reader reader(data);
  const u32 value = data.size() == 1 ? reader.read<u8>() : reader.read<u32>();
  HMX_log(3, "%s: setProperty client=%p(%s), prop=%#x, size=%d, value=%#x", record->name, client,
          is_host(client) ? "AP" : "other", key, static_cast<int>(data.size()),
          data.size() == sizeof value ? value : 0);
  if (reader.failed()) return HMX_failure(IoStatus::bad_argument);
  if (key == kSuspended) return suspend(value);
  if (is_suspended_) return HMX_failure(IoStatus::not_ready);

  switch (key) {
    case kReportInterval: return updateReportState(value, client);
    case kPoweredDown: return power_down();
    case kRawOutput: output_mode = value ? OutputMode::raw : OutputMode::processed; return IoStatus::ok;
    case kLatency: return set_latency(value, client);
    case kFilterEnabled: return set_controller_flag(SensorController::kFilterSupported, value);
    case kIntervalCapped: return set_controller_flag(SensorController::kLimitsInterval, value);
    case kDeliversWhenDue: return set_controller_flag(SensorController::kDeliversOnlyWhenDue, value);
    case kClientActive:
      if (!controller->set(client, SensorClient::kActive, value)) return HMX_failure(IoStatus::no_resources);
      return updateReportState();
    case kDeliversUncalibratedSamples: set_delivery_of_uncalibrated_samples(value); return IoStatus::ok;
    case kTestMode: return set_test_mode(data);
    case kRequestedChipMode: controller->setModeRequest(static_cast<u8>(value), client); return update_mode();
    case kUnknownSetting88: setting88_ = static_cast<u8>(value); return IoStatus::ok;
    case kModeOverride: mode_override_ = value; return update_mode();
    case kSampleInterval: return request_chip_sample_interval(value, client);
    default: return HMXService::setProperty(key, data, client);
  }
}

// Sets a client's latency. If the chip is running, the change is applied immediately.

IoStatus FervonSensor::set_latency(u32 latency, Client client) {
  if (!controller->set(client, SensorClient::kLatency, latency)) return HMX_failure(IoStatus::no_resources);
  if (const IoStatus status = apply_latency(); status != IoStatus::ok) return status;
  if (is_host(client)) update_watermark();
  return IoStatus::ok;
}

void FervonSensor::endpointPowerChanged(HMXEndpoint&, bool on) {
  run_loop->run([this, on] {
    controller->host_sleeps = !on;
    ignore(apply_latency());
  });
}

IoStatus FervonSensor::apply_latency() {
  return update_latency() && is_running_ ? configure() : IoStatus::ok;
}

bool FervonSensor::update_latency() {
  const u32 latency = std::exchange(rates.latency, controller->latency());
  const u32 max_latency = std::exchange(rates.max_latency, controller->max_latency());
  if (max_latency != rates.max_latency) controller->on_max_latency_changed();
  return latency != rates.latency || max_latency != rates.max_latency;
}

IoStatus FervonSensor::update_mode() {
  const bool has_changed = std::exchange(mode_request_, required_mode()) != mode_request_;
  return has_changed && is_running_ ? configure() : IoStatus::ok;
}

IoStatus FervonSensor::request_chip_sample_interval(u32 interval, Client client) {
  if (!controller->set(client, SensorClient::kSecondaryInterval, interval))
    return HMX_failure(IoStatus::no_resources);
  const bool has_changed = std::exchange(rates.secondary, controller->secondaryInterval()) != rates.secondary;
  return has_changed && is_running_ ? configure() : IoStatus::ok;
}

IoStatus FervonSensor::set_controller_flag(SensorController::Flag flag, bool on) {
  controller->set(flag, on);
  // All flags except kDeliversOnlyWhenDue can change the chip's rate.
  return flag == SensorController::kDeliversOnlyWhenDue ? IoStatus::ok : updateReportState();
}

IoStatus FervonSensor::processCommand(u32 code, Bytes data, Writer& out) {
  if (code == kListClients) return write_client_list(data, out);
  if (code != kReadRegisters && code != kWriteRegisters) return HMXService::processCommand(code, data, out);
  Reader reader(data);
  const auto [address, count] = reader.read<SensorRegisters>();
  if (reader.failed() || count > SensorRegisters::kMaxCount) return HMX_failure(IoStatus::bad_argument);
  if (code == kWriteRegisters) {
    const Bytes values = reader.read_bytes(count);
    return reader.failed() ? HMX_failure(IoStatus::bad_argument) : writeRegisters(address, values);
  }
  if (out.remaining() < count) return HMX_failure(IoStatus::bad_argument);
  const IoStatus status = readRegisters(address, std::as_writable_bytes(out.free_space().first(count)));
  if (status == IoStatus::ok) out.skip(count);
  return status;
}

SensorClientInfo FervonSensor::describe_client(const SensorClient& client) {
  SensorClientInfo info{.name = {},
                        .secondary_interval = client.secondary_interval,
                        .interval = client.interval,
                        .latency = client.latency,
                        .is_used = client.is_used(),
                        .is_active = client.is_active,
                        .mode = client.mode,
                        .more = {}};
  write_client_name(client.identity, info);
  describeClient(client, info.more);
  Writer(std::span(info.more).last<sizeof client.wakeups>()).write(client.wakeups);
  return info;
}

IoStatus FervonSensor::write_client_list(Bytes request, Writer& out) {
  constexpr u32 kAll = 0xFFFF'FFFF;
  const u32 index = request.size() < sizeof index ? kAll : Reader(request).read<u32>();
  if (out.remaining() < sizeof(SensorClientInfo)) return HMX_failure(IoStatus::no_memory);
  if (index != kAll) {
    if (index >= controller->clients.size()) return HMX_failure(IoStatus::bad_argument);
    return HMX_reply(out, describe_client(controller->clients[index]));
  }
  SensorClientInfo all{};
  copy_name("<aggregate>", all);
  all.secondary_interval = controller->clientMinimum(SensorClient::kSecondaryInterval, true);
  all.interval = controller->clientMinimum(SensorClient::kInterval, true);
  all.latency = controller->latency();
  all.is_used = true;
  out.write(all);
  for (const SensorClient& client : controller->clients)
    if (out.remaining() >= sizeof(SensorClientInfo))
      out.write(describe_client(client));
    else if (client.is_used())  // unused entries are left out
      return HMX_failure(IoStatus::no_memory);
  return IoStatus::ok;
}

void FervonSensor::notify(const Notification& notification) {
  switch (notification.kind) {
    case Notification::general: return handleNotification(notification);
    case Notification::take_register_snapshot:
      if (component_check) component_check->snapshot_registers();
      return;
    case Notification::lockup:
      if (notification.source == record) lockup_status_ = static_cast<u8>(notification.code);
      return;
    default: return;
  }
}
