// image: HEAP 262144
// Writes some log lines at its start. Then it ends in the way that the loader requests, or keeps running and counts a
// beat every millisecond.
#include <iterator>

#include "kernel/core/interrupts.h"
#include "kernel/core/wait.h"
#include "kernel/crash.h"
#include "kernel/host/io_reporting.h"
#include "kernel/host/kdebug.h"
#include "kernel/host/management.h"
#include "kernel/host/syslog.h"
#include "kernel/image/patch.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/pulvo.h"

enum End : u32 {
  kLives,
  kReturns,
  kAborts,
  kLogsFatally,
  kWritesToNowhere,
  kOverflows,
  kLivesWithOwnRing,
  kAbortsEarly,
  kIsLost
};
PATCH_RECORD Patch<u32> wanted_end{'TEnd'};

namespace {
[[gnu::noinline]] void write_to(u64 address) { *reinterpret_cast<volatile u32*>(address) = 1; }

// Overflows the stack on which interrupt handlers run, until this causes an exception. The kernel does not detect the
// overflow earlier, because it only checks the stack when it handles an exception.
[[gnu::noinline]] u32 overflow(volatile u32* caller) {
  volatile u32 room[64];
  room[0] = *caller + 1;
  return room[0] ? overflow(room) + room[0] : 0;
}
void overflow_in_handler(void*) {
  volatile u32 depth = 0;
  overflow(&depth);
}

void end() {
  switch (wanted_end.read()) {
    case kAborts: KSQ_abort("left %d, right %d", 7, 9);
    case kLogsFatally: ignore(KSQ_syslog(0, __FILE__, __LINE__, "no more %s", "paper")); return;
    case kWritesToNowhere: return write_to(0x7'0000'0000);
    case kOverflows:
      static _ksq_timer_call call{.callback = overflow_in_handler};
      return KSQ_timer_call_after(&call, 10);
    case kIsLost: _ksq_arch_dead_loop();
  }
}
}  // namespace

u32 trace_words[1024];

namespace {
u32 beats = 0;

void report_beats() {
  constexpr KSQ_state_report report{pack_name("TBeats"), "Beats", "Test", kIoReportSimple};
  const auto read = [](void* value) -> u64 { return *static_cast<u32*>(value); };
  if (_ksq_state_report_register(&report, read, &beats) != KSQ_ST_OK) KSQ_abort("no report");
}
}  // namespace

int main() {
  if (wanted_end.read() == kReturns) return 0;
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  if (wanted_end.read() == kAbortsEarly) KSQ_abort("nobody listens");
  if (KSQ_mbi_log_create(0) != KSQ_ST_OK) return 1;
  if (wanted_end.read() == kLivesWithOwnRing) {
    KSQ_kdebug_settings.own_ring = true;
    KSQ_kdebug_settings.capacity = 500;
  }
  KSQ_kdebug_init();
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  KSQ_mgmt_wait_for_services();
  for (int i = 0; i < 40; ++i) ignore(KSQ_syslog(kKernelLogLevel, __FILE__, __LINE__, "line %d", i));
  end();
  report_beats();
  KSQ_pulvo_trace_buffer_enable(trace_words, std::size(trace_words));
  for (;; ++beats) {
    _ksq_kdebug_record(0x2102'0000 | beats % 2 << 16, 1, beats);
    KSQ_scheduler_pause(1'000);
  }
}
