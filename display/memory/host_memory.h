// Copies data from the host's memory, piece by piece. Used where mapping the memory is not worthwhile.
#pragma once
#include "common/types.h"

u16 read_host_memory(u8* destination, u64 address, u32 length);  // returns 0 if the host can't read it
