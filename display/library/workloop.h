// Workloops of the display library (kit/work/gate.h)
#pragma once
#include "display/protocol/status.h"
#include "kernel/assert.h"
#include "kit/work/gate.h"

namespace GXV {

class Gate : public ::Gate {
 public:
  // Sleeps inside the gate. Meanwhile others may enter the gate and change the state. The event is any address that
  // both sides use.
  void commandSleep(const void* event) { ignore(_ksq_workloop_sleep(this, event)); }
  // Sleeps until the event occurs. Returns false if the deadline (in ticks) has passed before.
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
