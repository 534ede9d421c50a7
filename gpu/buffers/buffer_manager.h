// What the firmware and the GPU's buffer manager say to each other about a buffer.
#pragma once
#include "gpu/protocol/memory.h"

constexpr u32 kBufferSlots = 128;
// The host can write it too: whatever it says, it is a slot.
inline u32 slot_of(const GpuParameterBuffer& buffer) {
  return static_cast<u32>(buffer.hardware_slot) % kBufferSlots;
}

// Nobody takes or returns pages of a slot while it is held.
void hold_slot(u32 slot);
void let_go(u32 slot);
void load_slot(u32 slot);  // it is held, and its state has changed

void read_out_slot(GpuParameterBuffer& buffer);  // for the last time, when nobody is at it any more
void write_buffer_state(const GpuParameterBuffer& buffer, u32 slot);
