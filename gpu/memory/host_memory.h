// The host's memory in the firmware's address space. Addresses that the host writes down anywhere become pointers here
// and nowhere else, each time that they are read where the host can change them:
//
//   GpuTarget* const target = host_record(work.target);
//   if (!target) return;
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

// What the host has written there since the firmware last looked becomes visible, and the reverse. Nothing else does it
// for memory that the host has given as cacheable.
void refresh(const void* record, u64 size);
template <typename Record>
void refresh(const Record* record) {
  refresh(record, sizeof *record);
}
// Entries of a ring from one index to another, which may lie before it.
template <typename Record>
void refresh_ring(const Record* entries, u32 size, u32 from, u32 to) {
  if (to < from) {
    refresh(entries + from, (size - from) * sizeof *entries);
    from = 0;
  }
  if (to != from) refresh(entries + from, (to - from) * sizeof *entries);
}
