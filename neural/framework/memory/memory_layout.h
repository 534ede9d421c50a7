// The location of the host's memory, and the conversion of its addresses: the host adds an offset to the firmware's
// addresses.
#pragma once
#include "common/types.h"

extern "C" {
// The address range that contains all of the host's memory.
extern const u64 sys_shared_base, sys_shared_size;
extern const u32 sys_extra_heap_size_min;  // minimum size of the additional heap that the firmware requests
}

// The host's address of the shared memory minus the firmware's. Only the addresses of the firmware's own requests are
// converted to the host's; in all other messages, both sides use the firmware's addresses.
inline u64 __bsp_physical_base = 0;
inline void bsp_physical_base_set(u64 base) { __bsp_physical_base = base; }
constexpr u64 kFirmwareAddressMask = 0x3FFF'FFFF;
inline u64 host_address(u64 address) { return (address & kFirmwareAddressMask) + __bsp_physical_base; }
inline u64 firmware_address(u64 address) { return address - __bsp_physical_base; }
