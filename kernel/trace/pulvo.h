// A compact trace of what the core does (threads, interrupts, exceptions, sleep) and per-context time accounting.
#pragma once
#include "common/types.h"

struct Accounting {
  u64 start;  // of the open interval, 0 when closed
  u64 total;  // ticks
  u64 reserved;
  u64 count;
};
struct AccountingBlock {
  Accounting cpu;
  Accounting masked;  // time with interrupts masked
};
static_assert(sizeof(AccountingBlock) == 64);

enum PulvoTransition : u32 {
  kToThread = 1,
  kToException = 2,
  kToInterrupt = 3,
  kToSleep = 4,
  kToLowPower = 5,
};
enum PulvoContext : u32 {
  kLowPowerContext = 252,
  kSleepContext = 253,
  kInterruptContext = 254,
  kExceptionContext = 255
};

// Non-zero while somebody reads the trace or the accounting; nothing is recorded otherwise.
extern u8 _ksq_pulvo_active;
void _ksq_pulvo_account(bool on);

void _ksq_pulvo_transition_context_slow(u32 kind, bool count, bool open);
inline void _ksq_pulvo_transition_context(u32 kind, bool count, bool open) {
  if (_ksq_pulvo_active) [[unlikely]]
    _ksq_pulvo_transition_context_slow(kind, count, open);
}

AccountingBlock* _ksq_pulvo_thread_init();
void KSQ_pulvo_trace_buffer_enable(u32* buffer, u32 words);
void _ksq_pulvo_set_filter_flag(u32 index);
void _ksq_pulvo_flush_pending(u32 interrupt_token);
void _ksq_pulvo_emit(u32 word);
void _ksq_pulvo_emit_varint(u64 value);

// Of a context, or a thread id below 252: consistent totals with the running interval included.
bool _ksq_pulvo_read_accounting(u32 context, bool masked, u64* ticks, u64* count);
u64 KSQ_pulvo_get_ticks(u32 class_number);
u64 KSQ_pulvo_get_time(u32 class_number);
