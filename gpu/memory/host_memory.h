// The host's memory in the firmware's address space. Addresses that the host writes down anywhere become pointers here
// and nowhere else, each time that they are read where the host can change them:
//
//   GpuTarget* const target = host_record(work.target);
//   if (!target) return;
//
// None of it goes through the firmware's cache, whatever the host says of it: both sides write next to each other, and a
// line that is written back would undo what the other one has written in between.
#pragma once
#include "gpu/protocol/init_data.h"

void kpqMapMemory(const GpuMemory& memory);  // or the image stops
void kpqServiceMapRequests();  // brings it up to date with what the host has given and taken since the start

bool is_host_memory(u64 address, u64 size);  // all of it, and mapped; not of size 0

// Null: not there.
template <typename Record>
[[nodiscard]] Record* host_record(GpuPointer<Record> pointer, u64 count = 1) {
  return is_host_memory(pointer.address, count * sizeof(Record)) ? reinterpret_cast<Record*>(pointer.address)
                                                                 : nullptr;
}
