// The latest messages of a route in both directions, for the crash log.
#pragma once
#include "kernel/protocol/crashlog_format.h"

struct MessageLog {
  u32 capacity;
  u32 total;  // number of messages so far; the next entry is total % capacity
  MessageLogEntry entries[];
};

MessageLog* _ksq_mbi_log_allocate(u32 capacity);  // returns null if there is no memory
void _ksq_mbi_log_append(MessageLog& log, u32 direction, u64 payload, u32 endpoint);
inline void _ksq_mbi_log_record(MessageLog* log, u32 direction, u64 payload, u32 endpoint) {
  if (log) _ksq_mbi_log_append(*log, direction, payload, endpoint);
}

// Writes the crash log section of a route: the state of its mailboxes, and its log from the oldest message.
u32 _ksq_mbi_crashlog_handler(void* route_index, u8* output, u32 capacity);
