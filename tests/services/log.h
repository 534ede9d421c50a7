// The image tests/services/log writes numbered lines to the log, and tells the probe (tests/probe.h) about each of
// them: the line's number at number_offset(), and whether it could be written at status_offset(). Each writer has its
// own offsets. The text of a line is its number, followed by some letters.
#pragma once
#include "common/types.h"

enum Writer : u32 { kSlowThread, kFastThread, kInterrupt, kWriters };
constexpr u32 status_offset(u32 writer) { return 16 * writer; }
constexpr u32 number_offset(u32 writer) { return 16 * writer + 8; }
// Reported each time the image has waited until the host had read all lines that were written before.
constexpr u32 kDrained = 0x100;
