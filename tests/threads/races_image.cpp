#include "kernel/core/interrupts.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/exceptions/exception.h"
#include "kernel/platform/platform.h"
#include "kernel/threads/terminator.h"
#include "kernel/threads/wait.h"
#include "tests/probe.h"
#include "tests/threads/races.h"

namespace {
constexpr u32 kLowest = 5, kLower = 10, kMain = 15, kHigher = 20, kHighest = 25;
constexpr u64 kStack = 2048;

_ksq_semaphore wake_higher, wake_highest;
volatile u32 higher_runs = 0, interrupts = 0;

bool has_base_priority() {
  u64 priority;
  return KSQ_thread_get_attribute(nullptr, KSQ_THREAD_PRIORITY, &priority) == KSQ_ST_OK && priority == kMain;
}

// What happens in each round of the test: the thread calls `run`, and meanwhile the interrupt handler calls
// `interrupt`. If they wake the threads of higher priority, these call `higher` and `highest`. `run` returns whether
// everything was as expected. `check` checks the results again after the interrupt.
struct Operation {
  bool (*run)();
  void (*interrupt)();
  void (*higher)() = nullptr;
  void (*highest)() = nullptr;
  bool (*check)() = [] { return true; };
};

_ksq_semaphore a, b;
void signal_a() { ignore(KSQ_semaphore_signal(&a)); }
void wake() { ignore(KSQ_semaphore_signal(&wake_higher)); }

volatile bool event = false;
bool wait_for_event() {
  wait_until(const_cast<bool*>(&event), [] { return event; });
  event = false;
  return true;
}
void announce_event() {
  event = true;
  ignore(_ksq_thread_wakeup_all(const_cast<bool*>(&event)));
}

_ksq_queue queue;
u64 sent = 0, received = 0;
bool remove_entry() {
  u64 entry = 0;
  return KSQ_queue_remove(&queue, &entry) == KSQ_ST_OK && entry == ++received;
}
void add_entry() {
  const u64 entry = ++sent;
  ignore(KSQ_queue_try_add(&queue, &entry));
}

_ksq_queue full_queue;
void discard_entry() { ignore(KSQ_queue_try_remove(&full_queue, nullptr)); }
bool add_one_more() {
  const u64 entry = 0;
  return KSQ_queue_add(&full_queue, &entry) == KSQ_ST_OK && KSQ_queue_count(&full_queue) == 1;
}

KSQ_workloop loop;
struct Source : KSQ_event_source {
  u32 runs = 0;
} first, second;
u32 run_source(void* source) {
  ++static_cast<Source*>(source)->runs;
  return 0;
}
bool both_ran() {
  static u32 rounds = 0;
  ++rounds;
  return first.runs == rounds && second.runs == rounds;
}

// Threads that hold `lock` raise `guarded`. They read and write it in two steps, so that the count is wrong if a thread
// enters the lock too early.
_ksq_lock lock, other_lock;
volatile u32 guarded = 0, expected = 0;
void raise_guarded() {
  const LockGuard guard(lock);
  const u32 value = guarded;
  expected = expected + 1;
  guarded = value + 1;
}
bool raise_in_lock() { return raise_guarded(), has_base_priority(); }
bool is_as_expected() { return guarded == expected && has_base_priority(); }

// The main thread holds `other_lock`, for which the second thread waits. The second thread holds `lock`, for which the
// thread of the highest priority waits.
bool hold_other_lock() {
  {
    const LockGuard guard(other_lock);
    for (u32 i = 0; i < 20; ++i) asm volatile("");
  }
  return has_base_priority();
}
void lock_other() {
  const LockGuard guard(lock);
  ignore(KSQ_semaphore_signal(&wake_highest));
  const LockGuard other(other_lock);
}

bool forbid_preemption() {
  const PreemptionGuard guard;
  const u32 runs = higher_runs;
  for (u32 i = 0; i < 20; ++i)
    if (higher_runs != runs) return false;
  return true;
}
bool higher_has_run() {
  static u32 runs = 0;
  return higher_runs == ++runs;
}

bool pause_a_little() {
  const u64 start = _ksq_timebase_now();
  KSQ_scheduler_pause(5);
  return _ksq_timebase_now() - start >= _ksq_timer_us_to_ticks(5);
}

bool create_and_join() {
  static u32 ended = 0;
  const u32 before = ended;
  _ksq_thread* const thread = KSQ_thread_create(
      "short", [](void*) { ++ended; }, nullptr, nullptr, 512, kMain - 1);
  return thread && KSQ_thread_join(thread) == KSQ_ST_OK && ended == before + 1;
}

// The wait either gets the signal, or times out and leaves the signal for the next wait.
KSQ_status outcome;
bool wait_until_timeout() {
  outcome = KSQ_semaphore_wait_timeout(&a, kTimeOut);
  return outcome == KSQ_ST_OK || outcome == KSQ_ST_TIMED_OUT;
}
bool signal_is_once() { return KSQ_semaphore_try(&a) == (outcome == KSQ_ST_OK ? KSQ_ST_BUSY : KSQ_ST_OK); }

u64 entry;
bool receive_until_timeout() {
  entry = 0;
  outcome = _ksq_queue_remove_timeout(&queue, &entry, kTimeOut);
  return outcome == KSQ_ST_OK ? entry == sent : outcome == KSQ_ST_TIMED_OUT && entry == 0;
}
bool entry_is_once() {
  return KSQ_queue_try_remove(&queue, nullptr) == (outcome == KSQ_ST_OK ? KSQ_ST_EMPTY : KSQ_ST_OK);
}

// A thread that runs an action each time it is woken.
struct HelperThread {
  HelperThread(u32 priority, void (*action)())
      : action(action), thread(KSQ_thread_create("helper", run, this, nullptr, kStack, priority)) {}
  static void run(void* helper) {
    auto* const self = static_cast<HelperThread*>(helper);
    for (;;) {
      ignore(KSQ_semaphore_wait(&self->wake));
      self->runs = self->runs + 1;
      self->action();
    }
  }

  void (*const action)();
  _ksq_semaphore wake;
  volatile u32 runs = 0;
  _ksq_thread* const thread;
};

HelperThread* equal;
bool yield_to_equal() {
  ignore(KSQ_semaphore_signal(&equal->wake));
  KSQ_thread_yield();
  return true;
}
bool equal_has_run() {
  static u32 runs = 0;
  return equal->runs == ++runs;
}
// Called by an interrupt handler. Suspends the thread `equal`, unless the handler has interrupted this very thread,
// which cannot be suspended here. The request fails if `equal` is waiting.
void suspend_equal() {
  if (_ksq_thread_get_current_thread_pointer() != equal->thread)
    ignore(KSQ_thread_set_attribute(equal->thread, KSQ_THREAD_STATE, KSQ_THRSTATE_SUSPENDED));
}
bool equal_runs_once_resumed() {
  u64 state;
  ignore(KSQ_thread_get_attribute(equal->thread, KSQ_THREAD_STATE, &state));
  if (state == KSQ_THRSTATE_SUSPENDED) {
    ignore(KSQ_thread_set_attribute(equal->thread, KSQ_THREAD_STATE, KSQ_THRSTATE_RUNNABLE));
    KSQ_thread_yield();
  }
  return equal_has_run();
}

// Threads that are woken while interrupts are masked run as soon as interrupts are unmasked.
bool mask_interrupts() {
  {
    const InterruptGuard off;
    const u32 runs = higher_runs;
    for (u32 i = 0; i < 20; ++i)
      if (higher_runs != runs) return false;
  }
  const u32 wakes = interrupts;
  _ksq_delay_ticks(1);
  return higher_runs >= wakes;
}

_ksq_thread* main_thread;
HelperThread* lower;
bool lock_and_unlock() {
  for (u32 i = 0; i < 3; ++i) const LockGuard guard(lock);
  return true;
}
void become_less_urgent() {
  ignore(KSQ_semaphore_signal(&lower->wake));
  _ksq_thread_set_base_priority(main_thread, kLowest);
}
bool is_urgent_again() {
  static u32 runs = 0;
  return lower->runs == ++runs && has_base_priority();
}

const Operation kOperations[] = {
    {[] { return KSQ_semaphore_wait(&a) == KSQ_ST_OK; }, signal_a},
    {[] { return KSQ_semaphore_wait_timeout(&a, 1'000'000) == KSQ_ST_OK; }, signal_a},
    {[] {
       _ksq_semaphore* const list[] = {&b, &a, nullptr};
       _ksq_semaphore* signalled;
       return KSQ_semaphore_wait_multiple(&signalled, list) == KSQ_ST_OK && signalled == &a;
     },
     signal_a},
    {wait_for_event, announce_event},
    {remove_entry, add_entry},
    {add_one_more, discard_entry},
    {[] { return _ksq_event_source_signal(&first) == KSQ_ST_OK; },
     [] { ignore(_ksq_event_source_signal(&second)); }, nullptr, nullptr, both_ran},
    {raise_in_lock, wake, raise_guarded, nullptr, is_as_expected},
    {hold_other_lock, wake, lock_other, raise_guarded, is_as_expected},
    {forbid_preemption, wake, nullptr, nullptr, higher_has_run},
    {pause_a_little, wake, nullptr, nullptr, higher_has_run},
    {create_and_join, wake, nullptr, nullptr, higher_has_run},
    {wait_until_timeout, signal_a, nullptr, nullptr, signal_is_once},
    {receive_until_timeout, add_entry, nullptr, nullptr, entry_is_once},
    {[] { return KSQ_semaphore_wait_timeout(&b, 1) == KSQ_ST_TIMED_OUT; }, wake, [] { _ksq_delay_ticks(2); }},
    {yield_to_equal, wake, nullptr, nullptr, equal_has_run},
    {mask_interrupts, wake, nullptr, nullptr, higher_has_run},
    {lock_and_unlock, become_less_urgent, nullptr, nullptr, is_urgent_again},
    {yield_to_equal, suspend_equal, nullptr, nullptr, equal_runs_once_resumed},
};
const Operation* operation;

_ksq_semaphore served;
void serve(void*) {
  report(kServe);
  interrupts = interrupts + 1;
  operation->interrupt();
  ignore(KSQ_semaphore_signal(&served));
}
u32 serve_bus_error(_ksq_thread_context*, u32) { return serve(nullptr), KSQ_EXCEPTION_RETRY; }

void prepare() {
  static HelperThread equal_thread(kMain, [] {});
  static HelperThread lower_thread(kLower, [] { _ksq_thread_set_base_priority(main_thread, kMain); });
  equal = &equal_thread;
  lower = &lower_thread;
  ignore(KSQ_queue_init(&queue, 3));
  ignore(KSQ_queue_init(&full_queue, 1));
  ignore(KSQ_queue_try_add(&full_queue, &sent));
  ignore(KSQ_workloop_create(&loop, "loop", nullptr, kStack, kHigher));
  for (Source* const source : {&first, &second}) {
    _ksq_event_source_init(source, run_source, source);
    ignore(_ksq_workloop_add_event_source(&loop, source));
  }
  KSQ_thread_create(
      "higher",
      [](void*) {
        for (;;) {
          ignore(KSQ_semaphore_wait(&wake_higher));
          if (operation->higher) operation->higher();
          higher_runs = higher_runs + 1;
        }
      },
      nullptr, nullptr, kStack, kHigher);
  KSQ_thread_create(
      "highest",
      [](void*) {
        for (;;) {
          ignore(KSQ_semaphore_wait(&wake_highest));
          if (operation->highest) operation->highest();
        }
      },
      nullptr, nullptr, kStack, kHighest);
  ignore(_ksq_exception_append_handler(serve_bus_error));
  KSQ_interrupt_attach(kLine, serve, nullptr);
  ignore(KSQ_interrupt_enable(kLine));
}
}  // namespace

int main() {
  if (KSQ_dev_platform.start() != KSQ_ST_OK) return 1;
  operation = &kOperations[scenario()];
  KSQ_enable_all_interrupts();
  KSQ_enable_fiq(true);
  main_thread = KSQ_thread_create("main", nullptr, nullptr, nullptr, 0, kMain);
  if (KSQ_terminator_thread_init() != KSQ_ST_OK) return 1;
  prepare();
  KSQ_scheduler_pause(10'000);  // waits for the host's first messages, which would disturb the rounds
  for (;;) {
    report(kBegin);
    const bool is_well = operation->run();
    ignore(KSQ_semaphore_wait(&served));
    report(kEnd, !is_well || !operation->check());
  }
}
