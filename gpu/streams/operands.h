// The registers and operands of stream commands.
#pragma once
#include "gpu/streams/stream.h"

// All streams share these registers. A command that waits for the GPU may find different values when it continues.
struct StreamRegisters {
  u64 values[2];
  bool condition;
};
extern StreamRegisters kpqStreamRegisters;

// An operand: a register, or a value of `size` bytes that follows in the stream at `offset`.
struct Operand {
  Operand(const Stream& stream, u32 selector, u32 offset, u32 size) : end(offset) {
    if (selector != kImmediate) {
      value = kpqStreamRegisters.values[selector & 1];
      return;
    }
    value = size == sizeof(u64) ? stream.command<u64>(offset) : stream.command<u32>(offset);
    end += size;
  }

  u64 value;
  u32 end;  // end of the operand, as an offset in the command
};
