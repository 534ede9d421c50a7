// The firmware's access to the GPU's buffer manager: holds a buffer's slot, and loads or reads its state.
#pragma once
#include "gpu/protocol/memory.h"

constexpr u32 kBufferSlotCount = 128;
// The host can change the slot's number at any time, so it is limited to valid slots.
inline u32 slot_of(const GpuParameterBuffer& buffer) {
  return static_cast<u32>(buffer.hardware_slot) % kBufferSlotCount;
}

// While a slot is held, the GPU neither takes pages from its buffer nor returns any.
void hold_buffer_slot(u32 slot);
void release_slot_hold(u32 slot);
void load_buffer_slot(u32 slot);  // makes the GPU read the slot's new state; the slot must be held

// Reads the slot's final state, once no work uses the buffer any more.
void save_buffer_slot_state(GpuParameterBuffer& buffer);
void write_buffer_state(const GpuParameterBuffer& buffer, u32 slot);
