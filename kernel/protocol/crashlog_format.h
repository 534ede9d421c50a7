// Format of the crash log: a header, tagged sections on 16-byte boundaries, and a copy of the final header at the end.
#pragma once
#include "common/fields.h"

union CrashLogKind {
  u32 word = 0;
  Field32<0, 7> type;  // ExceptionType or KSQ_crash_type
  Bit32<8> being_written;
  Bit32<9> nested;  // another crash occurred while this one was written
  Bit32<11> truncated;
};

struct CrashLogHeader {
  static constexpr u32 kMagic = 'CLHE', kVersion = 0x301;
  static constexpr u32 kWritingInProgress = ~0u;

  u32 magic;
  u32 version;
  u32 length;  // size of the log so far, including this header; finally also includes the copy at the end
  u32 kind;    // CrashLogKind
  u64 nested_pc;
  u32 nested_type;
  u32 progress;  // kWritingInProgress while the log is being written, then 0
};
static_assert(sizeof(CrashLogHeader) == 32);

struct CrashLogSection {
  static constexpr u32 kAlignment = 16;

  u32 tag;
  u32 reserved;  // keeps the buffer's previous content
  u32 flags;
  u32 length;  // includes this header and padding
};
static_assert(sizeof(CrashLogSection) == 16);

constexpr u8 kCrashBufferFillByte = 0xEF;
constexpr u32 kMinCrashBufferSize = 1024;

// The cause of a crash: an unhandled exception (ExceptionType), or another cause (KSQ_crash_type).
enum ExceptionType : u32 {
  kUndefinedInstruction = 1,
  kSupervisorCall = 2,
  kInstructionAbort = 3,
  kDataAbort = 4,
  kOtherException = 9,
  kAsynchronousAbort = 10,
  kFloatingPointException = 11,
};

enum KSQ_crash_type : u32 {
  KSQ_CRASH_ABORT = 32,
  KSQ_CRASH_FATAL = 33,
  KSQ_CRASH_MESSAGE_LOG_STOP = 34,  // requested by the host; the image stops
  KSQ_CRASH_MESSAGE_LOG = 64,       // requested by the host; the image continues
};
constexpr bool crash_stops_image(u32 type) { return type >= 1 && type <= 63; }

// The reason why the image stopped, stored in its variable _ksq_stop_code; 0 while it is running.
enum KSQ_stop_code : u32 {
  KSQ_STOP_MAIN_RETURNED = 2,
  KSQ_STOP_EXCEPTION = 3,
  KSQ_STOP_ABORT = 4,
  KSQ_STOP_FATAL = 6,  // also used if the host requests a log with KSQ_CRASH_MESSAGE_LOG_STOP
};

// Messages of endpoint 1. The coprocessor sends a BufferDescriptorWord (buffer_word.h)
// - with address 0, to request memory for the log; the host answers with another BufferDescriptorWord,
// - or at its start and after some sleeps, to announce its own memory for the log; the host need not answer,
// - and whenever it has written a log, with the log's address and size.
//
// The memory contains a log if it begins with CrashLogHeader::kMagic. After a sleep, this may be a log that the host
// has already read. crash_stops_image(), called with CrashLogKind::type, returns whether the image has stopped.
//
// The host sends KSQ_CRASH_MESSAGE_LOG or KSQ_CRASH_MESSAGE_LOG_STOP to request a log, and this word to clear the log.
constexpr u64 kClearCrashLogMessage = 0x10000;

// Sections written by the kernel, and their contents in order.
enum CrashLogTag : u32 {
  kCrashMessage = 'Cstr',    // u32 with the value 1, text
  kCrashVersion = 'Cver',    // UUID of the image (16 bytes), text
  kCrashTime = 'Ctim',       // u64 ticks
  kCrashRegisters = 'Crg8',  // CrashRegisters, _ksq_thread_context
  kCrashCallStack = 'Ccst',  // CrashCallStack, u64 return addresses
  // CrashMailbox, MessageLogEntry...; one section for each mailbox route to the host or a coprocessor.
  kCrashMailbox = 'Cmbx',
  kCrashMemoryMap = 'Ccdp',      // CrashMapping...
  kCrashPowerCounters = 'Csta',  // CrashPowerCounters
  kCrashThreads = 'Cksq',        // repeated: CrashLogThread and its u64 return addresses
  kCrashSequencer = 'Cscm',      // CrashLogSequencer; one section per sequencer
};

struct CrashRegisters {
  static constexpr u32 kNoExceptionFrameFlag = 1 << 16;  // flag in `type`: there is no register frame

  u32 type;
  u32 frame_length;
};

struct CrashCallStack {
  static constexpr u32 kNoThread = ~0u;
  static constexpr u32 kThreadCrashFlags = 0x8000'0000, kHandlerCrashFlags = 0xC000'0000;

  u32 thread;
  u32 flags;
};

struct CrashMailbox {
  // Flags in `state`. kOutboxOffFlag is only set if there is a host side.
  static constexpr u32 kInboxOffFlag = 1, kOutboxOffFlag = 2, kNoHostSideFlag = 4;

  u32 inbox_status;
  u32 inbox_mask;
  u32 outbox_status;
  u32 outbox_host_mask;
  u32 state;
  u32 reserved;
  u32 route;
};
static_assert(sizeof(CrashMailbox) == 28);

struct [[gnu::packed, gnu::aligned(4)]] MessageLogEntry {
  u64 endpoint;
  u64 payload;
  u64 time;  // in ticks; the low 2 bits contain the direction
};
static_assert(sizeof(MessageLogEntry) == 24);
enum MessageDirection : u32 { kMessageSent = 0, kMessageReceived = 1 };
constexpr u64 kMessageDirectionMask = 3;

struct [[gnu::packed, gnu::aligned(4)]] CrashMapping {
  u64 virtual_address;
  u64 physical_address;
  u32 length;
};
static_assert(sizeof(CrashMapping) == 20);

// The counts are those of the report channels "Sleep count" and "Wake count" (ioreport_format.h).
struct [[gnu::packed]] CrashPowerCounters {
  u64 sleeps;
  u64 wakes;
  u8 duty_cycle;  // percentage of time awake
};
static_assert(sizeof(CrashPowerCounters) == 17);

struct CrashLogSequencer {
  u64 address;  // in the coprocessor's memory
  u32 block, halted;
  u64 error;
  u32 results, finished;  // event registers, each with two bits for each channel
  u32 active;             // number of the channel that is running; bit 31 is set if there is one
  u32 users;
};
static_assert(sizeof(CrashLogSequencer) == 40);

struct CrashLogThread {
  static constexpr u32 kCurrentThreadFlag = 1u << 31;  // flag in the id

  u32 id;
  u32 base_priority;
  u32 priority;
  u32 state;  // KSQ_thread_state
  u64 wait_object;
  u64 stack_size;
  u64 stack_used;
  u32 call_count;
  char name[28];
};
static_assert(sizeof(CrashLogThread) == 72);
