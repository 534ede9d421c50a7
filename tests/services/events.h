// The image tests/services/events records events for the host, and tells the probe (tests/probe.h) about each of them:
// it writes the event's number to the probe's register at recorded_offset(), or at lost_offset() if the event could not
// be recorded. Each writer has its own registers. The event contains the writer in its ID and the number in its
// arguments.
#pragma once
#include "common/types.h"

enum Writer : u32 { kSlowThread, kFastThread, kInterrupt, kWriters };
constexpr u32 event_id(u32 writer) { return 0x2100'0000 | writer << 16; }
constexpr u32 lost_offset(u32 writer) { return 16 * writer; }
constexpr u32 recorded_offset(u32 writer) { return 16 * writer + 8; }
constexpr u32 kCapacity = 450;
