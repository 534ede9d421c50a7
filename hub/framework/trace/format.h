// Format of the thread trace for the host: records in the packed log (hub/framework/logging/log_format.h).
#pragma once
#include "common/types.h"

// Messages of the host on endpoint 10, which stop and start the trace.
enum TraceRequest : u64 { kTraceOff = 0, kTraceOn = 1 };

enum TraceRecordType : u32 { kTraceWordsRecord = 0, kTraceThreadRecord = 1, kTraceHeaderRecord = 2 };

struct [[gnu::packed]] TraceWordRecord {
  static constexpr u32 kMaxWords = 32;

  u64 sequence;
  u32 type = kTraceWordsRecord;
  u32 was_full = 0;  // 1: the buffer was full, so words before this record may be lost
  u32 count = 0;
  u32 words[kMaxWords] = {};
};

struct [[gnu::packed]] TracedThread {
  u64 sequence;
  u32 type = kTraceThreadRecord;
  u64 id, waits_for;
  u8 state, base_priority, priority, flags;
  char name[32];
};
static_assert(sizeof(TracedThread) == 64);

struct [[gnu::packed]] TraceHeader {
  u64 sequence;
  u32 type = kTraceHeaderRecord;
  u32 version = 1;
  u8 uuid[16];  // UUID of the image
  char kernel[64], client[64];
};
static_assert(sizeof(TraceHeader) == 160);
