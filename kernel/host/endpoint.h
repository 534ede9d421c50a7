// Mailbox routes and their endpoints, which exchange 64-bit messages. Timeouts are in microseconds; 0 does not wait,
// KSQ_WAIT_FOREVER waits without a limit.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/power/power.h"
#include "kernel/protocol/system_endpoints.h"
#include "kernel/time/timer.h"

struct KSQ_workloop;

using _ksq_endpoint_handle = u32;  // route << 16 | endpoint number
constexpr _ksq_endpoint_handle endpoint_handle(u32 route, u32 endpoint) { return route << 16 | endpoint; }
constexpr u32 endpoint_route(_ksq_endpoint_handle handle) { return handle >> 16; }
constexpr u32 endpoint_number(_ksq_endpoint_handle handle) { return handle & 0xFFFF; }

constexpr bool is_system_endpoint(u32 number) { return number < 12; }
constexpr bool is_application_endpoint(u32 number) { return number >= 32; }

struct KSQ_endpoint_record {
  u32 number;
  u32 queue_depth;  // 0 marks the end of the table
  u64 options;
  const char* name;
};
// The image's endpoints on route 0, which leads to the host.
extern const KSQ_endpoint_record KSQ_platform_mbi_config[];

// Called in interrupt context. Returns whether it has handled the message. If not, the message is added to the
// endpoint's queue; a full queue stops the image.
using KSQ_endpoint_callback = bool (*)(void* context, u64 message);

constexpr u32 KSQ_ANY_ROUTE = 255;  // selects the first free route
KSQ_status _ksq_mbi_route_create(u32* route, const KSQ_endpoint_record* table, KSQ_dev_handle* outbox,
                                 KSQ_dev_handle* inbox);
void _ksq_mbi_route_destroy(u32 route);
KSQ_status _ksq_mbi_route_set_enabled(u32 route, bool on);
// Starts or stops all endpoints except endpoint 0.
KSQ_status _ksq_mbi_route_set_started(u32 route, bool started);
KSQ_status KSQ_mbi_log_create(u32 route, u32 entries = 16);  // keeps the latest messages for the crash log

// While an endpoint is stopped, its senders wait.
KSQ_status _ksq_mbi_endpoint_start(_ksq_endpoint_handle handle);
KSQ_status _ksq_mbi_endpoint_stop(_ksq_endpoint_handle handle);
// Returns KSQ_ST_NOT_READY if the endpoint is not started, and always for endpoint 0 of route 0: its handle, 0, also
// means "no endpoint".
KSQ_status _ksq_mbi_endpoint_check_started(_ksq_endpoint_handle handle);
bool _ksq_mbi_endpoint_is_started(_ksq_endpoint_handle handle);

// Sets a function that is called each time the endpoint is started or stopped, for senders that do not wait for the
// start. The function may be called in any context.
using KSQ_endpoint_watch_callback = void (*)(void* context, bool started);
KSQ_status _ksq_mbi_endpoint_watch(_ksq_endpoint_handle handle, KSQ_endpoint_watch_callback callback,
                                   void* context);

KSQ_status KSQ_mbi_endpoint_attach(_ksq_endpoint_handle handle, KSQ_endpoint_callback callback,
                                   void* context);
KSQ_status KSQ_mbi_endpoint_send_msg(_ksq_endpoint_handle handle, u64 message, u32 timeout);
KSQ_status KSQ_mbi_endpoint_receive_msg(_ksq_endpoint_handle handle, u64* message, u32 timeout);

// Starts the system endpoints of route 0. `report_workloop` serves the IO reports; null: ksq_ep_work.
void _ksq_start_system_endpoints(const KSQ_endpoint_record* table, KSQ_workloop* report_workloop);
extern KSQ_workloop ksq_ep_work;  // serves the system endpoints
