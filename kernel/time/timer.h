// Time, and functions called at a later time. Durations are microseconds; deadlines are timebase ticks.
#pragma once
#include "kernel/status.h"

struct KSQ_dev_handle;

struct _ksq_timer_call {
  _ksq_timer_call* next = nullptr;  // null while it is not armed
  _ksq_timer_call* previous = nullptr;
  u64 deadline = 0;
  u64 period = 0;                     // 0: one-shot
  void (*callback)(void*) = nullptr;  // in interrupt context
  void* argument = nullptr;
  bool lets_sleep = false;  // while the core idles, it waits until something else wakes it
};

constexpr u32 KSQ_WAIT_FOREVER = 0xFFFFFFFF;  // time-outs of the mailbox layer

u64 _ksq_timebase_now();  // ticks
u64 _ksq_timer_ticks_to_us(u64 ticks);
u64 _ksq_timer_us_to_ticks(u64 microseconds);

// Arming an armed call moves it.
void KSQ_timer_call_after(_ksq_timer_call* call, u64 microseconds);
void KSQ_timer_call_every(_ksq_timer_call* call, u64 microseconds);
void KSQ_timer_cancel(_ksq_timer_call* call);
void _ksq_timer_insert(_ksq_timer_call* call, bool reprogram);  // by its deadline and period
KSQ_status _ksq_timer_next_deadline(u64* microseconds);         // KSQ_ST_EMPTY when nothing is armed

// Around each idle time, with interrupts masked.
void _ksq_timer_fall_asleep();
void _ksq_timer_wake();

void _ksq_delay_ticks(s64 microseconds);  // busy

// What the calls are built on: one hardware timer, armed for the earliest deadline.
void _ksq_timer_arm_next(_ksq_timer_call* call, u64 now);  // with interrupts masked
void _ksq_timer_expire(void*);
void _ksq_timer_hw_stop(bool on);
void _ksq_timer_arm_time(KSQ_dev_handle* timer, u64 microseconds);  // an absolute time
void _ksq_timer_arm_ticks(KSQ_dev_handle* timer, s64 ticks);        // from now; negative: never mind
