// Start-up of the GPU's coprocessor.
#include "gpu/dispatch/dispatch.h"
#include "gpu/hardware/gpu.h"
#include "gpu/hardware/hal.h"
#include "gpu/hardware/interrupts.h"
#include "gpu/main/threads.h"
#include "gpu/memory/init_data.h"
#include "gpu/memory/settings.h"
#include "gpu/power/power_controller.h"
#include "gpu/reports/usage.h"
#include "gpu/requests/doorbell.h"
#include "gpu/scheduling/time_slices.h"
#include "gpu/threads/events.h"
#include "gpu/work/data_master.h"
#include "gpu/work/state.h"
#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/exceptions/exception.h"
#include "kernel/host/endpoint.h"
#include "kernel/memory/cache.h"
#include "kernel/platform/devices.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/threads/thread.h"

namespace {
constexpr u64 kKernelPowerThreadStackSize = 2048;
constexpr u32 kMessageLogSize = 128;
constexpr u64 kThreadStackSize = 4096;
constexpr u32 kBackgroundPriority = 15;

void kpqHALInitHardware() {
  KSQ_require(KSQ_dev_platform.start());
  // A core that keeps its state may sleep while it waits for events.
  KSQ_dev_cjq.set_sleep_allowed(_ksq_arch_has_retention());
  KSQ_require(_ksq_power_start(kKernelPowerThreadStackSize));
}

// Writes the cache back after a crash, so that debuggers and the host find current data in memory.
u32 kpqCacheFlushFilter(_ksq_thread_context*, u32) {
  KSQ_dcache_clean_invalidate_whole();
  return KSQ_EXCEPTION_NOT_MINE;
}

void publish_started_state(u32 value) {
  kpqStateArea->has_started = value;
  memory_barrier();
}

void create_threads() {
  constexpr struct {
    GpuLogSource context;
    const char* name;
    void (*body)(void*);
    u32 priority;
  } kWorkers[] = {
      {kRecoveryThread, "kpw_recovery", kpqRecoveryThread, 18},
      {kInterruptThread, "kpw_interrupt", kpqInterruptThread, 17},
      {kPowerThread, "kpw_power", kpqPowerThread, 16},
      {kSamplerThread, "kpw_sampler", kpqSamplerThread, 2},
  };
  for (const auto& [context, name, body, priority] : kWorkers)
    kpqThreads[context] = KSQ_thread_create(name, body, nullptr, nullptr, kThreadStackSize, priority);
}

[[noreturn]] void kpqFirmwareInit() {
  kpqHALInitHardware();
  KSQ_enable_all_interrupts();
  _ksq_scheduler_init();
  KSQ_require(KSQ_mbi_log_create(0, kMessageLogSize));
  // Turns the start-up context into the background thread.
  KSQ_thread_create("kpw_background", nullptr, nullptr, nullptr, 0, kBackgroundPriority);
  kpqInitDataFromHost();
  kpqHALApplyCoprocessorOption();
  publish_started_state(0);
  update_time_offset();
  kpqSettingsReload();
  KSQ_require(_ksq_exception_append_handler(kpqCacheFlushFilter, KSQ_ALL_EXCEPTIONS));
  kpqMapWindows();
  kpqPrintBanner();
  kpqHALInit();
  kpqInterruptSetup();
  kpqUsageTimersInit();
  clear_data_master_states();  // the host may have restarted the firmware during some work
  kpqDataMasterOpsInit();
  kpqSchedulerStart();
  kpqTimeSliceReset(true);
  create_threads();
  kpqPostEvent(kpqPower, 1 << kStartPowerThread);
  KSQ_require(KSQ_mbi_endpoint_attach(kGpuDoorbellEndpointId, kpqHostMessageHandler, nullptr));
  publish_started_state(1);  // doorbells are served from now on
  kpqBackgroundLoop();
}
}  // namespace

int main() { kpqFirmwareInit(); }
