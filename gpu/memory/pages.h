// Pages of others in the firmware's address space, past its cache. What cannot be mapped stops the image.
#pragma once
#include "common/types.h"

void map_pages(u64 address, u64 physical, u64 size, bool is_cacheable);  // what their owner says; only told
void unmap_pages(u64 address, u64 size);
bool is_ours(u64 address);  // where the image lies, and nothing of the host's
