// Interface of the service "profile". The host gets records of 48 bytes, as answers or through a queue in its own
// memory.
#pragma once
#include "common/types.h"

struct ProfileRecord {
  u32 code;  // number of the profiler in the highest byte
  u32 sequence;
  u64 time;  // in microseconds, like the time of reports
  union {
    u32 words[8];
    u8 bytes[32];
  };
};
static_assert(sizeof(ProfileRecord) == 48);

constexpr u32 kProfilerCount = 14;

enum class ProfileMode : u32 { set, clear, clear_all };
struct ProfileConfiguration {
  u32 profiler, slot;
  ProfileMode mode;
  u32 value;
  u8 unused[36];
};
static_assert(sizeof(ProfileConfiguration) == 52);

enum ProfileProperty : u32 {
  kProfileConfiguration = 208,
  kProfileRecords = 209,
  kProfileSession = 210,  // u32, remaining microseconds of the session; at its end the host gets all records
  kProfileRecordQueue = 212,  // ProfileQueueLocation; reading returns u8, whether there is a queue
  kProfileEnabled = 213,      // written as u32, read as u8; has no effect
  kProfileSequenceNumber = 214,
};

enum ProfileCommand : u32 {
  kForwardToProfiler = 32,
  kProfileReset = 33,
  kProfileEnd = 34,
  kProfileFlush = 35,
  kProfileConfigure = 36,
  kProfileConfigureByText = 37,  // for example "6:1:ff,b:0:1": profiler, slot and value
  kProfileKeepNewest = 38,       // u32 number of records
};

struct ProfileQueueLocation {
  u32 is_enabled, size;
  u64 address;
};
// A queue in the host's memory. Each index has its own cache line, and one slot always stays free. The host sets all
// three fields before it writes kProfileRecordQueue.
struct ProfileRecordQueue {
  u32 read;  // offset of the next record that the host will read, in bytes; written by the host
  u32 unused[15];
  u32 written;  // offset of the next free slot, in bytes; written by the hub
  u32 unused2[15];
  u32 size;  // size of the space for records, in bytes
  u32 unused3[15];
};
static_assert(sizeof(ProfileRecordQueue) == 192);

constexpr u16 kProfileReportType = 243;  // type of the report that announces new records in the host's queue
constexpr u32 kProfileReportCode = 0x800'0003;
