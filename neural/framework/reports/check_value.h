// A checksum over a few words of a buffer, to detect changes at low cost.
#pragma once
#include "common/types.h"

// Covers `count` words at intervals of `step`. Reduces `count` if the buffer has fewer.
u32 CRC16Light(const u32* words, u64 length, u64& count, u32 step);
