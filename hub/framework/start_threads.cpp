// Creates the thread "init" for the start-up code, and the main run loop, which takes over the stack of "init" when
// this thread is no longer needed.
#include "hub/framework/run_loops/run_loop.h"
#include "hub/framework/startup.h"
#include "kernel/assert.h"
#include "kernel/image/link.h"
#include "kernel/threads/terminator.h"

namespace {
constexpr u32 kInitPriority = 62, kStartupPhase1Priority = 61, kMainPriority = 15;
constexpr u64 kStartupPhase1StackSize = 1024;

struct HMX_startup_block {
  _ksq_thread* init;
  RunLoopEventSource source;
  void (*start)();

  void HMX_phase1_run() {
    HMX_main_runloop.removeEventSource(source);
    start();
    delete this;
  }
};

void adopt_init_stack(_ksq_thread* init) {
  const u64 size = link_symbol_value(__ksq_crt_init_stack_len);
  KSQ_require(_ksq_terminator_once_init());
  HMX_main_runloop.init("main", reinterpret_cast<void*>(link_symbol_value(__ksq_init_stack)), size,
                        kMainPriority);
  HMX_main_runloop.addEventSource(_ksq_terminator_source);
  KSQ_require(_ksq_terminator_enqueue(init));
  KSQ_require(KSQ_thread_join(init));
}

void HMX_phase1(void* argument) {
  HMX_startup_block* const startup = static_cast<HMX_startup_block*>(argument);
  adopt_init_stack(startup->init);
  startup->source.init<&HMX_startup_block::HMX_phase1_run>(startup);
  HMX_main_runloop.addEventSource(startup->source);
  startup->source.signal();
}
}  // namespace

void HMX_start_threads() {
  HMX_startup_block* const startup = new HMX_startup_block{.start = HMX_framework_init};
  startup->init = KSQ_thread_create("init", nullptr, nullptr, nullptr, 0, kInitPriority);
  KSQ_thread_create("phase1", HMX_phase1, startup, nullptr, kStartupPhase1StackSize, kStartupPhase1Priority);
}
