// image: dispfw/devices.cpp
// A coprocessor whose host is another coprocessor. This host sends no greeting, so the image opens the connection
// (route) itself whenever it starts. It also has a second connection, to a controller. On both, it answers every word
// with the next number.
#include "display/platform/devices.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/power.h"
#include "kernel/threads/thread.h"

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {32, 64, 0, "user1"}, {KSQ_EP_PEER_CRASHLOG, 64, 0, "cvl crashlog"}, {}};

namespace {
constexpr KSQ_endpoint_record kControllerTable[] = {{34, 4, 0, "cvl_smc"}, {}};

void check(KSQ_status status) {
  if (status != KSQ_ST_OK) KSQ_abort("peers: %x", status);
}

void power_changed(void*, const KSQ_power_change& change) {
  check(_ksq_mbi_route_set_started(0, change.is_power_up()));
  if (change.to == KSQ_POWER_ON) {
    check(_ksq_mbi_route_set_enabled(0, false));
    check(_ksq_mbi_route_set_enabled(0, true));
  } else {
    check(_ksq_mbi_endpoint_start(KSQ_EP_PEER_CRASHLOG));
  }
}

bool answer_at_once(void* endpoint, u64 message) {
  const auto handle = static_cast<_ksq_endpoint_handle>(reinterpret_cast<u64>(endpoint));
  return KSQ_mbi_endpoint_send_msg(handle, message + 1, 0) == KSQ_ST_OK;
}

void open_controller_route() {
  check(_ksq_dev_control(&KSQ_dev_wrapper_iop_inbox2, KSQ_DEV_INIT));
  check(_ksq_dev_control(&KSQ_dev_wrapper_iop_outbox2, KSQ_DEV_INIT));
  u32 route = KSQ_ANY_ROUTE;
  check(_ksq_mbi_route_create(&route, kControllerTable, &KSQ_dev_wrapper_iop_outbox2,
                              &KSQ_dev_wrapper_iop_inbox2));
  const _ksq_endpoint_handle endpoint = endpoint_handle(route, 34);
  check(KSQ_mbi_endpoint_attach(endpoint, answer_at_once, reinterpret_cast<void*>(u64{endpoint})));
  check(_ksq_mbi_route_set_started(route, true));
  check(_ksq_mbi_route_set_enabled(route, true));
}
}  // namespace

int main() {
  check(KSQ_dev_platform.start());
  check(KSQ_mbi_log_create(0));
  check(KSQ_power_register_callback(power_changed, nullptr));
  check(_ksq_crashlog_mbi_init(KSQ_EP_PEER_CRASHLOG));
  check(_ksq_power_start(2048));
  open_controller_route();
  KSQ_enable_all_interrupts();
  KSQ_thread_create("system", nullptr, nullptr, nullptr, 0, 15);
  _ksq_power_hold_update(false);
  // This thread sends the answers, because an interrupt handler could not: when a message wakes the idle image, the
  // endpoint is still stopped while the message's interrupt is handled.
  for (;;) {
    u64 message;
    check(KSQ_mbi_endpoint_receive_msg(32, &message, KSQ_WAIT_FOREVER));
    check(KSQ_mbi_endpoint_send_msg(32, message + 1, KSQ_WAIT_FOREVER));
  }
}
