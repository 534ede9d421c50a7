// Maps memory that does not belong to the image into its address space, uncached. Both functions stop the image if they
// fail.
#pragma once
#include "common/types.h"

// is_cacheable: the host's request, which is only logged.
void map_pages(u64 address, u64 physical, u64 size, bool is_cacheable);
void unmap_pages(u64 address, u64 size);
// Returns whether the address is in the image's own range, which never contains host memory.
bool is_firmware_address(u64 address);
