#include "hub/framework/endpoints/table.h"

#include <algorithm>

#include "hub/framework/devices.h"
#include "hub/framework/log.h"
#include "kernel/image/table.h"
#include "kernel/memory/cache.h"

extern HMXEndpoint* const bluetooth_endpoint [[gnu::weak]];
// Memory for the rings of the links to the sensing coprocessor, which maps this memory.
alignas(kPageSize) constinit std::byte HMX_sensing_region[12288] = {};

namespace {
constexpr u32 kDefaultEndpointOptions = kTransientBuffer,
              kReportStoringEndpointOptions = kStoresUrgentReports | kTransientBuffer,
              kReportHistoryEndpointOptions = kStoresUrgentReports | kHasHistoryRing | kTransientBuffer,
              kSensingEndpointOptions = kStartsInBackground | kPeerSendsFirst | kSkipsStartMessage,
              kDisplayEndpointOptions =
                  kStoresUrgentReports | kTreatsAllReportsAsUrgent | kStartedByOwner | kNeedsSession;

using HostEndpoint = MailboxSharedMemoryEndpoint;
constinit HostEndpoint host_endpoints[] = {
    HostEndpoint({.name = "batt-adc", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "bev-vadde", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "disp-adc", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "rhune-supervisor", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "rhune", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "smc-control", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "bev-envsense", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "log", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "als", .options = kReportStoringEndpointOptions}),
    HostEndpoint({.name = "temp-service",
                  .options = kReportHistoryEndpointOptions,
                  .sizes = {.transmit = 8192, .history = 98304, .percent = 100}}),
    HostEndpoint({.name = "bcm-temp",
                  .options = kReportHistoryEndpointOptions,
                  .sizes = {.transmit = 8192, .history = 24576, .percent = 100}}),
    HostEndpoint({.name = "sip-temp",
                  .options = kReportHistoryEndpointOptions,
                  .sizes = {.transmit = 8192, .history = 24576, .percent = 100}}),
    HostEndpoint({.name = "bev-audio",
                  .options = kReportHistoryEndpointOptions,
                  .sizes = {.transmit = 131072, .history = 327680, .percent = 100}}),
    HostEndpoint({.name = "qvra",
                  .options = kReportHistoryEndpointOptions,
                  .sizes = {.transmit = 98304, .history = 131072, .percent = 75}}),
    HostEndpoint({.name = "accel", .options = kReportHistoryEndpointOptions}),
    HostEndpoint({.name = "compass", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "bev-haptics-manager", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "profile", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "i2c", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "baseband", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "devmotion", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "devmotion6", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "pressure", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "gyro", .options = kDefaultEndpointOptions}),
    HostEndpoint({.name = "aggregate1", .options = kStoresUrgentReports}),
    HostEndpoint({.name = "misc", .options = kStoresUrgentReports}),
};

constinit EndpointSharedMemoryAllocator sensing_memory(HMX_sensing_region);
constinit HostEndpoint sensing_comm({.name = "cvl_comm",
                                     .kind = EndpointKind::sensing,
                                     .options = kSensingEndpointOptions,
                                     .sizes = {2048, 2048}},
                                    &sensing_memory);
constinit HostEndpoint sensing_detent({.name = "cvl_detent",
                                       .kind = EndpointKind::sensing,
                                       .options = kSensingEndpointOptions,
                                       .sizes = {512, 2048}},
                                      &sensing_memory);
constinit HostEndpoint sensing_motion({.name = "cvl_motion",
                                       .kind = EndpointKind::sensing,
                                       .options = kSensingEndpointOptions,
                                       .sizes = {2048, 512}},
                                      &sensing_memory);

constinit EndpointForceWakeSession display_wake(display_power_domain);
constinit EndpointSession display_session(&display_wake);
}  // namespace

constinit RunLoop HMX_sensing_runloop;
constinit EndpointSharedMemoryAllocator display_memory;
constinit MailboxSharedMemoryEndpoint display_endpoint({.name = "pyx",
                                                        .kind = EndpointKind::display,
                                                        .options = kDisplayEndpointOptions},
                                                       &display_memory, &display_session);
constinit InterruptSharedMemoryEndpoint controller_endpoint({.name = "smc",
                                                             .kind = EndpointKind::controller,
                                                             .options = kStartedByOwner});

namespace {
constexpr u64 kNonHostEndpointCount = 6;
TABLE_RECORD(_hmx_endpoint) HMXEndpoint* endpoints[kNonHostEndpointCount + std::size(host_endpoints)] = {};
constinit u64 endpoint_count = 0;

void add(HMXEndpoint& endpoint) {
  endpoints[endpoint_count++] = &endpoint;
  endpoint.init(HMX_main_runloop);
}

constinit TimerRunLoopEventSource report_retry_timer{};
constinit bool is_report_retry_scheduled = false;
u32 send_stored_reports_to_readers(void*) {
  __atomic_store_n(&is_report_retry_scheduled, false, __ATOMIC_RELEASE);
  for (HMXEndpoint* const endpoint : all_endpoints()) {
    endpoint->send_reports_to_reader();
    endpoint->adapter.send_answers();
  }
  return 0;
}

// Services that use an endpoint whose name differs from theirs.
constexpr struct {
  std::string_view endpoint;
  u32 connection;
  std::string_view service;
} kEndpointServices[] = {
    {"misc", 0, "HMXApp"},
    {"misc", 1, "pyx-control"},
    {"misc", 2, "bev-pelmo-bt-control"},
    {"pelmo-bluetooth", 0, "bev-pelmo-bt-control"},
    {"pelmo-bluetooth", 1, "rhune-supervisor"},
    {"aggregate1", 0, "gesture"},
    {"aggregate1", 1, "simple_orientation"},
    {"aggregate1", 2, "wakehint"},
};

void connect(HMXEndpoint& endpoint, ServiceRecord& service, u32 connection) {
  endpoint.adapter.connect(service, connection);
  service.service().endpointNotificationCallback(endpoint, EndpointEvent::attached, {});
}

void connect_services(HMXEndpoint& endpoint) {
  bool is_listed = false;
  for (const auto& [name, connection, service_name] : kEndpointServices) {
    if (name != endpoint.name) continue;
    is_listed = true;
    ServiceRecord* const service = HMX_service_find_by_name(service_name);
    if (service && !(service->flags & kNoEndpoint)) connect(endpoint, *service, connection);
  }
  if (is_listed) return;
  // Drivers for different chips can have services of the same name. If more than one of them was started, the endpoint
  // uses the first one.
  ServiceRecord* const service = HMX_service_find_by_name(endpoint.name);
  if (service && !(service->flags & kNoEndpoint)) connect(endpoint, *service, service->id);
}
}  // namespace

std::span<HMXEndpoint* const> all_endpoints() { return std::span(endpoints).first(endpoint_count); }

void send_all_stored_reports() {
  for (HMXEndpoint* const endpoint : all_endpoints()) endpoint->send_stored_reports();
}

HMXEndpoint* HMX_endpoint_find(EndpointKind kind, std::string_view name) {
  for (HMXEndpoint* const endpoint : all_endpoints())
    if (endpoint->kind == kind && endpoint->name == name) return endpoint;
  return nullptr;
}

void HMX_schedule_report_retry() {
  constexpr u64 kPause = 10'000;  // in microseconds
  if (!__atomic_exchange_n(&is_report_retry_scheduled, true, __ATOMIC_ACQ_REL))
    report_retry_timer.signal_after(kPause);
}

void _hmx_endpoints_init() {
  constexpr u64 kStack = 4096;
  constexpr u32 kPriority = 20;
  // Writes the empty rings to memory. The sensing coprocessor detects from them that this processor has restarted.
  KSQ_cache_clean(HMX_sensing_region, sizeof HMX_sensing_region);
  HMX_sensing_runloop.init("sensing", nullptr, kStack, kPriority);
  report_retry_timer.init(send_stored_reports_to_readers, nullptr);
  HMX_main_runloop.addEventSource(report_retry_timer);
  if (&bluetooth_endpoint) add(*bluetooth_endpoint);
  for (HMXEndpoint* const endpoint : std::initializer_list<HMXEndpoint*>{
           &sensing_comm, &sensing_detent, &sensing_motion, &display_endpoint, &controller_endpoint})
    add(*endpoint);
  for (HMXEndpoint& endpoint : host_endpoints) add(endpoint);
}

void _hmx_endpoints_attach_services() {
  for (HMXEndpoint* const endpoint : all_endpoints()) {
    connect_services(*endpoint);
    if (endpoint->has_option(kStartedByOwner)) continue;
    RunLoop& run_loop = endpoint->kind == EndpointKind::sensing ? HMX_sensing_runloop : HMX_main_runloop;
    if (endpoint->has_option(kStartsInBackground))
      run_loop.run([endpoint, &run_loop] { endpoint->start(run_loop); });
    else
      endpoint->startAndWait(run_loop);
  }
}
