// Reports of the image tests/services/events to the probe (tests/probe.h). The image reports the number of each event
// at recorded_offset() of the event's writer, or at lost_offset() if the event could not be recorded. The event itself
// has the writer in its ID and the number in its arguments.
#pragma once
#include "common/types.h"

enum Writer : u32 { kSlowThread, kFastThread, kInterrupt, kWriters };
constexpr u32 event_id(u32 writer) { return 0x2100'0000 | writer << 16; }
constexpr u32 lost_offset(u32 writer) { return 16 * writer; }
constexpr u32 recorded_offset(u32 writer) { return 16 * writer + 8; }
constexpr u32 kCapacity = 450;
