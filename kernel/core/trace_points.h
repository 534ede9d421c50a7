// Notifies the kernel's trace (kernel/trace/pulvo.h) of thread switches and interrupts. The trace belongs to a higher
// layer, but even the lowest layers call these hooks.
#pragma once
#include "common/types.h"

struct _ksq_thread;

struct TimeAccount {
  u64 ticks = 0, count = 0;
};
struct ContextRunTimes {
  TimeAccount cpu;
  TimeAccount masked;  // time with interrupts masked
  u32 context = 0;     // id of a thread, or a PulvoContext
};

// The users of the trace. Nothing is recorded while _ksq_pulvo_active is 0.
enum PulvoActivity : u8 { kCpuTimeAccountingActive = 1, kTracingActive = 2 };
extern u8 _ksq_pulvo_active;  // a combination of PulvoActivity bits

extern u8 _ksq_pulvo_times_interrupts;  // set while the time with masked interrupts is measured
void _ksq_pulvo_interrupt_timing_start(u32 was_enabled);
void _ksq_pulvo_interrupt_timing_stop(u32 enable);

// Record the switch to `next`, then switch to it. Interrupts must be masked.
void _ksq_pulvo_account_and_switch(const _ksq_thread* next, u64 masks);
void _ksq_pulvo_trace_and_switch(const _ksq_thread* next, u64 masks);

// Counts the time until the next interrupt as sleep instead of charging it to the running thread. Only called while
// _ksq_pulvo_active is set. Interrupts must be masked.
void _ksq_pulvo_begin_wait();

ContextRunTimes* _ksq_pulvo_thread_init();
void _ksq_pulvo_start_up_adopted();  // called when the start-up context has become the current thread
void _ksq_pulvo_thread_ended(const ContextRunTimes* block);  // must be called before the block is freed
