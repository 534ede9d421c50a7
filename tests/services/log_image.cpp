// image: HEAP 262144
// Writes log lines in interrupt handlers and in threads of different priorities, faster than any host can read them.
#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/host/management.h"
#include "kernel/host/syslog.h"
#include "kernel/image/patch.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/power/power.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/thread.h"
#include "tests/probe.h"
#include "tests/services/log.h"

PATCH_RECORD Patch<u32> shared_mode{'TShr'};
PATCH_RECORD Patch<u32> platform_mode{'TPlM'};

namespace {
void write_line(Writer writer, u32 options) {
  static u32 numbers[kWriters];
  const u32 number = ++numbers[writer];
  const KSQ_status status =
      KSQ_syslog(kKernelLogLevel | options, "log", writer, "%u %.*s", number, static_cast<int>(number % 90),
                 "abcdefghijklmnopqrstuvwxyzabcdefghijklmnopqrstuvwxyzabcdefghijklmnopqrstuvwxyzabcdefghijklm"
                 "nopqrstuvwxyz");
  const UnmeasuredInterruptGuard whole;
  report(number_offset(writer), number);
  report(status_offset(writer), status);
}

void write_in_interrupt(void*) { write_line(kInterrupt, 0); }

[[noreturn]] void write_often(void*) {
  for (;;) {
    write_line(kFastThread, KSQ_SYSLOG_DO_NOT_WAIT);
    KSQ_scheduler_pause(90);
  }
}

[[noreturn]] void drain(void*) {
  for (;;) {
    if (_ksq_dev_control(&KSQ_dev_syslog_mbi, KSQ_SYSLOG_DRAIN) == KSQ_ST_OK) report(kDrained);
    KSQ_scheduler_pause(1000);
  }
}
}  // namespace

int main() {
  KSQ_syslog_settings.shared_mode = shared_mode.read();
  if (KSQ_dev_platform.start() != KSQ_ST_OK || KSQ_terminator_thread_init() != KSQ_ST_OK) return 1;
  static _ksq_timer_call call{.callback = write_in_interrupt};
  KSQ_timer_call_every(&call, 70);
  _ksq_power_set_platform_mode(platform_mode.read());
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_thread_create("often", write_often, nullptr, nullptr, 4096, 20);
  KSQ_thread_create("drain", drain, nullptr, nullptr, 4096, 10);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  for (;;) {
    write_line(kSlowThread, 0);
    {
      const InterruptGuard masked;
      write_line(kSlowThread, 0);
    }
    KSQ_scheduler_pause(30);
  }
}
