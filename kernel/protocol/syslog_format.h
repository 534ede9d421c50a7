// The system log's ring of fixed-size entries in shared memory, and the messages of endpoint 2 about it.
#pragma once
#include "common/fields.h"

union SyslogLevel {
  static constexpr u32 kUnusedSlot = ~0u;  // level of an unused slot

  u32 word = kUnusedSlot;
  Field32<0, 2> severity;  // 0 is fatal and never stored in the ring
  Field32<3, 29> facility;
  Bit32<30> do_not_wait;
  Bit32<31> truncated;
};

struct SyslogEntry {
  u32 level;
  u32 reserved;
  char source[24];  // end of the file name, ':' and line number
  // followed by the text, whose size is SyslogNotification::text_size
};
static_assert(sizeof(SyslogEntry) == 32);

constexpr u64 syslog_entry_size(u32 text_size) { return sizeof(SyslogEntry) + text_size; }

// Messages from the coprocessor. It also sends a BufferDescriptorWord (buffer_word.h, types 1 and 2), with which it
// offers its own buffer for the ring or requests one from the host.
//
// The host must answer each kSyslogEntryReady with kSyslogConsumed, without waiting for further entries. The
// coprocessor waits for this when the ring is full and before either side sleeps, and the always-on image also at the
// end of its start.
//
// When the host starts the endpoint again after it has stopped it, the coprocessor repeats the messages that the host
// has not answered: the request for a buffer, or kSyslogEntryReady for all entries that the host has not acknowledged.
enum SyslogType : u32 { kSyslogEntryReady = 5, kSyslogBufferLayout = 8 };

union SyslogNotification {
  u64 word = 0;
  Field64<52, 55> type;
  Field64<0, 31> index;  // for kSyslogEntryReady: the entry that the host can read
  Field64<0, 23> entry_count;
  Field64<24, 47> text_size;
};

// Messages from the host.
enum SyslogCommand : u32 { kSyslogBuffer = 0, kSyslogConsumed = 1, kSetSyslogParameters = 2 };

union SyslogRequest {
  u64 word = 0;
  Field64<54, 55> command;
  Field64<0, 43> address;  // for kSyslogBuffer
  Field64<0, 31> index;    // for kSyslogConsumed: the entry that the host has read
  Field64<0, 2> first_parameter;
  Field64<3, 29> second_parameter;
};
