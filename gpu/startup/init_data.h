// The memory that the host shares with the firmware.
#pragma once
#include "gpu/protocol/init_data.h"

extern GpuInitData kpqInitData;  // a copy of the host's
extern GpuSharedTable* kpqSharedTable;
extern GpuStateArea* kpqStateArea;
extern GpuMapRequests* kpqMapRequestBlock;

void kpqInitDataFromHost();  // waits for the host's message; whatever is wrong with it stops the image

// Whether a record that the host names can be one of its own: the image itself lies in the lower half of all addresses.
template <typename Record>
bool is_shared(GpuPointer<Record> pointer, u64 count = 1) {
  return pointer.address >> 63 && -pointer.address / sizeof(Record) >= count;
}
