// The host's memory in the firmware's address space. host_record() is the only function that turns addresses from the
// host into pointers. Call it each time an address is read from memory that the host can change:
//
//   GpuWorkTarget* const target = host_record(work.target);
//   if (!target) return;
//
// This memory is never cached, even if the host requests it: both sides write to the same cache lines, and writing a
// line back would overwrite what the host has written meanwhile.
#pragma once
#include "gpu/protocol/init_data.h"

void kpqMapMemory(const GpuMemoryMapping& memory);  // stops the image if that is impossible
// Maps and unmaps the memory that the host has added and removed since the last call.
void kpqServiceMapRequests();

bool is_host_memory(u64 address, u64 size);  // whether the whole range is mapped; false if `size` is 0

// Returns null if the record is not completely in the host's memory.
template <typename Record>
[[nodiscard]] Record* host_record(GpuPointer<Record> pointer, u64 count = 1) {
  return is_host_memory(pointer.address, count * sizeof(Record)) ? reinterpret_cast<Record*>(pointer.address)
                                                                 : nullptr;
}
