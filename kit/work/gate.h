// A kernel workloop and its gate. What runs through the gate, on whichever thread, is serialised with the workloop's own
// actions; functions that need to be inside have names that end in `_gated`. The thread that holds the gate may enter it
// again.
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
