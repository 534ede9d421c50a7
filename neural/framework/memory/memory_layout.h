// Where the image's memory ends and the host's lies. Both are at the same addresses for firmware and host, but for what the host adds to them all.
#pragma once
#include "common/types.h"

extern "C" {
extern const u64 sys_shared_base, sys_shared_size;  // the window that all memory of the host is in
extern const u32 sys_extra_heap_size_min;           // what we want of it besides our own
}

// Where the host's own map of memory has ours. Only the addresses of our calls are told as the host's.
inline u64 __bsp_physical_base = 0;
inline void bsp_physical_base_set(u64 base) { __bsp_physical_base = base; }
constexpr u64 kOurAddresses = 0x3FFF'FFFF;
inline u64 host_address(u64 ours) { return (ours & kOurAddresses) + __bsp_physical_base; }
inline u64 our_address(u64 hosts) { return hosts - __bsp_physical_base; }
