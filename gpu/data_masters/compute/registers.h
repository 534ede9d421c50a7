#pragma once
#include "gpu/hardware/gpu.h"

struct ComputeContext : WordRegister<0x10200> {};
using ComputeKick = WordRegister<0x10180>;  // writing 1 starts the work
// Writing 1 resumes stopped work; the GPU clears the register.
using ComputeResumeRequest = WordRegister<0x10188>;
using ComputeStopRequest = WordRegister<0x14038>;  // writing 1 stops the work
union ComputeStatus {
  static constexpr u32 offset = 0x14040;
  u32 word = 0;
  Bit32<1> has_stopped;  // the work was stopped before its end
};
union ComputeTimeSlice {
  static constexpr u32 offset = 0x11F00;
  u32 word = 0;
  Bit32<5> is_over;
};
