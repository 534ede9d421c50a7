#include "kernel/host/endpoint.h"

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/dev_syslog_mbi.h"
#include "kernel/host/io_reporting.h"
#include "kernel/host/management.h"
#include "kernel/host/route_table.h"
#include "kernel/host/syslog.h"

namespace {
KSQ_status find(_ksq_endpoint_handle handle, Endpoint*& endpoint) {
  EndpointRoute* route;
  const KSQ_status status = _ksq_mbi_find_route(endpoint_route(handle), route);
  if (status != KSQ_ST_OK) return status;
  endpoint = route->find(endpoint_number(handle));
  return endpoint ? KSQ_ST_OK : KSQ_ST_NOT_FOUND;
}

KSQ_status find_connected_endpoint(_ksq_endpoint_handle handle, EndpointRoute*& route, Endpoint*& endpoint) {
  const KSQ_status status = _ksq_mbi_find_route(endpoint_route(handle), route);
  if (status != KSQ_ST_OK) return status;
  if (!route->up) return KSQ_ST_NOT_READY;
  endpoint = route->find(endpoint_number(handle));
  return endpoint ? KSQ_ST_OK : KSQ_ST_NOT_FOUND;
}

KSQ_status set_started(_ksq_endpoint_handle handle, bool started) {
  Endpoint* endpoint;
  const KSQ_status status = find(handle, endpoint);
  if (status == KSQ_ST_OK) endpoint->set_started(started);
  return status;
}
}  // namespace

KSQ_status _ksq_mbi_endpoint_start(_ksq_endpoint_handle handle) { return set_started(handle, true); }
KSQ_status _ksq_mbi_endpoint_stop(_ksq_endpoint_handle handle) { return set_started(handle, false); }

KSQ_status _ksq_mbi_endpoint_check_started(_ksq_endpoint_handle handle) {
  Endpoint* endpoint;
  const bool started = handle && find(handle, endpoint) == KSQ_ST_OK && endpoint->started;
  return started ? KSQ_ST_OK : KSQ_ST_NOT_READY;
}
bool _ksq_mbi_endpoint_is_started(_ksq_endpoint_handle handle) {
  return _ksq_mbi_endpoint_check_started(handle) == KSQ_ST_OK;
}

KSQ_status _ksq_mbi_endpoint_watch(_ksq_endpoint_handle handle, KSQ_endpoint_watch_callback callback,
                                   void* context) {
  Endpoint* endpoint;
  const KSQ_status status = find(handle, endpoint);
  if (status != KSQ_ST_OK) return status;
  const InterruptGuard masked;
  endpoint->watch_callback = callback;
  endpoint->watch_context = context;
  return KSQ_ST_OK;
}

KSQ_status KSQ_mbi_endpoint_attach(_ksq_endpoint_handle handle, KSQ_endpoint_callback callback,
                                   void* context) {
  Endpoint* endpoint;
  const KSQ_status status = find(handle, endpoint);
  if (status != KSQ_ST_OK) return status;
  const InterruptGuard masked;  // the inbox's interrupt handler must see callback and context together
  endpoint->callback = callback;
  endpoint->context = context;
  return KSQ_ST_OK;
}

KSQ_status KSQ_mbi_endpoint_send_msg(_ksq_endpoint_handle handle, u64 message, u32 timeout) {
  EndpointRoute* route;
  Endpoint* endpoint;
  const KSQ_status status = find_connected_endpoint(handle, route, endpoint);
  if (status != KSQ_ST_OK) return status;
  if (timeout && !KSQ_arch_in_thread_context()) return KSQ_ST_INVALID;
  return _ksq_mbi_post(*route, endpoint_number(handle), *endpoint, message, timeout);
}

KSQ_status _ksq_mbi_endpoint_answer(_ksq_endpoint_handle handle, u64 message) {
  EndpointRoute* route;
  Endpoint* endpoint;
  const KSQ_status status = find_connected_endpoint(handle, route, endpoint);
  if (status != KSQ_ST_OK) return status;
  return _ksq_mbi_post_if_started(*route, endpoint_number(handle), *endpoint, message, KSQ_WAIT_FOREVER);
}

KSQ_status KSQ_mbi_endpoint_receive_msg(_ksq_endpoint_handle handle, u64* message, u32 timeout) {
  EndpointRoute* route;
  Endpoint* endpoint;
  const KSQ_status status = find_connected_endpoint(handle, route, endpoint);
  if (status != KSQ_ST_OK) return status;
  if (timeout == 0 || !KSQ_arch_in_thread_context()) return KSQ_queue_try_remove(&endpoint->queue, message);
  if (timeout == KSQ_WAIT_FOREVER) return KSQ_queue_remove(&endpoint->queue, message);
  return _ksq_queue_remove_timeout(&endpoint->queue, message, timeout);
}

namespace {
constexpr u32 kWorkloopStackSize = 2048, kWorkloopPriority = 57;

// Starts the kernel's endpoints that an image's table may contain. The trace device starts its endpoint itself.
KSQ_status start_system_endpoint(u32 number, KSQ_workloop* report_workloop) {
  switch (number) {
    case KSQ_EP_MANAGEMENT: return _ksq_mgmt_start(&ksq_ep_work);
    case KSQ_EP_CRASHLOG: return _ksq_crashlog_mbi_init(endpoint_handle(0, number));
    case KSQ_EP_SYSLOG: return _ksq_dev_control(&KSQ_dev_syslog_mbi, KSQ_DEV_INIT);
    case KSQ_EP_REPORT: return _ksq_ioreport_start(0, report_workloop ? report_workloop : &ksq_ep_work);
    default: return KSQ_ST_OK;
  }
}
}  // namespace

KSQ_workloop ksq_ep_work;

void _ksq_start_system_endpoints(const KSQ_endpoint_record* table, KSQ_workloop* report_workloop) {
  bool has_workloop = false;
  for (; table->queue_depth; ++table) {
    if (!is_system_endpoint(table->number)) continue;
    KSQ_status status = KSQ_ST_OK;
    if (!has_workloop)
      status =
          KSQ_workloop_create(&ksq_ep_work, "ksq_ep_work", nullptr, kWorkloopStackSize, kWorkloopPriority);
    has_workloop = true;
    if (status == KSQ_ST_OK) status = start_system_endpoint(table->number, report_workloop);
    KSQ_CHECK(status == KSQ_ST_OK || status == KSQ_ST_BAD_STATE,
              "((KSQ_ST_OK == status) || (KSQ_ST_NOT_SUPPORTED == status))");
  }
}
