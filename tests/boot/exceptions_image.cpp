// Causes the exception that the test selects.
#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/exceptions/exception.h"
#include "kernel/host/crashlog.h"
#include "kernel/memory/mmu.h"
#include "kernel/threads/backtrace.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/thread.h"
#include "tests/boot/probe.h"

namespace {
volatile u64 content = kLoadedByHandler;

u32 decline(_ksq_thread_context*, u32) { return KSQ_EXCEPTION_NOT_MINE; }
u32 watch(_ksq_thread_context*, u32 type) { return report(kHandler, type), KSQ_EXCEPTION_NOT_MINE; }
u32 skip(_ksq_thread_context*, u32 type) { return report(kHandler, type), KSQ_EXCEPTION_SKIP; }
u32 retry(_ksq_thread_context*, u32 type) { return report(kHandler, type), KSQ_EXCEPTION_RETRY; }
u32 fault(_ksq_thread_context*, u32 type) {
  report(kHandler, type);
  load(kUnmapped + kPageSize);
  return KSQ_EXCEPTION_SKIP;
}
// Handler that maps the page of `content` at the faulting address and retries the instruction.
u32 repair(_ksq_thread_context* frame, u32 type) {
  report(kHandler, type);
  const u64 page = KSQ_mmu_virt_to_phys(virtual_page(const_cast<u64*>(&content)));
  ignore(KSQ_mmu_map(physical_page(page), virtual_page(frame->fault_address), 1, kReadOnlyMappingFlags));
  return KSQ_EXCEPTION_RETRY;
}

_ksq_semaphore semaphore;
u32 wake(_ksq_thread_context*, u32) { return ignore(KSQ_semaphore_signal(&semaphore)), KSQ_EXCEPTION_SKIP; }
[[gnu::noinline]] void overflow(void*) {
  volatile u8 room[100];
  for (volatile u8& byte : room) byte = 1;
  if (room[0]) overflow(nullptr);
  room[0] = 1;
}
void start_threads() {
  const auto wait = [](void*) {
    for (;; report(kWokenByRegisterRead)) ignore(KSQ_semaphore_wait(&semaphore));
  };
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_thread_create("woken", wait, nullptr, nullptr, 1024, 20);
}

void report_crash(void*) {
  const _ksq_thread_context* const frame = crashlog_get_exception_frame(nullptr);
  report(kCrashed, KSQ_crashlog_get_crashlog_type());
  if (!frame) return;
  report(kCrashPc, frame->pc);
  report(kCrashSyndrome, frame->syndrome);
  report(kCrashAddress, frame->fault_address);
}

void use(KSQ_exception_handler handler) {
  ignore(_ksq_exception_append_handler(decline));
  ignore(_ksq_exception_append_handler(handler));
}

[[gnu::noinline]] void report_callers() {
  u64 sites[8];
  u32 count;
  ignore(_ksq_arch_backtrace(nullptr, sites, 8, &count));
  for (u32 i = 0; i < count; ++i) report(kCallSite, sites[i]);
}
}  // namespace

u32 KSQ_platform_crashlog_complete() { return report(kLogComplete, KSQ_crashlog_get_crashlog_type()), 0; }

int main() {
  static u8 crash_log[4096];
  KSQ_crashlog_init();
  ignore(_ksq_crashlog_set_buffer(crash_log, sizeof crash_log));
  _ksq_crashlog_set_platform_hook(report_crash, nullptr);
  const u64 offset = reinterpret_cast<u64>(&content) % kPageSize;
  bool preserved = true;
  switch (scenario<Exception>()) {
    case Exception::skipped:
      use(skip);
      preserved = preserves_registers([] { report(kLoaded, load(kUnmapped)); });
      break;
    case Exception::retried:
      use(repair);
      report(kLoaded, load(kUnmapped + offset));
      break;
    case Exception::asynchronous:
      use(retry);
      report(kGoing);
      for (int i = 0; i < 1000; ++i) asm volatile("nop");
      break;
    case Exception::nested:
      use(fault);
      load(kUnmapped);
      break;
    case Exception::watched:
      use(skip);  // registers `skip` for aborts only, so the undefined instruction must not call it
      ignore(_ksq_exception_append_handler(watch, KSQ_ALL_EXCEPTIONS));
      [[fallthrough]];
    case Exception::undefined_instruction: asm volatile("udf #0"); break;
    case Exception::unmapped: load(kUnmapped); break;
    case Exception::backtrace: report_callers(); break;
    case Exception::overflow: overflow(nullptr); break;
    case Exception::thread_overflow:
      KSQ_enable_all_interrupts();
      KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
      KSQ_thread_create("deep", overflow, nullptr, nullptr, 1024, 20);
      break;
    case Exception::waking:
      use(wake);
      start_threads();
      load(kUnmapped);
      report(kGoing);
      break;
  }
  report(kPreserved, preserved);
  report(kDone);
  return 0;
}
