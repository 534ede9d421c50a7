#include "neural/framework/platform/platform_environment.h"

#include "kernel/exceptions/wait.h"
#include "kernel/host/crashlog.h"
#include "kernel/power/platform.h"
#include "kernel/threads/thread.h"
#include "neural/framework/memory/heap.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/memory/memory_layout.h"

namespace {
ChannelRow* lay_out_channels(u64 memory) {
  u32 channels;
  if (!keep_host_memory(memory, ChannelTableSizeGet(&channels)))
    KSQ_abort("no memory for the channels: %zx", std::size_t{memory});
  return ChannelTableCreate(memory);
}
}  // namespace

CPlatformEnvironment::Kernel::Kernel() {
  constexpr u32 kQuantum = 10000, kThreads = 256, kSemaphoreWaiters = 2048;
  KSQ_crashlog_init();
  KSQ_require(KSQ_dev_platform.start());
  _ksq_scheduler_init_quantum(0, kQuantum);
  KSQ_enable_all_interrupts();
  KSQ_enable_fiq(true);
  KSQ_require(KSQ_thread_preallocate_thread_lists(kThreads));
  KSQ_require(KSQ_semaphore_preallocate(kSemaphoreWaiters, 1));
  KSQ_thread_create("System Thread", nullptr, nullptr, nullptr, 0, 1);
  framework_heap_init();
}

CPlatformEnvironment::CPlatformEnvironment()
    : CObject("cobrin", nullptr),
      host_(ask_host(scratch_, sys_extra_heap_size_min, arguments_)),
      table_(lay_out_channels(host_.channel_table)),
      channels(table_, this),
      shared_memory(channels[kMemoryChannel], this) {
  hand_over_channels(scratch_, table_);
  wait_for_go(scratch_);
  logger_.emplace(channels[kTerminalChannel], shared_memory);
  if (host_.extra_heap_size) framework_heap_add(host_.extra_heap, host_.extra_heap_size);
  Configuration(CLogger::Print);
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
