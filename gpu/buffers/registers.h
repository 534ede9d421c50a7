// The GPU's buffer manager: it allocates a buffer's pages for vertex work, and frees them after pixel work.
#pragma once
#include "gpu/hardware/gpu.h"

// A request for one buffer slot. For BufferSlotHoldRequest, BufferSlotStoreRequest and BufferSlotLoadRequest, wait
// until the GPU has answered.
union BufferRequest {
  u32 word = 0;
  Bit32<0> is_on;
  Field32<8, 31> slot;
};
using BufferSlotHoldRequest = WordRegister<0x14448>;  // keeps the slot's state from changing
using BufferSlotHoldStatus = WordRegister<0x14450>;   // bit 0: the slot is held
// Writes the slot's state to the window of slot states (see kBufferStateSize).
using BufferSlotStoreRequest = WordRegister<0x14458>;
using BufferSlotLoadRequest = WordRegister<0x14460>;  // reads the slot's state from the window of slot states

// The buffer slot for the data master's instance that VertexInstanceSelect or PixelInstanceSelect has selected.
using VertexBufferSlot = WordRegister<0x14438>;
using PixelBufferSlot = WordRegister<0x14440>;

// The state of a buffer's slot consists of 16 bytes in a separate register window. The buffer's page list is a ring:
// the GPU takes free pages at one index and returns used pages at another.
constexpr u32 kBufferStateSize = 16;
struct BufferList {
  static constexpr u32 offset = 0;
  u32 word = 0;  // GPU address of the page list without its low 4 bits
};
union BufferListSize {
  static constexpr u32 offset = 4;
  u32 word = 0;
  Field32<0, 21> pages;
  Field32<28, 31> list_high;
};
union BufferTakeIndex {
  static constexpr u32 offset = 8;
  u32 word = 0;
  Field32<0, 21> next;
};
union BufferReturnIndex {
  static constexpr u32 offset = 12;
  u32 word = 0;
  Field32<0, 21> next;
  Bit32<31> is_used_up;  // no page is free
};
