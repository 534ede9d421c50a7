// The packed log: the always-on processor writes records without their texts, which only the host has. Host and
// firmware share a ring:
//
//   ring     PackedLogRing, then `capacity` bytes; everything below may wrap around the end
//   batch    PackedLogBatch, then its entries
//   entry    PackedLogEntry, then a record of `size` bytes
//   record   u32 offset of the format in the image's texts, u8 flags, u8 number of items, items, strings of those items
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
  static constexpr u32 kSize = 7, kMaxRecordSize = 511;

  u64 word = 0;
  Field64<0, 2> level;  // never 0, so that an unwritten entry can be recognized
  Field64<3, 46> time;  // in ticks
  Field64<47, 55> size;
};

enum LogItem : u8 {
  kLogScalar = 0x00,  // 4 or 8 bytes
  kLogLength = 0x10,  // length of the string or data in the next item; not written into records
  kLogString = 0x20,  // u16 offset from the end of the items, u16 length
  kLogBytes = 0x30,
};
// Flag in a log call's arguments: some items contain the address of a string or of data.
constexpr u8 kHasPointersFlag = 2;
constexpr u32 kMaxLogItemSize = 255;

// Messages on endpoint 8. First the image requests memory for the ring with a BufferDescriptorWord, which the host
// answers with another BufferDescriptorWord. The image announces no records while the host sleeps, nor in the first 30
// seconds after its start, unless the host sleeps and wakes earlier. When the host starts the endpoint again after it
// has stopped it, the image repeats the message that the host has not answered.
enum PackedLogRequest : u32 {
  kLogWritten = 1,     // sent by the image: PackedLogWord::index is the end of the written entries
  kLogRead = 2,        // sent by the host: PackedLogWord::index is the end of the read entries
  kLogRequestAll = 3,  // sent by the host: requests all records
};
union PackedLogWord {
  u64 word = 0;
  Field64<56, 63> request;
  Field64<0, 31> index;
  Field64<32, 51> read_index;  // index at which the host has to start reading; only used by kLogWritten
};
