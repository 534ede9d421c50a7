// Accounts for the time that threads, interrupts and naps use. All functions require masked interrupts, and are only
// called while _ksq_pulvo_active is set. kernel/trace/pulvo.h reads the accounts.
#pragma once
#include "common/keep_address_in_register.h"
#include "kernel/core/generic_timer.h"
#include "kernel/core/interrupts.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/pulvo.h"

struct CpuTimeAccounts {
  // Ends the current context's period and begins that of the next context. Times are in ticks of the core's counter.
  [[gnu::always_inline]] void switch_to_account(ContextRunTimes* next, u64 now) {
    current->cpu.ticks += now - began;
    current = next;
    began = now;
  }
  [[gnu::always_inline]] void enter_context(ContextRunTimes* next, u64 now) {
    switch_to_account(next, now);
    ++next->cpu.count;
  }
  // Begins the period of a thread. Thread switches also count as exceptions, but only the thread's account counts them;
  // count_exceptions() sums up all threads. Their duration is neglected, since it is shorter than a tick.
  [[gnu::always_inline]] void begin_thread_period(const _ksq_thread* next, u64 now) {
    enter_context(next->accounting, now);
  }
  // Returns to the account of the running thread after an interrupt.
  [[gnu::always_inline]] void return_to_thread(u64 now) { switch_to_account(running(), now); }

  [[gnu::always_inline]] void begin_interrupts_masked_period(u64 now) {
    masked_since = now;
    ++current->masked.count;
  }
  [[gnu::always_inline]] void end_interrupts_masked_period(u64 now) {
    if (!masked_since) return;
    current->masked.ticks += now - masked_since;
    masked_since = 0;
  }

  static _ksq_thread* thread() {
    _ksq_thread* const thread = _ksq_current_threads[0];
    return thread == KSQ_THREAD_INIT_THREAD ? nullptr : thread;
  }
  ContextRunTimes* running() {
    const _ksq_thread* const thread = CpuTimeAccounts::thread();
    return thread ? thread->accounting : &unassigned;
  }

  ContextRunTimes* current = &unassigned;
  u64 began = 0;
  u64 masked_since = 0;  // 0: interrupts are enabled, or were masked before the accounts started
  ContextRunTimes interrupt{.context = kInterruptContext}, exception{.context = kExceptionContext};
  // `sleep` is the part of a low-power state in which the core sleeps. In the trace, both have the number
  // kLowPowerContext.
  ContextRunTimes low_power{.context = kLowPowerContext}, sleep{.context = kLowPowerContext};
  ContextRunTimes unassigned;  // used while there is no thread, or while both accounts and trace are off
};
extern CpuTimeAccounts _ksq_accounts;

inline CpuTimeAccounts& cpu_time_accounts() { return keep_address_in_register(_ksq_accounts); }

// Called when the core falls asleep, and when it wakes up again in the same thread. Each function records several
// changes at once: for example the end of the time with masked interrupts, and the beginning of the sleep.
inline void _ksq_pulvo_fall_asleep(u64 now) {
  if (!_ksq_pulvo_active) return;
  if (_ksq_pulvo_active & kTracingActive) [[unlikely]]
    _ksq_pulvo_trace_sleep(now);
  CpuTimeAccounts& accounts = cpu_time_accounts();
  accounts.end_interrupts_masked_period(now);
  accounts.enter_context(&accounts.sleep,
                         now);  // _ksq_pulvo_read_accounting() adds this to the count of `low_power`
}
inline void _ksq_pulvo_wake(u64 now) {
  if (!_ksq_pulvo_active) return;
  if (_ksq_pulvo_active & kTracingActive) [[unlikely]]
    _ksq_pulvo_trace_sleep(now);
  else if (_ksq_is_irq_pending())
    return;  // the interrupt handler starts within about one tick and ends the sleep
  cpu_time_accounts().return_to_thread(now);
}
