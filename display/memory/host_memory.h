// Copies data from the host's memory, which the host reads and sends in pieces. Used where mapping the memory is not
// worthwhile.
#pragma once
#include "common/types.h"

// Returns 0 if the host can't read its memory at `address`.
u16 read_host_memory(u8* destination, u64 address, u32 length);
