// Reads what the host has in its memory, piece by piece, where it is not worth to have the memory lent.
#pragma once
#include "common/types.h"

u16 read_host_memory(u8* destination, u64 address, u32 length);  // 0: the host could not
