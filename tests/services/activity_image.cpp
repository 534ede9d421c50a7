// A thread that works, pauses and masks interrupts, and an interrupt handler that works. All of it must appear in the
// trace and in the reports.
#include "kernel/core/interrupts.h"
#include "kernel/host/io_reporting.h"
#include "kernel/host/management.h"
#include "kernel/image/patch.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/pulvo.h"
#include "tests/probe.h"
#include "tests/services/activity.h"

PATCH_RECORD Patch<u32> report_size{.tag = 'TRep', .value = 32};

constinit const KSQ_endpoint_record KSQ_platform_mbi_config[] = {
    {KSQ_EP_MANAGEMENT, 8, 0, "management-ep"},
    {KSQ_EP_CRASHLOG, 8, 0, "crashlog-ep"},
    {KSQ_EP_REPORT, 8, 0, "report-ep"},
    {32, 8, 0, "request-ep"},
    {},
};

u32 trace_words[kTraceWords];

namespace {
void handle(void*) {
  report(kHandler);
  _ksq_delay_ticks(3);
  report(kHandler);
}

[[noreturn]] void work(void*) {
  for (;;) {
    u8 room[kStackUse];
    asm volatile("" ::"r"(room) : "memory");
    report(kWorker);
    _ksq_delay_ticks(kWorkTime);
    report(kWorker);
    {
      const InterruptGuard masked;
      report(kMasked);
      _ksq_delay_ticks(kMaskedTime);
      report(kMasked);
    }
    KSQ_scheduler_pause(1000);
  }
}

void serve(u64 bytes) {
  constexpr KSQ_state_report channel{pack_name("TChannel"), "Channel", "Test", kIoReportSimple};
  if (bytes == kAddChannel)
    ignore(_ksq_state_report_register(
        &channel, [](void*) -> u64 { return 1; }, nullptr));
  else if (!malloc(bytes))
    KSQ_abort("no memory");
  ignore(KSQ_mbi_endpoint_send_msg(32, bytes, KSQ_WAIT_FOREVER));
}
}  // namespace

int main() {
  KSQ_dev_platform.thread_report_size = report_size.read();
  if (KSQ_dev_platform.start() != KSQ_ST_OK || KSQ_terminator_thread_init() != KSQ_ST_OK) return 1;
  static _ksq_timer_call call{.callback = handle};
  KSQ_timer_call_every(&call, 170);
  KSQ_pulvo_trace_buffer_enable(trace_words, kTraceWords);
  _ksq_pulvo_set_filter_flag(0);
  report(kMainThread);
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_thread_create("worker bee", work, nullptr, nullptr, kStackSize, 20);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  for (u64 request;;)
    if (KSQ_mbi_endpoint_receive_msg(32, &request, KSQ_WAIT_FOREVER) == KSQ_ST_OK) serve(request);
}
