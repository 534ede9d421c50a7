// The image tests/services/events reports each event that it records to the probe (tests/probe.h). It writes the
// event's number to the probe's register at recorded_offset(), or at lost_offset() if the event could not be recorded;
// each writer has its own registers. The event itself has the writer in its ID and the number in its arguments.
#pragma once
#include "common/types.h"

enum Writer : u32 { kSlowThread, kFastThread, kInterrupt, kWriters };
constexpr u32 event_id(u32 writer) { return 0x2100'0000 | writer << 16; }
constexpr u32 lost_offset(u32 writer) { return 16 * writer; }
constexpr u32 recorded_offset(u32 writer) { return 16 * writer + 8; }
constexpr u32 kCapacity = 450;
