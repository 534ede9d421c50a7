// Time, and delayed function calls. Durations are in microseconds, deadlines in ticks of the timebase.
#pragma once
#include "kernel/status.h"

struct KSQ_dev_handle;

struct _ksq_timer_call {
  _ksq_timer_call* next = nullptr;  // null if the call is not armed
  _ksq_timer_call* previous = nullptr;
  u64 deadline = 0;
  u64 period = 0;                     // 0: called once
  void (*callback)(void*) = nullptr;  // called in interrupt context
  void* argument = nullptr;
  // Does not wake an idle core; the call waits until the core wakes up for another reason.
  bool is_deferrable = false;
};

constexpr u32 KSQ_WAIT_FOREVER = 0xFFFFFFFF;  // timeout of the mailbox functions

u64 _ksq_timebase_now();  // in ticks
u64 _ksq_timer_ticks_to_us(u64 ticks);
u64 _ksq_timer_us_to_ticks(u64 microseconds);

// Run the call once, or regularly. A call that is already armed gets the new time.
void KSQ_timer_call_after(_ksq_timer_call* call, u64 microseconds);
void KSQ_timer_call_every(_ksq_timer_call* call, u64 microseconds);
void KSQ_timer_cancel(_ksq_timer_call* call);
void _ksq_timer_insert(_ksq_timer_call* call, bool reprogram);  // uses the call's deadline and period
KSQ_status _ksq_timer_next_deadline(u64* microseconds);         // KSQ_ST_EMPTY: no call is armed

// Called before and after each idle period with interrupts masked.
void _ksq_timer_fall_asleep();
void _ksq_timer_wake();

void _ksq_delay_ticks(s64 microseconds);  // waits without letting other threads run

// The underlying hardware timer, which is armed for the earliest deadline.
void _ksq_timer_arm_next(_ksq_timer_call* call, u64 now);  // must be called with interrupts masked
void _ksq_timer_expire(void*);
void _ksq_timer_hw_stop(bool on);
void _ksq_timer_arm_time(KSQ_dev_handle* timer, u64 microseconds);  // arms the timer for an absolute time
// Arms the timer for a time relative to now. Negative values have no effect.
void _ksq_timer_arm_ticks(KSQ_dev_handle* timer, s64 ticks);
