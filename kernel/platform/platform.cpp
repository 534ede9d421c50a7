#include "kernel/platform/platform.h"

#include "chip/memory_map.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/method_run.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/io_reporting.h"
#include "kernel/image/patches.h"
#include "kernel/power/duty_cycle.h"
#include "kernel/power/machine.h"
#include "kernel/trace/accounts.h"

KSQ_METHODS kPlatformMethods[3] = {method<&Platform::control>, _ksq_dev_bad_method, _ksq_dev_bad_method};

namespace {
constexpr u64 kDefaultWrapperRegistersSize = 0x8000;
constexpr u64 kControlBlockSize = 0x160000;
constexpr u32 kNoRevision = 0xFFFF'FFFF;

KSQ_dev_handle* const kStartOrder[] = {
    &KSQ_dev_cjq_config, &KSQ_dev_wrapper_icu,   &KSQ_DEV_TIMEBASE,       &KSQ_dev_decrementer,
    &KSQ_dev_timesync_0, &KSQ_DEV_WRAPPER_INBOX, &KSQ_DEV_WRAPPER_OUTBOX, &KSQ_dev_cjq,
};

KSQ_status start_devices() {
  for (KSQ_dev_handle* const device : kStartOrder) {
    const KSQ_status status = _ksq_dev_control(device, KSQ_DEV_INIT);
    if (status != KSQ_ST_OK) return status;
  }
  return KSQ_ST_OK;
}

KSQ_status open_host_route() {
  u32 route = 0;
  const KSQ_status status =
      _ksq_mbi_route_create(&route, KSQ_platform_mbi_config, &KSQ_DEV_WRAPPER_OUTBOX, &KSQ_DEV_WRAPPER_INBOX);
  if (status == KSQ_ST_OK)
    _ksq_start_system_endpoints(KSQ_platform_mbi_config, KSQ_dev_platform.report_workloop);
  return status;
}
}  // namespace

void Platform::read_patches() {
  if (const u64 address = __ksq_patch_KSQ_cpu_wrapper_physical_address.read()) {
    base = address;
    if (!size) size = kDefaultWrapperRegistersSize;
    rdi_mapped = false;
  }
  if (const u64 address = __ksq_patch_KSQ_cpu_physical_address.read()) cpu_physical_address = address;
  if (!io.size) io = {__ksq_patch_KSQ_io_base.read(), __ksq_patch_KSQ_io_size.read()};
  if (thread_report_size < 1 || thread_report_size > 256) thread_report_size = 32;
}

void Platform::configure_devices() {
  KSQ_dev_cjq_config.methods = kWrapperConfigurationMethods;
  KSQ_dev_cjq_config.settings = wrapper;
  KSQ_dev_cjq.methods = kControlBlockMethods;
  KSQ_dev_wrapper_icu.methods = kInterruptControllerMethods;
  KSQ_dev_configure_mmio(&KSQ_dev_cjq_config, base, size);
  KSQ_dev_configure_mmio(&KSQ_dev_wrapper_icu, base, size);
  KSQ_dev_configure_mmio(&KSQ_dev_cjq, cpu_physical_address, kControlBlockSize);
  KSQ_DEV_WRAPPER_INBOX.base = base + chip::kMailboxOffset;
  KSQ_DEV_WRAPPER_OUTBOX.base = base + chip::kMailboxOffset;
  KSQ_DEV_WRAPPER_OUTBOX.ap_instance.base = base + chip::kMailboxHostSideOffset;
}

KSQ_status Platform::map_register_windows() {
  // Maps the control block first, so that its large window lies at the beginning of the region for devices. There, the
  // window is aligned, and needs no additional page tables.
  ignore(KSQ_dev_cjq.map());
  if (io.size && KSQ_dev_map_registers(&io) != KSQ_ST_OK) return KSQ_ST_MAPPING_FAILED;
  return KSQ_dev_map_registers(this) == KSQ_ST_OK ? KSQ_ST_OK : KSQ_ST_MAPPING_FAILED;
}

KSQ_status Platform::start() {
  read_patches();
  configure_devices();
  KSQ_status status = map_register_windows();
  if (status == KSQ_ST_OK) status = start_devices();
  if (status == KSQ_ST_OK) status = open_host_route();
  if (status != KSQ_ST_OK) return status;
  _ksq_duty_cycle.start(read_counter());
  return _ksq_power_register_sleep_callback(_ksq_ioreport_platform_power_changed, nullptr);
}

void Platform::suspend(u32 state) {
  if (suspend_hook) suspend_hook(state);
  KSQ_dev_timesync_0.suspend();
  if (!_ksq_power.keeps_core_state(state)) {
    KSQ_dev_wrapper_icu.suspend(state);
    KSQ_dev_cjq_config.save();
  }
  KSQ_dev_cjq.suspend(state);
}

void Platform::resume(u32 state) {
  KSQ_dev_cjq.resume(state);
  if (!_ksq_power.keeps_core_state(state)) {
    KSQ_dev_cjq_config.apply();
    KSQ_dev_wrapper_icu.resume(state);
    ignore(KSQ_DEV_TIMEBASE.start());
  }
  KSQ_dev_timesync_0.resume();
  if (resume_hook) resume_hook(state);
}

KSQ_status Platform::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT:
    case KSQ_DEV_RESET: return start();
    case KSQ_DEV_STOP: return KSQ_ST_OK;
    case KSQ_DEV_IDLE: suspend(argument); return KSQ_ST_OK;
    case KSQ_DEV_WAKE: resume(argument); return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kPlatformMethods, selector, argument, result);
  }
}

void _ksq_platform_account_sleep() {
  const u64 now = read_counter();
  _ksq_duty_cycle.begin_sleep(now);
  _ksq_pulvo_fall_asleep(now);
}
void _ksq_platform_account_waking() {
  const u64 now = read_counter();
  _ksq_pulvo_wake(now);
  _ksq_duty_cycle.wake(now);
}

void KSQ_platform_hibernate(u32 state) {
  KSQ_dev_platform.suspend(state);
  _ksq_platform_account_sleep();
}
void KSQ_platform_resume(u32 state) {
  KSQ_dev_platform.resume(state);
  _ksq_platform_account_waking();
}

void _ksq_platform_begin_nap() {
  if (KSQ_dev_platform.suspend_hook) KSQ_dev_platform.suspend_hook(KSQ_POWER_NAP);
  KSQ_dev_timesync_0.suspend();
  KSQ_dev_cjq.begin_wait();
  _ksq_platform_account_sleep();
}
void _ksq_platform_end_nap() {
  KSQ_dev_cjq.end_wait();
  KSQ_dev_timesync_0.resume();
  if (KSQ_dev_platform.resume_hook) KSQ_dev_platform.resume_hook(KSQ_POWER_NAP);
  _ksq_platform_account_waking();
}

[[gnu::weak]] void KSQ_platform_set_minimum_power_state(u32) {}

KSQ_status KSQ_platform_get_chip_revision(u32* revision) {
  *revision = __ksq_patch_KSQ_soc_revision.read();
  return *revision == kNoRevision ? KSQ_ST_NOT_FOUND : KSQ_ST_OK;
}
