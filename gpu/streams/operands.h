// What commands calculate with.
#pragma once
#include "gpu/streams/stream.h"

// One set for all streams: a command that leaves its instance may find other values when it goes on.
struct StreamRegisters {
  u64 values[2];
  bool condition;
};
extern StreamRegisters kpqStreamRegisters;

// A register, or a value of so many bytes that follows in the stream at `offset`.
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
  u32 end;  // of the command
};
