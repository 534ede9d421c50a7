/*
 * Starts the environment in which the rest of the framework runs, and then answers queries about
 * it. Small initialisers start the kernel, turn the memory behind the image into a heap and give
 * the tree of objects its lock. The constructor creates the managers and the link to the host,
 * completes the start-up handshake and sends the log to a channel. What the host supplies at
 * start-up, kept in `host_` and `arguments_`, provides the extra heap and the boot arguments.
 */
#include "neural/framework/platform/platform_environment.h"

#include <cstdio>

#include "kernel/host/crashlog.h"
#include "kernel/image/link.h"
#include "kernel/image/version.h"
#include "kernel/platform/platform.h"
#include "kernel/threads/thread.h"
#include "neural/framework/memory/heap.h"
#include "neural/framework/memory/host_memory.h"
#include "neural/framework/memory/memory_layout.h"
#include "neural/framework/platform/build_information.h"
#include "neural/framework/platform/console.h"
#include "neural/framework/platform/crash_report.h"

namespace {
constexpr int kChannelTaskPriority = 32, kDebugTaskPriority = 36;
// Limits for the periods of timers, in nanoseconds.
constexpr u32 kMinTimerPeriod = 100, kMaxTimerPeriod = 1'000'000'000;
}  // namespace

CPlatformEnvironment::KernelInitializer::KernelInitializer() {
  constexpr u32 kQuantum = 10000, kThreads = 256, kSemaphoreWaiters = 2048;
  // The crash log comes first, so that it is initialised before any of the checks below can fail.
  KSQ_crashlog_init();
  KSQ_require(KSQ_dev_platform.start());
  _ksq_scheduler_init_quantum(0, kQuantum);
  KSQ_enable_all_interrupts();
  KSQ_enable_fiq(true);
  KSQ_require(KSQ_thread_preallocate_thread_lists(kThreads));
  KSQ_require(KSQ_semaphore_preallocate(kSemaphoreWaiters, 1));
  KSQ_thread_create("System Thread", nullptr, nullptr, nullptr, 0, 1);
}

// The heap fills the space from the end of the image's data up to the shared memory. WireHeap()
// receives the size by address, and the heap is initialised with the value found there afterwards.
CPlatformEnvironment::HeapInitializer::HeapInitializer() {
  const u64 start = link_symbol_value(__ksq_data_end);
  u64 size = sys_shared_base - start;
  void* const heap = CMMU::WireHeap(reinterpret_cast<void*>(start), &size);
  KSQ_require(_zqmHeapInit(heap, size));
}

// Protects the tree of objects with a recursive mutex.
CPlatformEnvironment::TreeLock::TreeLock() {
  // The tree takes plain functions and an untyped pointer. The lambdas capture nothing, so they
  // convert to such functions, and each casts the pointer back to the mutex.
  CObjectTree::Initialize([](void* lock) { zqm_mutex_take(static_cast<_zqm_mutex*>(lock)); },
                          [](void* lock) { zqm_mutex_give(static_cast<_zqm_mutex*>(lock)); }, mutex);
}

CPlatformEnvironment::CPlatformEnvironment(const Options& options)
    : CObject("cobrin", nullptr),
      mmu_("MMUManager", this, options.has_wiring, options.has_mmu_log),
      logger_(print_to_console, std::vsnprintf),
      scratch_("GPIO", this),
      objects(this),
      tasks_("TaskPool", this, kMaxTasks),
      doorbells_("IPIManager", this),
      interrupts_("ISRManager", nullptr, doorbells_),
      clock_("RTOSTimer", nullptr, kMinTimerPeriod, kMaxTimerPeriod, true),
      timer_("GPTimer0", this, kMinTimerPeriod, kMaxTimerPeriod, false),
      link_(RealChannelCreateTarget(this, kChannelTaskPriority, sys_extra_heap_size_min,
                                    options.handshake_flag, arguments_, &host_)),
      shared_memory(channels[kMemoryChannel], this),
      state_machines("FSMMan", this) {
  instance = this;
  infoOutputterDefault = CLogger::Print;
  // Until this assignment `excPrintRtn` is null, and KSQ_platform_crashlog_complete() prints
  // nothing.
  excPrintRtn = CLoggerInterProcessor::ExcPrintInterProcessor;
  wait_for_start_command(scratch_);
  debug_agent_.emplace("DEBUG AGENT", this, kDebugTaskPriority, *ChannelManagerGet("DEBUG"),
                       ChannelIndexGet("DEBUG"));
  // The token writes to the scratch register that the handshake uses, so it must not be created
  // before the start command has been received.
  token_.emplace("IPSynchro", this, true);
  acknowledge_start_command(scratch_);
  logger_.Channel(channels[kTerminalChannel]);
  add_extra_heap();
  Configuration(CLogger::Print, true);
  CLogger::Print("(%s@%s) Kessa Version: %u.%u.%u\n", GetLinkDate(), GetLinkTime(), KSQ_VERSION_MAJOR,
                 KSQ_VERSION_MINOR, KSQ_VERSION_PATCH);
  const auto state = [](bool is_enabled) { return is_enabled ? "enabled" : "disabled"; };
  CLogger::Print("page wiring: %s\n", state(options.has_wiring));
  CLogger::Print("mmu logger : %s\n", state(options.has_mmu_log));
}

// A size of 0 means that the host offers no extra heap. A range outside the host's memory stops
// the image, whereas a null result from WireHeap() is accepted and leaves the heap as it is.
void CPlatformEnvironment::add_extra_heap() {
  u64 size = host_.extra_heap_size;
  if (!size) return;
  if (!is_host_memory(host_.extra_heap, size))
    KSQ_abort("no memory for the heap: %zx", std::size_t{host_.extra_heap});
  if (void* const heap = CMMU::WireHeap(reinterpret_cast<void*>(host_.extra_heap), &size))
    KSQ_require(_zqmHeapAddExtra(heap, size));
}

void CPlatformEnvironment::ChannelMatching(ManagerLookup manager, ChannelIndexLookup index) {
  find_manager_ = manager;
  find_index_ = index;
}

// Numbers start at 0, so with two arguments 0 and 1 are valid. For any other number the result is
// -1 and `*value` is left unchanged.
int CPlatformEnvironment::BootArg(u32 number, u32* value) const {
  if (number >= host_.argument_count) return -1;
  *value = arguments_[number];
  return 0;
}
