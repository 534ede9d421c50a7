// Workloops and their gates. What runs through a gate, on whichever thread, is serialised with the workloop's own
// actions; functions that need to be inside have names that end in `_gated`. The thread that holds the gate may enter it
// again.
//
//   const u32 width = workloop.runAction([&] { return width_; });
#pragma once
#include "display/protocol/status.h"
#include "kernel/assert.h"
#include "kernel/threads/workloop.h"

namespace GXV {

class Gate : public KSQ_workloop {
 public:
  template <typename Action>
  auto runAction(Action&& action) {
    const GateGuard inside(*this);
    return action();
  }
  bool inGate() const { return KSQ_workloop_in_gate(this); }

  // Inside the gate, which others may enter meanwhile: afterwards the world is another one. The event is any address that
  // both sides agree on.
  void commandSleep(const void* event) { ignore(_ksq_workloop_sleep(this, event)); }
  bool commandSleep(const void* event, u64 deadline);  // in ticks. False: nobody has woken it until then
  static void commandWakeup(const void* event, bool all = true) { ignore(_ksq_workloop_wakeup(event, !all)); }
};

}  // namespace GXV

class UPWorkloop : public GXV::Gate {
 public:
  void init(const char* name, u64 stack_size, u32 priority) {
    KSQ_require(KSQ_workloop_create(this, name, nullptr, stack_size, priority));
  }
};
