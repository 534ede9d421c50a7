// Reports of the image tests/services/log to the probe (tests/probe.h). For each line, the image reports the line's
// number at number_offset() of the line's writer, and the status of writing the line at status_offset(). The line
// contains the same number, followed by a varying number of letters.
#pragma once
#include "common/types.h"

enum Writer : u32 { kSlowThread, kFastThread, kInterrupt, kWriters };
constexpr u32 status_offset(u32 writer) { return 16 * writer; }
constexpr u32 number_offset(u32 writer) { return 16 * writer + 8; }
// Reported each time the image has waited until the host had read all lines that were written before.
constexpr u32 kDrained = 0x100;
