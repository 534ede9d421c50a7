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
constexpr u32 kDefaultOptions = kTransientBuffer, kStoringOptions = kStoresUrgentReports | kTransientBuffer,
              kHistoryOptions = kStoresUrgentReports | kHasHistory | kTransientBuffer,
              kSensingOptions = kStartsInBackground | kPeerSendsFirst | kSkipsStartMessage,
              kDisplayOptions = kStoresUrgentReports | kTreatsAllAsUrgent | kStartedByOwner | kNeedsSession;

using Host = MailboxSharedMemoryEndpoint;
constinit Host host_endpoints[] = {
    Host({.name = "batt-adc", .options = kStoringOptions}),
    Host({.name = "bev-vadde", .options = kStoringOptions}),
    Host({.name = "disp-adc", .options = kStoringOptions}),
    Host({.name = "rhune-supervisor", .options = kStoringOptions}),
    Host({.name = "rhune", .options = kStoringOptions}),
    Host({.name = "smc-control", .options = kDefaultOptions}),
    Host({.name = "bev-envsense", .options = kStoringOptions}),
    Host({.name = "log", .options = kStoringOptions}),
    Host({.name = "als", .options = kStoringOptions}),
    Host({.name = "temp-service",
          .options = kHistoryOptions,
          .sizes = {.transmit = 8192, .history = 98304, .percent = 100}}),
    Host({.name = "bcm-temp",
          .options = kHistoryOptions,
          .sizes = {.transmit = 8192, .history = 24576, .percent = 100}}),
    Host({.name = "sip-temp",
          .options = kHistoryOptions,
          .sizes = {.transmit = 8192, .history = 24576, .percent = 100}}),
    Host({.name = "bev-audio",
          .options = kHistoryOptions,
          .sizes = {.transmit = 131072, .history = 327680, .percent = 100}}),
    Host({.name = "qvra",
          .options = kHistoryOptions,
          .sizes = {.transmit = 98304, .history = 131072, .percent = 75}}),
    Host({.name = "accel", .options = kHistoryOptions}),
    Host({.name = "compass", .options = kDefaultOptions}),
    Host({.name = "bev-haptics-manager", .options = kDefaultOptions}),
    Host({.name = "profile", .options = kDefaultOptions}),
    Host({.name = "i2c", .options = kDefaultOptions}),
    Host({.name = "baseband", .options = kDefaultOptions}),
    Host({.name = "devmotion", .options = kDefaultOptions}),
    Host({.name = "devmotion6", .options = kDefaultOptions}),
    Host({.name = "pressure", .options = kDefaultOptions}),
    Host({.name = "gyro", .options = kDefaultOptions}),
    Host({.name = "aggregate1", .options = kStoresUrgentReports}),
    Host({.name = "misc", .options = kStoresUrgentReports}),
};

constinit EndpointSharedMemoryAllocator sensing_memory(HMX_sensing_region);
constinit Host sensing_comm(
    {.name = "cvl_comm", .kind = EndpointKind::sensing, .options = kSensingOptions, .sizes = {2048, 2048}},
    &sensing_memory);
constinit Host sensing_detent(
    {.name = "cvl_detent", .kind = EndpointKind::sensing, .options = kSensingOptions, .sizes = {512, 2048}},
    &sensing_memory);
constinit Host sensing_motion(
    {.name = "cvl_motion", .kind = EndpointKind::sensing, .options = kSensingOptions, .sizes = {2048, 512}},
    &sensing_memory);

constinit EndpointForceWakeSession display_wake(display_power_domain);
constinit EndpointSession display_session(&display_wake);
}  // namespace

constinit RunLoop HMX_sensing_runloop;
constinit EndpointSharedMemoryAllocator display_memory;
constinit MailboxSharedMemoryEndpoint display_endpoint({.name = "pyx",
                                                        .kind = EndpointKind::display,
                                                        .options = kDisplayOptions},
                                                       &display_memory, &display_session);
constinit InterruptSharedMemoryEndpoint controller_endpoint({.name = "smc",
                                                             .kind = EndpointKind::controller,
                                                             .options = kStartedByOwner});

namespace {
constexpr u64 kOtherEndpointCount = 6;
TABLE_RECORD(_hmx_endpoint) HMXEndpoint* endpoints[kOtherEndpointCount + std::size(host_endpoints)] = {};
constinit u64 endpoint_count = 0;

void add(HMXEndpoint& endpoint) {
  endpoints[endpoint_count++] = &endpoint;
  endpoint.init(HMX_main_runloop);
}

constinit TimerRunLoopEventSource room_may_have_come{};
constinit bool will_serve_readers = false;
u32 send_to_readers(void*) {
  __atomic_store_n(&will_serve_readers, false, __ATOMIC_RELEASE);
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
} kBindings[] = {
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
  for (const auto& [name, connection, service_name] : kBindings) {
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

HMXEndpoint* HMX_endpoint_find(EndpointKind kind, std::string_view name) {
  for (HMXEndpoint* const endpoint : all_endpoints())
    if (endpoint->kind == kind && endpoint->name == name) return endpoint;
  return nullptr;
}

void HMX_schedule_report_retry() {
  constexpr u64 kPause = 10'000;  // in microseconds
  if (!__atomic_exchange_n(&will_serve_readers, true, __ATOMIC_ACQ_REL))
    room_may_have_come.signal_after(kPause);
}

void _hmx_endpoints_init() {
  constexpr u64 kStack = 4096;
  constexpr u32 kPriority = 20;
  // Writes the empty rings to memory. The sensing coprocessor detects from them that this processor has restarted.
  KSQ_cache_clean(HMX_sensing_region, sizeof HMX_sensing_region);
  HMX_sensing_runloop.init("sensing", nullptr, kStack, kPriority);
  room_may_have_come.init(send_to_readers, nullptr);
  HMX_main_runloop.addEventSource(room_may_have_come);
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
