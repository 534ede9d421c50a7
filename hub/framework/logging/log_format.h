// The packed log: what the always-on processor writes for its host, which has the texts. Host and firmware share a ring:
//
//   ring     PackedLogRing, then `capacity` bytes in which all that follows may wrap around the end
//   batch    PackedLogBatch, then so many entries
//   entry    PackedLogEntry, then a record of `size` bytes
//   record   u32 offset of the format in the image's texts, summary, count, items, the strings of those items
//   item     LogItem, size, value
#pragma once
#include <span>

#include "common/fields.h"

enum PackedLogType : u8 { kLogRecords = 1, kTraceRecords = 2 };

struct [[gnu::packed]] PackedLogRing {
  u8 type, subtype;
  u32 capacity;
};
struct [[gnu::packed]] PackedLogBatch {
  u8 type, subtype;
  u32 entries;
};

union PackedLogEntry {
  static constexpr u32 kSize = 7, kLongestRecord = 511;

  u64 word = 0;
  Field64<0, 2> level;  // never 0, which tells it from what nobody has written yet
  Field64<3, 46> time;  // ticks
  Field64<47, 55> size;
};

enum LogItem : u8 {
  kLogScalar = 0x00,  // 4 or 8 bytes
  kLogLength = 0x10,  // of the next item; only in what callers pass
  kLogString = 0x20,  // u16 offset behind the items, u16 length
  kLogBytes = 0x30,
};
constexpr u8 kHasPointers = 2;  // in the summary
constexpr u32 kLongestLogItem = 255;

// The words of endpoint 8. First the image asks for the ring with a BufferWord, which the host answers with another one.
enum PackedLogRequest : u32 {
  kLogIsWritten = 1,  // by the image: up to where
  kLogIsRead = 2,     // by the host: up to where
  kLogFetch = 3,      // by the host, who wants all that there is
};
union PackedLogWord {
  u64 word = 0;
  Field64<56, 63> request;
  Field64<0, 31> index;
  Field64<32, 51> read_index;  // kLogIsWritten: where to begin
};
