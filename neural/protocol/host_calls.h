// Messages from the firmware to the host on "IO_T2H". The host returns each message after handling it, also while it
// waits for the reply to a command: once the host has left the events of about 300 calls unread, the firmware starts no
// further calls, and commands may remain unanswered until the host reads the events.
#pragma once
#include "common/types.h"

enum HostCallId : u16 {
  CVRB_CMD_CH_ERROR_NOTIFICATION = 0x100,     // never sent
  CVRB_CMD_CH_POWER_CONTROL = 0x101,          // never sent
  CVRB_CMD_CH_SIGNPOST_NOTIFICATION = 0x102,  // a trace point; only sent within a group
  CVRB_CMD_CH_SIGNPOST_NOTIFICATION_GROUP = 0x103,
  CVRB_CMD_CH_RESET_NOTIFICATION = 0x104,
  CVRB_CMD_PROGRAM_EVENT = 0x300,
  CVRB_CMD_USER_EVENT = 0x301,  // never sent
  CVRB_CMD_DBG_EVENT = 0x302,
  CVRB_CMD_BACK_CHANNEL_RPC = 0x7000,
};

struct HostCallHeader {
  u32 token;  // returned unchanged by the host
  u16 id;
  u16 unused;
};

struct ErrorNotification : HostCallHeader {
  u32 stream;
  u32 value[2];  // a 64-bit value
};
static_assert(sizeof(ErrorNotification) == 20);

struct PowerNotification : HostCallHeader {
  u32 unused;
  u32 norm;
};
static_assert(sizeof(PowerNotification) == 16);

struct ResetNotification : HostCallHeader {
  static constexpr u32 kMaxPrograms = 16;
  u32 unused;
  u32 flags;  // bit 0: the reset begins, bit 1: it has ended
  u16 count;
  u16 programs[kMaxPrograms];
  u16 unused2;
};
static_assert(sizeof(ResetNotification) == 52);

enum ProgramEventStatus : u32 {
  kCallStarted = 0,  // the call has entered a queue of the engine, where it may have to wait for others
  kCallDone = 1,
  kCallFailed = 2,
};
struct ProgramEvent : HostCallHeader {
  u64 uuid;
  u32 program, process, procedure;
  ProgramEventStatus status;
};
static_assert(sizeof(ProgramEvent) == 32);

// Sent before a call's last ProgramEvent if the engine has reported debug events of the types 10 to 12 during the call:
// one message for each of these types.
struct DebugEvent : HostCallHeader {
  u64 uuid;
  u32 words[4];  // program, process, procedure, and the first task with an event of this type
  u32 kind;      // the type minus 10
  u32 unused2;
};
static_assert(sizeof(DebugEvent) == 40);

struct TracePoint {
  u32 unused;
  u16 id;
  u16 unused2[3];
  u16 point;  // type and code of the trace point
  u16 unused3;
  u32 values[4];
  u64 time_code;
  u64 microseconds;
};
static_assert(sizeof(TracePoint) == 48);
struct TraceGroup : HostCallHeader {
  static constexpr u32 kMaxPoints = 64;
  u32 unused;
  u32 count;
  TracePoint points[kMaxPoints];
};
static_assert(sizeof(TraceGroup) == 3088);

// Requests an operation on one of the host's files.
struct [[gnu::packed]] FileCall {
  static constexpr u32 kMaxNameLength = 128;
  enum Function : u32 { kInformation = 4, kRead = 5, kWrite = 6 };
  HostCallHeader header;
  u32 one;
  u32 function;
  u8 unused[48];
  u32 argument_count;
  u64 names;  // address of `name` and the fields after it, which do not count towards the message's length
  u64 names_size;
  u64 data;
  u32 length;
  u32 zero;
  u8 unused2[96];
  char name[kMaxNameLength];
  u32 name_length;
  u32 value;  // kRead: offset; kWrite: length; kInformation: the file's length, which the host writes here
  u32 last;   // kRead: length; kWrite: whether to append to the file
};
static_assert(offsetof(FileCall, argument_count) == 64 && offsetof(FileCall, data) == 84);
static_assert(offsetof(FileCall, name) == 196 && offsetof(FileCall, value) == 328 && sizeof(FileCall) == 336);
constexpr u32 kFileCallSize = offsetof(FileCall, name), kFileNamesSize = sizeof(FileCall) - kFileCallSize;
static_assert(kFileNamesSize == 140);
