// Starts the display coprocessor: first the services of the kernel, then the threads of the application.
#include <cstdio>
#include <cstdlib>

#include "display/platform/boot_args.h"
#include "display/platform/devices.h"
#include "display/platform/patches.h"
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/endpoint.h"
#include "kernel/host/kdebug.h"
#include "kernel/host/syslog.h"
#include "kernel/memory/malloc.h"
#include "kernel/platform/platform.h"
#include "kernel/threads/terminator.h"
#include "kernel/trace/pulvo.h"
#include "kit/log.h"
#include "kit/services/registry.h"
#include "kit/work/shared_workloops.h"

namespace {
constexpr u64 kBackgroundStackSize = 2048;
constexpr u32 kBackgroundPriority = 7, kMainPriority = 15;
constexpr u32 kMessageLogSize = 128;
constexpr u32 kMaxReportedThreads = 64;  // number of threads in a report for the host
constexpr u32 kStartEventCode = 0x3156'F001;
constexpr const char* kKitVersion = "1.0";

KSQ_workloop background;

void start_platform() {
  KSQ_require(KSQ_dev_map_registers(&power_control_window));
  KSQ_require(KSQ_dev_map_registers(&power_hook_window));
  KSQ_require(
      KSQ_workloop_create(&background, "ksq_background", nullptr, kBackgroundStackSize, kBackgroundPriority));
  KSQ_syslog_settings.text_size = 128;
  KSQ_syslog_settings.local_entries = 16;
  KSQ_syslog_settings.host_entries = 63;
  KSQ_dev_platform.report_workloop = &background;
  KSQ_dev_platform.thread_report_size = kMaxReportedThreads;
  KSQ_require(_ksq_dev_control(&KSQ_dev_platform, KSQ_DEV_INIT));
}

void add_heap_memory() {  // without additional memory, the image's own heap is used
  ignore(_ksq_heap_add_physical_pool(display_patch_heap_base.read(), display_patch_heap_size.read()));
}

void start_event_trace() {
  if (boot_arg("pyx_kdebug_mask", 0)) _ksq_kdebug_alloc_local_ring();
  KSQ_kdebug_set_time_type();
}

// Starts a trace of context switches in a ring buffer for the crash log.
void start_context_switch_trace() {
  constexpr u32 kWordsPerKilobyte = 1024 / sizeof(u32);
  const u32 words = boot_arg("pyx_pulvo_buffer_kb", 16) * kWordsPerKilobyte;
  auto* const buffer = words ? static_cast<u32*>(std::malloc(words * sizeof(u32))) : nullptr;
  if (buffer) {
    KSQ_pulvo_trace_buffer_enable(buffer, words);
    for (const u32 flag : {1, 2}) _ksq_pulvo_set_filter_flag(flag);
  }
  const u32 control = boot_arg("pyx_pulvo_control", 0);
  for (u32 flag = 0; flag < 32; ++flag)
    if (control >> flag & 1) _ksq_pulvo_set_filter_flag(flag);
}

// Selects which messages the kit logs. The host can select them for each image with a boot argument that begins with
// the image's name.
void configure_kit_log() {
  char name[32];
  std::snprintf(name, sizeof name, "%.16s-zlk-log", display_patch_name.value.data());
  if (u8 mask; parse_boot_arg(name, &mask, sizeof mask)) zlk_log_mask = mask;
}

// Starts the mailboxes of the link to the always-on processor.
void zlk_start_mailboxes() {
  for (Mailbox* const mailbox : {&KSQ_dev_wrapper_iop_inbox3, &KSQ_dev_wrapper_iop_outbox3})
    KSQ_require(_ksq_dev_control(mailbox, KSQ_DEV_INIT));
}

void start_services(const Ref<ZLKWorkloop>& workloop) {
  register_shared_workloop("main", workloop);
  zlk_log(kLogInfo, "ZLKSystem init version '%s'", kKitVersion);
  ZLK_ASSERT(ZLKRootService::create(workloop), "r");
}
}  // namespace

int main() {
  start_platform();
  add_heap_memory();
  KSQ_require(KSQ_mbi_log_create(0, kMessageLogSize));
  KSQ_kdebug_settings.workloop = &background;
  KSQ_kdebug_init();
  load_boot_args(display_patch_boot_args.value.data(), display_patch_boot_args.value.size());
  start_event_trace();
  start_context_switch_trace();
  _ksq_kdebug_set_default_filter();
  KSQ_require(KSQ_terminator_thread_init());
  configure_kit_log();
  KSQ_require(_ksq_pmgr_platform_init());
  zlk_start_mailboxes();
  _ksq_kdebug_record(kStartEventCode, 0);
  _ksq_scheduler_init();
  KSQ_enable_all_interrupts();

  // From here on, this function runs as a thread.
  const auto workloop = ZLKWorkloop::create("main", 0, kMainPriority);
  start_services(workloop);
  workloop->run();
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
  return 0;
}
