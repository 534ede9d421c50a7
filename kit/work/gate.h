// A workloop of the kernel and its gate. Code that runs in the gate, on any thread, never overlaps with the workloop's
// own actions. Functions that must be called inside the gate have names that end in "_gated". The thread that holds the
// gate may enter it again.
//
//   const u32 width = workloop.runAction([&] { return width_; });
#pragma once
#include "kernel/threads/workloop.h"

class Gate : public KSQ_workloop {
 public:
  template <typename Action>
  auto runAction(Action&& action) {
    const GateGuard inside(*this);
    return action();
  }
  bool inGate() const { return KSQ_workloop_in_gate(this); }
};
