// From the start-up context to the main run loop. The start-up stack changes hands on the way: first it is that of the
// thread "init", then, behind guard pages, that of the main run loop.
#include "hub/framework/startup.h"
#include "kernel/assert.h"
#include "kernel/boot/link.h"
#include "kernel/memory/vm.h"
#include "kernel/threads/terminator.h"

KSQ_workloop HMX_main_runloop;

namespace {
constexpr u32 kInitPriority = 62, kPhase1Priority = 61, kMainPriority = 15;
constexpr u64 kPhase1Stack = 1024;

struct Startup {
  _ksq_thread* init;
  KSQ_event_source source;
  void (*start)();
};

u32 HMX_phase1_run(void* argument) {
  Startup* const startup = static_cast<Startup*>(argument);
  _ksq_workloop_remove_event_source(&HMX_main_runloop, &startup->source);
  startup->start();
  delete startup;
  return 0;
}

void take_over_stack(_ksq_thread* init) {
  const u64 size = link_value(__ksq_crt_init_stack_len);
  void* const stack = reinterpret_cast<void*>(_ksq_stack_guard_remap(link_value(__ksq_init_stack), size));
  KSQ_require(_ksq_terminator_once_init());
  KSQ_require(KSQ_workloop_create(&HMX_main_runloop, "main", stack, size, kMainPriority));
  KSQ_require(_ksq_workloop_add_event_source(&HMX_main_runloop, &_ksq_terminator_source));
  KSQ_require(_ksq_terminator_enqueue(init));
  KSQ_require(KSQ_thread_join(init));
}

void HMX_phase1(void* argument) {
  Startup* const startup = static_cast<Startup*>(argument);
  take_over_stack(startup->init);
  _ksq_event_source_init(&startup->source, HMX_phase1_run, startup);
  KSQ_require(_ksq_workloop_add_event_source(&HMX_main_runloop, &startup->source));
  KSQ_require(_ksq_event_source_signal(&startup->source));
}
}  // namespace

void HMX_start_threads() {
  Startup* const startup = new Startup{.start = HMX_framework_init};
  startup->init = KSQ_thread_create("init", nullptr, nullptr, nullptr, 0, kInitPriority);
  KSQ_thread_create("phase1", HMX_phase1, startup, nullptr, kPhase1Stack, kPhase1Priority);
}
