// The core's timer registers: the system counter, and the physical timer that compares with it.
#pragma once
#include "kernel/core/context.h"

// Bit of the timer's control register.
constexpr u64 kTimerEnabledBit = 1;

#ifdef __aarch64__
// The barrier prevents the core from reading the counter too early.
inline u64 read_counter() {
  u64 ticks;
  asm volatile("isb\n mrs %0, cntpct_el0" : "=r"(ticks));
  return ticks;
}
inline u32 read_counter_frequency() { return static_cast<u32>(KSQ_READ_REGISTER(cntfrq_el0)); }
inline u32 read_timer_value() { return static_cast<u32>(KSQ_READ_REGISTER(cntp_tval_el0)); }
inline void write_timer_value(u32 ticks) { asm volatile("msr cntp_tval_el0, %x0" ::"r"(ticks) : "memory"); }
inline void postpone_timer(u64 ticks) {
  KSQ_WRITE_REGISTER(cntp_cval_el0, KSQ_READ_REGISTER(cntp_cval_el0) + ticks);
}
inline void write_timer_control(u64 control) { KSQ_WRITE_REGISTER(cntp_ctl_el0, control); }
// Waits until earlier writes have updated the timer's interrupt line. Required before the interrupt controller checks
// the line again.
inline void synchronize_timer() { asm volatile("isb" ::: "memory"); }
#else  // native tests provide these functions
u64 read_counter();
u32 read_counter_frequency();
u32 read_timer_value();
void write_timer_value(u32 ticks);
void postpone_timer(u64 ticks);
void write_timer_control(u64 control);
inline void synchronize_timer() {}
#endif
