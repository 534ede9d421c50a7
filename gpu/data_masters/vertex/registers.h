#pragma once
#include "gpu/hardware/gpu.h"

// The following registers belong to the data master's instance that `VertexInstanceSelect` has selected.
struct VertexContext : WordRegister<0x10208> {};

union VertexKick {
  static constexpr u32 offset = 0x10100;
  u32 word = 0;
  Bit32<0> start;
  Bit32<1> query;        // requests that the GPU report in `busy` whether the work has begun
  Field32<16, 18> busy;  // the answer: not 0 if the work has begun
};
union VertexBufferInUse {  // slot of the parameter buffer that the instance's work uses
  static constexpr u32 offset = 0x14438;
  u32 word = 0;
  Field32<0, 7> slot;
  Bit32<16> is_done;
};
using VertexStopRequest = WordRegister<0x14C50>;  // writing 1 stops the work
union VertexStatus {
  static constexpr u32 offset = 0x14C60;
  u32 word = 0;
  Bit32<1> has_stopped;  // the work was stopped before its end
};

// Registers for saving and restoring stopped work.
// Writing 1 saves the work; the GPU then clears the register.
using VertexSaveRequest = WordRegister<0x145F0>;
// Writing 1 restores the work; the GPU then clears the register.
using VertexRestoreRequest = WordRegister<0x145E8>;
using VertexRestoreAddress = WordRegister<0x145F8, u64>;
union VertexWorkBegin {
  static constexpr u32 offset = 0x10168;
  u32 word = 0;
  Field32<12, 13> clears;
};

// Registers for handling a full parameter buffer. The firmware writes 1 to them.
using OutOfMemoryAcknowledge = WordRegister<0x146B8>;
using VertexPauseAcknowledge = WordRegister<0x14CE0>;  // the GPU clears it
using GeometryRenderedFlag = WordRegister<0x14638>;    // the GPU clears it
using MemoryAvailableFlag = WordRegister<0x146A8>;
using VertexResumeRequest = WordRegister<0x14CE8>;
// Continues the work with an empty buffer after a partial render.
using VertexResumeWithEmptyBuffer = WordRegister<0x14CD8>;
