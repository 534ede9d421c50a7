// The GPU's buffer manager: it hands out a buffer's pages to vertex work and takes them back from pixel work.
#pragma once
#include "gpu/hardware/gpu.h"

// Requests of one buffer. What they change waits for an answer.
union BufferRequest {
  u32 word = 0;
  Bit32<0> is_on;
  Field32<8, 31> slot;
};
using HoldBuffer = WordRegister<0x14448>;  // its state stands still
using BufferHeld = WordRegister<0x14450>;  // bit 0
using SyncBuffer = WordRegister<0x14458>;  // its state is written to the window below
using LoadBuffer = WordRegister<0x14460>;  // and read from there

// Which buffer the selected instance uses.
using VertexBuffer = WordRegister<0x14438>;
using PixelBuffer = WordRegister<0x14440>;

// The state of each slot, 16 bytes in a window of its own. The page list is a ring: free pages are taken at one place and
// returned at another.
constexpr u32 kBufferStateSize = 16;
struct BufferList {
  static constexpr u32 offset = 0;
  u32 word = 0;  // its GPU address without the low 4 bits
};
union BufferListSize {
  static constexpr u32 offset = 4;
  u32 word = 0;
  Field32<0, 21> pages;
  Field32<28, 31> list_high;
};
union BufferTaken {
  static constexpr u32 offset = 8;
  u32 word = 0;
  Field32<0, 21> next;
};
union BufferReturned {
  static constexpr u32 offset = 12;
  u32 word = 0;
  Field32<0, 21> next;
  Bit32<31> is_used_up;  // no page is free
};
