// Sleeps and idles as requested by its loader and its host.
//
// Reports to the probe: changes of power states, bus errors, and a counter that one thread increments each millisecond.
#include "kernel/exceptions/exception.h"
#include "kernel/host/management.h"
#include "kernel/host/syslog.h"
#include "kernel/image/patch.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/power.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/thread.h"
#include "tests/power/states.h"
#include "tests/probe.h"

PATCH_RECORD Patch<u32> platform_mode{'TPlM'};
PATCH_RECORD Patch<u32> deep_idle_mode{'TDpM'};
PATCH_RECORD Patch<u32> idle_timeout{'TIdT'};
PATCH_RECORD Patch<u32> ignores_naps{'TINp'};  // 1: no notification of idle periods that preserve all state

namespace {
void record_change(void* what, const KSQ_power_change& change) {
  report(static_cast<u32>(reinterpret_cast<u64>(what)), change.from << 8 | change.to);
}
void* context(Report what) { return reinterpret_cast<void*>(u64{what}); }

[[noreturn]] void count(void*) {
  for (u32 counted = 1;; ++counted) {
    report(kCount, counted);
    report(kDutyCycle, KSQ_power_get_duty_cycle());
    if (counted % 8 == 0) ignore(KSQ_syslog(kKernelLogLevel, __FILE__, __LINE__, "counted to %u", counted));
    KSQ_scheduler_pause(1000);
  }
}

_ksq_semaphore bus_error;
u32 wake(_ksq_thread_context*, u32) { return ignore(KSQ_semaphore_signal(&bus_error)), KSQ_EXCEPTION_RETRY; }
[[noreturn]] void report_bus_errors(void*) {
  for (;; report(kBusError)) ignore(KSQ_semaphore_wait(&bus_error));
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK || KSQ_terminator_thread_init() != KSQ_ST_OK) return 1;
  _ksq_power_set_platform_mode(platform_mode.read());
  _ksq_power_set_deep_idle_mode(deep_idle_mode.read());
  _ksq_power_set_idle_timeout(idle_timeout.read());
  const auto register_callback =
      ignores_naps.read() ? _ksq_power_register_sleep_callback : KSQ_power_register_callback;
  ignore(register_callback(record_change, context(kLocalChange)));
  ignore(_ksq_power_register_ap_callback(record_change, context(kHostChange)));
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", count, nullptr, nullptr, 0, 15);
  ignore(_ksq_exception_append_handler(wake));
  KSQ_thread_create("bus errors", report_bus_errors, nullptr, nullptr, 2048, 20);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  KSQ_mgmt_wait_for_services();
  count(nullptr);
}
