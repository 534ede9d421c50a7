// Statistics of a call, in a buffer that the host provides with the call.
#pragma once
#include "common/types.h"

struct CallStatistics {
  static constexpr u16 kVersion = 0x0101;
  u16 version;
  u16 unused;
  u32 program, process, procedure;
  u64 uuid;
  u32 priority;  // priority of the call
  u32 one;
  u32 events, events_size;  // offset of the debug events, and their size: the rest of the buffer
};
static_assert(sizeof(CallStatistics) == 40);

struct DebugEventArea {
  u32 capacity;  // number of records
  u32 seen, recorded;
};
static_assert(sizeof(DebugEventArea) == 12);

struct DebugEventRecord {
  u32 task, network;
  u32 type;  // bits 0-3: `type` of the EngineEvent; bits 16-19: its `previous_queue`
  u32 time[2];
};
static_assert(sizeof(DebugEventRecord) == 20);

constexpr u64 kMinStatisticsSize = sizeof(CallStatistics) + sizeof(DebugEventArea);
// Returns how many records fit into a statistics buffer of `size` bytes, which must be at least kMinStatisticsSize.
constexpr u32 debug_event_capacity(u64 size) {
  return static_cast<u32>((size - kMinStatisticsSize) / sizeof(DebugEventRecord));
}
