#include "sense/platform/power_hooks.h"

#include "kernel/crash.h"
#include "kernel/host/endpoint.h"
#include "kernel/platform/platform.h"
#include "sense/platform/devices.h"

namespace {
constexpr u32 kMailboxRouteIndex = 0;

void check(KSQ_status status, const char* message) {
  if (status != KSQ_ST_OK) KSQ_abort(message, status);
}

// Starts all endpoints of the route. They run all the time, since the host does not manage them.
void start_endpoints() {
  check(_ksq_mbi_route_set_enabled(kMailboxRouteIndex, false), "[cpu]: route disable err [st=%x]");
  check(_ksq_mbi_route_set_enabled(kMailboxRouteIndex, true), "[cpu]: route enable err [st=%x]");
  for (const KSQ_endpoint_record* at = KSQ_platform_mbi_config; at->queue_depth; ++at)
    if (const KSQ_status status = _ksq_mbi_endpoint_start(endpoint_handle(kMailboxRouteIndex, at->number)))
      KSQ_abort("[cpu]: mbox endpt status err [ep=%x; st=%x]", at->number, status);
}

void stop_endpoints_except_crash_log() {
  check(_ksq_mbi_route_set_started(kMailboxRouteIndex, false), "[cpu]: mbox endpt disable err [st=%x]");
  ignore(_ksq_mbi_endpoint_start(endpoint_handle(kMailboxRouteIndex, KSQ_EP_PEER_CRASHLOG)));
}
}  // namespace

void cpu_power_state_changed(void*, const KSQ_power_change& change) {
  if (change.to == KSQ_POWER_ON)
    start_endpoints();
  else
    stop_endpoints_except_crash_log();
}

// The coprocessor's own power domain is on while the core works, regardless of other users.
void KSQ_platform_set_minimum_power_state(u32 state) {
  constexpr bool kForced = true;
  switch (state) {
    case KSQ_MINIMUM_IDLE: power_domains[kCoprocessorDomain].release(kForced); return;
    case KSQ_MINIMUM_RUNNING: power_domains[kCoprocessorDomain].enable(kForced); return;
    default: KSQ_abort("unsupported %#x", state);
  }
}
