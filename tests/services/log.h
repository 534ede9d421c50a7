// What tests/services/log tells the probe: the status of each line that it has written, at the offset of the writer.
// The line itself says the same number, and then as many letters as its writer likes.
#pragma once
#include "common/types.h"

enum Writer : u32 { kSlowThread, kFastThread, kInterrupt, kWriters };
constexpr u32 status_offset(u32 writer) { return 16 * writer; }
constexpr u32 number_offset(u32 writer) { return 16 * writer + 8; }
constexpr u32 kDrained = 0x100;  // the host has consumed all that was written until shortly before
