// Who uses the core's time, for those who keep the accounts in passing: a switch of threads, an interrupt, a nap. All with
// interrupts masked, and while _ksq_pulvo_active says that somebody reads them. kernel/trace/pulvo.h hands them out.
#pragma once
#include "common/in_register.h"
#include "kernel/core/generic_timer.h"
#include "kernel/core/interrupts.h"
#include "kernel/threads/thread.h"
#include "kernel/trace/pulvo.h"

struct Accounts {
  // The end of one context is the beginning of the next. Times are as the core counts.
  [[gnu::always_inline]] void pass_to(AccountingBlock* next, u64 now) {
    current->cpu.ticks += now - began;
    current = next;
    began = now;
  }
  [[gnu::always_inline]] void enter(AccountingBlock* next, u64 now) {
    pass_to(next, now);
    ++next->cpu.count;
  }
  // A thread gets the core through an exception that takes less than a tick. Whoever reads the accounts counts it with the
  // thread's.
  [[gnu::always_inline]] void enter_thread(const _ksq_thread* next, u64 now) { enter(next->accounting, now); }
  // Behind an interrupt.
  [[gnu::always_inline]] void go_on(u64 now) { pass_to(running(), now); }

  [[gnu::always_inline]] void begin_masked(u64 now) {
    masked_since = now;
    ++current->masked.count;
  }
  [[gnu::always_inline]] void end_masked(u64 now) {
    if (!masked_since) return;
    current->masked.ticks += now - masked_since;
    masked_since = 0;
  }

  static _ksq_thread* thread() {
    _ksq_thread* const thread = _ksq_current_threads[0];
    return thread == KSQ_THREAD_INIT_THREAD ? nullptr : thread;
  }
  AccountingBlock* running() {
    const _ksq_thread* const thread = Accounts::thread();
    return thread ? thread->accounting : &nobody;
  }

  AccountingBlock* current = &nobody;
  u64 began = 0;
  u64 masked_since = 0;  // 0: the context has interrupts enabled, or masked them before the accounts began
  AccountingBlock interrupt{.context = kInterruptContext}, exception{.context = kExceptionContext};
  // The core sleeps within a low-power state, and that is what a trace shows.
  AccountingBlock low_power{.context = kLowPowerContext}, sleep{.context = kLowPowerContext};
  AccountingBlock nobody;  // charged while there is no thread, or nobody reads
};
extern Accounts _ksq_accounts;

inline Accounts& accounts_at_hand() { return in_register(_ksq_accounts); }

// The core falls asleep, and wakes for the thread that it left: several transitions at the same time.
inline void _ksq_pulvo_fall_asleep(u64 now) {
  if (!_ksq_pulvo_active) return;
  if (_ksq_pulvo_active & kReadsTrace) [[unlikely]]
    _ksq_pulvo_trace_sleep(now);
  Accounts& accounts = accounts_at_hand();
  accounts.end_masked(now);
  accounts.enter(&accounts.sleep, now);  // whoever reads the accounts counts it as a low-power state, too
}
inline void _ksq_pulvo_wake(u64 now) {
  if (!_ksq_pulvo_active) return;
  if (_ksq_pulvo_active & kReadsTrace) [[unlikely]]
    _ksq_pulvo_trace_sleep(now);
  else if (_ksq_is_irq_pending())
    return;  // its handler begins within about a tick, and ends the sleep
  accounts_at_hand().go_on(now);
}
