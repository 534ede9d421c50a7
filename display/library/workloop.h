// The display library's workloops (kit/work/gate.h).
#pragma once
#include "display/protocol/status.h"
#include "kernel/assert.h"
#include "kit/work/gate.h"

namespace GXV {

class Gate : public ::Gate {
 public:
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
