// Mailbox routes and their endpoints: 64-bit messages by endpoint handle. Time-outs are microseconds: 0 does not
// wait, KSQ_WAIT_FOREVER waits without limit.
#pragma once
#include "kernel/devices/device.h"
#include "kernel/power/power.h"
#include "kernel/protocol/system_endpoints.h"
#include "kernel/time/timer.h"

struct KSQ_workloop;

using _ksq_endpoint_handle = u32;  // route << 16 | endpoint number
constexpr _ksq_endpoint_handle endpoint_handle(u32 route, u32 endpoint) { return route << 16 | endpoint; }

constexpr bool is_system_endpoint(u32 number) { return number < 12; }
constexpr bool is_application_endpoint(u32 number) { return number >= 32; }

struct KSQ_endpoint_record {
  u32 number;
  u32 queue_depth;  // 0 ends the table
  u64 options;
  const char* name;
};
extern const KSQ_endpoint_record KSQ_platform_mbi_config[];  // the image's table of route 0, to the host

// Called in interrupt context; whether the message is dealt with. Other messages wait in the endpoint's queue, and a
// full queue stops the image.
using KSQ_endpoint_callback = bool (*)(void* context, u64 message);

constexpr u32 KSQ_ANY_ROUTE = 255;  // becomes the first free one
KSQ_status _ksq_mbi_route_create(u32* route, const KSQ_endpoint_record* table, KSQ_dev_handle* outbox,
                                 KSQ_dev_handle* inbox);
void _ksq_mbi_route_destroy(u32 route);
KSQ_status _ksq_mbi_route_set_enabled(u32 route, bool on);
KSQ_status _ksq_mbi_route_set_started(u32 route, bool started);  // all endpoints but 0
KSQ_status KSQ_mbi_log_create(u32 route, u32 entries = 16);      // the last messages, for the crash log

// Senders wait until their endpoint is started.
KSQ_status _ksq_mbi_endpoint_start(_ksq_endpoint_handle handle);
KSQ_status _ksq_mbi_endpoint_stop(_ksq_endpoint_handle handle);
KSQ_status _ksq_mbi_endpoint_check_started(_ksq_endpoint_handle handle);  // never ready: route 0's endpoint 0
bool _ksq_mbi_endpoint_is_started(_ksq_endpoint_handle handle);

// For those who do not wait. Called in any context, whenever the endpoint is started.
using KSQ_endpoint_start_callback = void (*)(void* context);
KSQ_status _ksq_mbi_endpoint_watch_start(_ksq_endpoint_handle handle, KSQ_endpoint_start_callback callback,
                                         void* context);

KSQ_status KSQ_mbi_endpoint_attach(_ksq_endpoint_handle handle, KSQ_endpoint_callback callback,
                                   void* context);
KSQ_status KSQ_mbi_endpoint_send_msg(_ksq_endpoint_handle handle, u64 message, u32 timeout);
KSQ_status KSQ_mbi_endpoint_receive_msg(_ksq_endpoint_handle handle, u64* message, u32 timeout);

// Starts the system endpoints of route 0. IO reports are served by `report_workloop` or, if it is null, by ksq_ep_work.
void _ksq_start_system_endpoints(const KSQ_endpoint_record* table, KSQ_workloop* report_workloop);
extern KSQ_workloop ksq_ep_work;  // serves the system endpoints
