// Workloops of the display library. They extend those of the kit (kit/work/gate.h).
#pragma once
#include "display/protocol/status.h"
#include "kernel/assert.h"
#include "kit/work/gate.h"

namespace GXV {

class Gate : public ::Gate {
 public:
  // Releases the gate and sleeps until `commandWakeup` is called with the same event, which can be any address. Other
  // threads may change the protected state meanwhile.
  void commandSleep(const void* event) { ignore(_ksq_workloop_sleep(this, event)); }
  // Sleeps like the other overload, but returns false if the deadline (in ticks) passes first.
  bool commandSleep(const void* event, u64 deadline);
  static void commandWakeup(const void* event, bool all = true) { ignore(_ksq_workloop_wakeup(event, !all)); }
};

}  // namespace GXV

class UPWorkloop : public GXV::Gate {
 public:
  void init(const char* name, u64 stack_size, u32 priority) {
    KSQ_require(KSQ_workloop_create(this, name, nullptr, stack_size, priority));
  }
};
