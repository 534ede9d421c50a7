// Selects which interrupts of the display's hardware reach this coprocessor. The registers can lose their content with
// the coprocessor's power, so the selection is also stored here.
#pragma once
#include "kernel/devices/window.h"
#include "kernel/scheduler/lock.h"

constexpr u32 kInterruptGroupStride = 8;  // distance between the registers of two groups
union RouteMask {
  static constexpr u64 offset = 4;
  u32 word = 0;
};

class InterruptRoutes {
 public:
  // Selects or deselects the interrupts in `mask`. The threads of the pipe and of the panel's link use the same group,
  // at any time. `group` is from 2 to 7.
  void set(Registers registers, u32 group, u32 mask, bool on);
  void restore(Registers registers);  // selects interrupts again whose selection was lost

 private:
  _ksq_lock lock_;
  u32 masks_[8] = {};  // by group; protected by `lock_`
};
