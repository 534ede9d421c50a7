// What the kernel tells its trace (kernel/trace/pulvo.h) about threads and interrupts. The trace is a layer above, but its
// hooks are needed from the lowest one on.
#pragma once
#include "common/types.h"

struct _ksq_thread;

struct Accounting {
  u64 ticks = 0, count = 0;
};
struct AccountingBlock {
  Accounting cpu;
  Accounting masked;  // time with interrupts masked
  u32 context = 0;    // a thread's id, or one of PulvoContext
};

// Who reads the trace: nothing is recorded while _ksq_pulvo_active is 0.
enum PulvoReader : u8 { kReadsAccounts = 1, kReadsTrace = 2 };
extern u8 _ksq_pulvo_active;  // PulvoReader bits

extern u8 _ksq_pulvo_times_interrupts;  // set while the time with masked interrupts is measured
void _ksq_pulvo_interrupt_timing_start(u32 was_enabled);
void _ksq_pulvo_interrupt_timing_stop(u32 enable);

// Record the switch to `next`, then switch to it. Both need interrupts masked.
void _ksq_pulvo_account_and_give_way(const _ksq_thread* next, u64 masks);
void _ksq_pulvo_trace_and_give_way(const _ksq_thread* next, u64 masks);

AccountingBlock* _ksq_pulvo_thread_init();
void _ksq_pulvo_start_up_adopted();  // the start-up context has become the current thread
void _ksq_pulvo_thread_ended(const AccountingBlock* block);  // call before the block is freed
