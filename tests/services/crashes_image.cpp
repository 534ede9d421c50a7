// Writes crash logs on request. Some of the functions that write the log's additional sections crash themselves.
#include "kernel/core/interrupts.h"
#include "kernel/host/crashlog.h"
#include "kernel/host/management.h"
#include "kernel/host/syslog.h"
#include "kernel/image/patch.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/threads/thread.h"
#include "tests/probe.h"
#include "tests/services/crashes.h"

PATCH_RECORD Patch<u32> host_provides_buffer{'THst'};
PATCH_RECORD Patch<u32> crashing_sections{'TBad'};

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 0, "management-ep"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog-ep"},
    {KSQ_EP_SYSLOG, 129, 0, "syslog-ep"},
    {32, 8, 0, "request-ep"},
    {},
};

alignas(8) u8 small_buffer[kMaxSmallBufferSize];

namespace {
_ksq_thread_context some_registers{.x = {1, 2, 3}, .pc = 4};

u32 crash(void* how, u8*, u32) {
  switch (reinterpret_cast<u64>(how)) {
    case 0: *reinterpret_cast<volatile u32*>(0x7'0000'0000) = 1; break;
    case 1: KSQ_abort("inner");
    case 2: ignore(KSQ_syslog(0, "crashes", 1, "innermost")); break;
  }
  return 0;
}

u32 write_last_section(void*, u8* output, u32 room) {
  if (room < kLastSectionSize) return _ksq_crashlog_truncated(), 0;
  for (u32 i = 0; i < kLastSectionSize; ++i) output[i] = static_cast<u8>(i);
  return kLastSectionSize;
}

void report_hook(void* argument) { report(kHook, reinterpret_cast<u64>(argument)); }

void add_sections() {
  for (u64 how = 0; how < crashing_sections.read(); ++how)
    ignore(KSQ_crashlog_register_handler('Tbad', 0, crash, reinterpret_cast<void*>(how)));
  ignore(KSQ_crashlog_register_handler('Tlas', 7, write_last_section, nullptr));
  _ksq_crashlog_set_platform_hook(report_hook, reinterpret_cast<void*>(1));
  _ksq_crashlog_set_platform_hook(report_hook, reinterpret_cast<void*>(2));  // ignored: a hook is already set
}

[[noreturn]] void abort(void*) {
  report(kCrashes);
  KSQ_abort("%s, %d", "outer", 1);
}

void serve(u64 request) {
  static _ksq_timer_call call{.callback = abort};
  switch (request) {
    case kCrash: abort(nullptr);
    case kCrashInInterrupt: return KSQ_timer_call_after(&call, 100);
    default:  // any other request is the size of a buffer for a single log
      ignore(_ksq_crashlog_set_buffer(small_buffer, request));
      ignore(_ksq_crashlog_write(KSQ_CRASH_MESSAGE_LOG, &some_registers, "Message Log", nullptr));
      ignore(KSQ_mbi_endpoint_send_msg(32, request, KSQ_WAIT_FOREVER));
  }
}
}  // namespace

int main() {
  KSQ_crashlog_settings.host_provides_buffer = host_provides_buffer.read();
  if (KSQ_dev_platform.start() != KSQ_ST_OK || KSQ_mbi_log_create(0) != KSQ_ST_OK) return 1;
  add_sections();
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  for (u64 request;;)
    if (KSQ_mbi_endpoint_receive_msg(32, &request, KSQ_WAIT_FOREVER) == KSQ_ST_OK) serve(request);
}
