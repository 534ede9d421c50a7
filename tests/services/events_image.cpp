// image: HEAP 0x60000
// Records debug events in interrupt handlers and in threads of different priorities.
#include "kernel/core/interrupts.h"
#include "kernel/host/kdebug.h"
#include "kernel/image/patch.h"
#include "kernel/platform/platform.h"
#include "kernel/platform/power_thread.h"
#include "kernel/threads/thread.h"
#include "tests/probe.h"
#include "tests/services/events.h"

PATCH_RECORD Patch<u32> own_ring{'TOwn'};

namespace {
void record(Writer writer) {
  static u32 numbers[kWriters];
  const u32 number = ++numbers[writer];
  const bool is_recorded = _ksq_kdebug_record(event_id(writer), 3, number, ~number, writer);
  report(is_recorded ? recorded_offset(writer) : lost_offset(writer), number);
}

[[noreturn]] void record_often(void*) {
  for (;;) {
    record(kFastThread);
    KSQ_scheduler_pause(90);
  }
}
}  // namespace

int main() {
  KSQ_kdebug_settings.own_ring = own_ring.read();
  KSQ_kdebug_settings.capacity = kCapacity;
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  KSQ_kdebug_init();
  static _ksq_timer_call call{.callback = [](void*) { record(kInterrupt); }};
  KSQ_timer_call_every(&call, 70);
  KSQ_enable_all_interrupts();
  KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, 15);
  KSQ_thread_create("often", record_often, nullptr, nullptr, 4096, 20);
  if (KSQ_power_enable() != KSQ_ST_OK) return 1;
  for (;;) {
    record(kSlowThread);
    {
      const InterruptGuard masked;
      record(kSlowThread);
    }
    KSQ_scheduler_pause(60);
  }
}
