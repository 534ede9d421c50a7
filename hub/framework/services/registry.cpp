#include "hub/framework/services/registry.h"

#include <algorithm>
#include <array>

#include "hub/framework/log.h"
#include "hub/framework/services/table.h"
#include "kernel/image/table.h"

OPTIONAL_SLOTS(hub_services, ALL_SERVICES)

#define RECORD(place, name, flags, tag, id) {name, flags, tag, id, &hub_services::place},
TABLE_RECORD(_hmx_service) ServiceRecord services[] = {ALL_SERVICES(RECORD)};
#undef RECORD

namespace {
constexpr u32 kFirstServiceId = 0x1000'0000;
constexpr u64 kMaxPropertySize = 252;

constinit std::array<ServiceRecord*, std::size(services)> lookup_table{};
constinit u64 lookup_count = 0;

template <typename Condition>
ServiceRecord* find(Condition holds) {
  for (ServiceRecord* const record : HMX_lookup_table())
    if (holds(*record)) return record;
  return nullptr;
}

// Runs the function on the service's run loop.
template <typename ServiceCall>
IoStatus call_on_run_loop(ServiceRecord* service, ServiceCall call) {
  if (!service) return HMX_failure(IoStatus::not_found);
  HMXService& target = service->service();
  IoStatus status;
  target.run_loop->call([&] { status = call(target); });
  return status;
}

// Logs a refused request only once, because some are repeated regularly.
IoStatus log_rejection_once(const ServiceRecord& service, const char* what, u32 number, IoStatus status) {
  struct LoggedRejection {
    const ServiceRecord* service;
    const char* what;
    u32 number;
    IoStatus status;
    bool operator==(const LoggedRejection&) const = default;
  };
  static constinit std::array<LoggedRejection, 32> logged{};
  static constinit u32 count = 0;
  if (status == IoStatus::ok) return status;
  const LoggedRejection refusal{&service, what, number, status};
  if (std::ranges::find(logged, refusal) != logged.end()) return status;
  logged[__atomic_fetch_add(&count, 1, __ATOMIC_RELAXED) % logged.size()] = refusal;
  return HMX_log_rejected_request(service.name, what, number, status);
}

IoStatus write_data(ServiceRecord* service, u32 selector, Bytes data, Client client,
                    const WriteReply* reply) {
  if (!service || data.empty()) return HMX_failure(IoStatus::bad_argument);
  return log_rejection_once(*service, "data", selector, call_on_run_loop(service, [&](HMXService& target) {
    return target.writeData(selector, data, client, reply);
  }));
}

bool is_usable(const ServiceRecord& record) { return !(record.flags & kFailed); }

template <typename Step>
void for_each_usable_service(Step step) {
  for (ServiceRecord& record : services)
    if (is_usable(record) && step(record) != IoStatus::ok) record.flags |= kFailed;
}

bool has_higher_scored_duplicate(const ServiceRecord& record) {
  return std::ranges::any_of(services, [&](auto& other) {
    return is_usable(other) && other.score > record.score && std::string_view(other.name) == record.name;
  });
}

HMXService* find_service_object(const ServiceRecord& record) {
  HMXService* const played = HMX_replacement_service(record.name);
  if (!played) return record.place ? *record.place : nullptr;
  return std::ranges::find(services, played, &ServiceRecord::object) == std::end(services) ? played : nullptr;
}

void fill_lookup_table() {
  lookup_count = 0;
  for (const u32 kind : {u32{0}, u32{kInternal}})
    for (ServiceRecord& record : services)
      if (is_usable(record) && (record.flags & kInternal) == kind) lookup_table[lookup_count++] = &record;
}
}  // namespace

[[gnu::weak]] HMXService* HMX_replacement_service(std::string_view) { return nullptr; }

std::span<ServiceRecord* const> HMX_lookup_table() { return std::span(lookup_table).first(lookup_count); }
std::span<ServiceRecord> all_services() { return services; }

ServiceRecord* HMX_service_find_by_name(std::string_view name) {
  return find([&](auto& record) { return record.name == name; });
}
ServiceRecord* HMX_service_record_of(const HMXService* service) {
  return find([&](auto& record) { return record.object == service; });
}
ServiceRecord* HMX_service_find_by_id(u32 id) {
  return find([&](auto& record) { return record.id == id; });
}
ServiceRecord* HMX_service_find(u32 usage_page, u32 usage) {
  return find([&](auto& record) {
    return !(record.flags & kInternal) && record.service().matchesUsage(usage_page, usage);
  });
}

IoStatus HMX_service_call(ServiceRecord* service, u32 code, Bytes data, Writer& reply, Client client) {
  struct Call {
    IoStatus status;
    Completion completion;
  } call;
  const auto completion = [](HMX_command& command, IoStatus status) {
    Call& call = *static_cast<Call*>(command.context);
    call.status = status;
    call.completion.set();
  };
  const Packet own{.category = PacketCategory::command, .type = static_cast<u16>(code), .payload = data};
  HMX_command command{code, data, reply, client, completion, &call, own};
  const IoStatus status = call_on_run_loop(service, [&](HMXService& target) {
    target.handleMessage(command);
    return IoStatus::ok;
  });
  if (status != IoStatus::ok) return status;
  call.completion.wait();
  reply = command.reply;
  return log_rejection_once(*service, "command", code, call.status);
}

IoStatus HMX_service_get_property(ServiceRecord* service, u32 key, Writer& out, Client client) {
  if (!service) return HMX_failure(IoStatus::bad_argument);
  return call_on_run_loop(service, [&](HMXService& target) { return target.getProperty(key, out, client); });
}

IoStatus HMX_service_set_property(ServiceRecord* service, u32 key, Bytes data, Client client) {
  if (!service || data.empty()) return HMX_failure(IoStatus::bad_argument);
  if (data.size() > kMaxPropertySize) return IoStatus::no_space;
  return log_rejection_once(*service, "property", key, call_on_run_loop(service, [&](HMXService& target) {
    return target.request_property(key, data, client);
  }));
}

IoStatus HMX_service_write_data(ServiceRecord* service, u32 selector, Bytes data, Client client) {
  return write_data(service, selector, data, client, nullptr);
}
IoStatus HMX_service_write_data_with_reply(ServiceRecord* service, u32 selector, Bytes data, Client client,
                                           const WriteReply& reply) {
  return write_data(service, selector, data, client, &reply);
}
IoStatus HMX_service_set_suspended(ServiceRecord* service, bool on) {
  return call_on_run_loop(service, [on](HMXService& target) { return target.setSuspended(on); });
}

void HMX_service_notify(ServiceRecord* service, const Notification& notification) {
  HMXService& receiver = service->service();
  if (receiver.run_loop->is_current()) return receiver.notify(notification);
  std::array<std::byte, 16> data{};
  const u64 size = notification.data.size();
  if (size > data.size()) HMX_assert_fail(size);
  std::ranges::copy(notification.data, data.begin());
  receiver.run_loop->run([&receiver, later = notification, data, size]() mutable {
    later.data = std::span(data).first(size);
    receiver.notify(later);
  });
}

void HMX_service_broadcast_notification(const Notification& notification) {
  for (ServiceRecord* const service : HMX_lookup_table()) HMX_service_notify(service, notification);
}

void _hmx_services_init_all() {
  u32 id = kFirstServiceId;
  for (ServiceRecord& record : services) {
    if (!record.id) record.id = id++;
    record.object = find_service_object(record);
    if (!record.object) record.flags |= kFailed;
  }
  for_each_usable_service([](ServiceRecord& record) {
    record.service().record = &record;
    return record.service().init(HMX_main_runloop);
  });
}

void _hmx_services_probe_all() {
  for_each_usable_service([](ServiceRecord& record) { return record.service().probe(record.score); });
}

void _hmx_services_select_and_start() {
  for_each_usable_service([](ServiceRecord& record) {
    if (has_higher_scored_duplicate(record)) return IoStatus::no_device;
    const IoStatus status = record.service().start(HMX_main_runloop);
    if (status == IoStatus::ok) record.flags |= kStarted;
    return status;
  });
  fill_lookup_table();
}

void _hmx_services_system_ready() {
  for (ServiceRecord* const record : HMX_lookup_table()) record->service().systemReady(HMX_main_runloop);
}

void _hmx_services_announce() {
  for (ServiceRecord* const record : HMX_lookup_table())
    if (!(record->flags & kNoEndpoint)) record->service().announce();
}
