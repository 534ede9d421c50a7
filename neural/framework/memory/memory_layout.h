// Where the image's memory ends and the host's lies. Both are at the same addresses for firmware and host.
#pragma once
#include "common/types.h"

extern "C" {
extern const u64 sys_shared_base, sys_shared_size;  // the window that all memory of the host is in
extern const u32 sys_extra_heap_size_min;           // what we want of it besides our own
}
