#include "neural/framework/platform_environment.h"

#include "kernel/exceptions/interrupts.h"
#include "kernel/exceptions/wait.h"
#include "kernel/host/crashlog.h"
#include "kernel/power/platform.h"
#include "kernel/threads/semaphore.h"
#include "kernel/threads/thread.h"
#include "neural/framework/memory_layout.h"

namespace {
void init_platform() {
  constexpr u32 kQuantum = 10000, kThreads = 256, kSemaphoreWaiters = 2048;
  KSQ_crashlog_init();
  KSQ_require(KSQ_dev_platform.start());
  _ksq_scheduler_init_quantum(0, kQuantum);
  KSQ_enable_all_interrupts();
  KSQ_enable_fiq(true);
  KSQ_require(KSQ_thread_preallocate_thread_lists(kThreads));
  KSQ_require(KSQ_semaphore_preallocate(kSemaphoreWaiters, 1));
}

void become_thread() { KSQ_thread_create("System Thread", nullptr, nullptr, nullptr, 0, 1); }
}  // namespace

CPlatformEnvironment::CPlatformEnvironment() {
  init_platform();
  become_thread();
  constexpr bool kFlag = false;
  host_ = announce_channels(scratch_, sys_extra_heap_size_min, kFlag, arguments_);
  wait_for_go(scratch_);
  acknowledge_go(scratch_);
}

int CPlatformEnvironment::BootArg(u32 number, u32* value) const {
  if (number >= host_.argument_count) return -1;
  *value = arguments_[number];
  return 0;
}

void CPlatformEnvironment::Idle() {
  for (;;) {
    const InterruptsOff masked;
    _ksq_platform_wait_for_interrupt();
  }
}
