#pragma once
#include "gpu/hardware/gpu.h"

// The registers of the selected instance.
struct PixelContext : WordRegister<0x10210> {};

union PixelKick {
  static constexpr u32 offset = 0x10040;
  u32 word = 0;
  Bit32<0> start;
  Bit32<1> query;  // requests that the GPU report in `busy` whether the work has begun
  Bit32<16> is_querying;
  Field32<17, 18> busy;  // the answer: not 0 if the work has begun
};
union PixelBufferInUse {  // slot of the parameter buffer that the instance's work uses
  static constexpr u32 offset = 0x14440;
  u32 word = 0;
  Field32<0, 7> slot;
  Bit32<16> is_done;
};
using PixelStopRequest = WordRegister<0x16020>;  // writing 1 stops the work
union PixelStatus {
  static constexpr u32 offset = 0x16058;
  u64 word = 0;
  Bit64<0> is_finished;  // also set if the work was stopped
};
union PixelWorkMode {
  static constexpr u32 offset = 0x10038;
  u64 word = 0;
  Bit64<1> has_no_buffer;
  Bit64<4> resumes;  // 1: the work continues from its stored state
  Bit64<16> loads;   // 1: the work begins with the picture that was drawn before
};
using PixelProgressWord = WordRegister<0x15058>;

// Selects whether pixel work returns the memory of vertex work while the pixel work is still running.
union PixelMemoryReturnMode {
  static constexpr u32 offset = 0x14648;
  u32 word = 0;
  Bit32<0> is_on;
};
// Writing 1 returns the memory of the vertex work to the parameter buffer immediately, without any pixel work.
using PixelReturnVertexMemory = WordRegister<0x14688>;
