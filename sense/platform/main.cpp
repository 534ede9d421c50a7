// Performs the start-up steps in order. The start-up context becomes the thread "system".
#include "kernel/core/interrupts.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/kdebug.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/power.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/pulvo.h"
#include "sense/model.h"
#include "sense/platform/chip_settings.h"
#include "sense/platform/devices.h"
#include "sense/platform/power_hooks.h"
#include "sense/platform/startup.h"

namespace {
void start_event_trace() {
  constexpr u32 kEventStart = 0x3156'F001;
  KSQ_kdebug_settings.local_capacity = 16;
  _ksq_kdebug_alloc_local_ring();
  _ksq_kdebug_record(kEventStart, 0);
}

bool start_power_domains() {
  PowerDomain* previous = nullptr;
  for (PowerDomain& domain : power_domains) {
    if (domain.start(previous) != KSQ_ST_OK) return false;
    previous = &domain;
  }
  return true;
}

bool start_core_hardware() {
  return apply_register_patches(soc_reg_patches) == KSQ_ST_OK && KSQ_dev_platform.start() == KSQ_ST_OK &&
         start_power_domains() && KSQ_mbi_log_create(0) == KSQ_ST_OK &&
         _ksq_power_register_sleep_callback(cpu_power_state_changed, nullptr) == KSQ_ST_OK &&
         _ksq_crashlog_mbi_init(KSQ_EP_PEER_CRASHLOG) == KSQ_ST_OK;
}

bool start_power_manager() {
  if (_ksq_pmgr_platform_init() != KSQ_ST_OK) return false;
  for (const PowerDevice* device = KSQ_dev_pmgr.devices; device->id; ++device)
    ignore(_ksq_pmgr_set_ps_bit28(device->id, true));
  return true;
}

// Starts the thread that lets the core idle. Without it, the image works but never idles.
void start_idle_thread() {
  constexpr u64 kStack = 2048;
  _ksq_power_hold_update(false);
  ignore(_ksq_power_start(kStack));
}

void start_context_trace() {
  static u32 ring[1000];
  KSQ_pulvo_trace_buffer_enable(ring, std::size(ring));
}

void create_system_thread() {
  constexpr u32 kPriority = 15;
  KSQ_enable_all_interrupts();
  KSQ_thread_create("system", nullptr, nullptr, nullptr, 0, kPriority);
  KSQ_thread_yield();
}

void require_started(bool started, const char* failure) {
  if (!started) KSQ_abort("%s", failure);
}
}  // namespace

int main() {
  if (watch_model_config.traces_start) start_event_trace();
  require_started(start_core_hardware(), "[app]: cpu initialization failure");
  route_interrupts();
  require_started(start_power_manager(), "[app]: pmgr initialization failure");
  start_idle_thread();
  start_context_trace();
  create_system_thread();
  start_modules();
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
  return 0;
}
