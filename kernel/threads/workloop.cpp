#include "kernel/threads/workloop.h"

#include <memory>
#include <utility>

#include "kernel/assert.h"
#include "kernel/core/interrupts.h"
#include "kernel/threads/time_limit.h"
#include "kernel/time/generic_timebase.h"

namespace {
u64 now() { return KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE); }

void record_run_time(KSQ_event_timing& timing, u64 start) {
  timing.last_start = start;
  timing.last_end = now();
  timing.total += timing.last_end - start;
  ++timing.runs;
}

enum class RunResult { done, run_again, removed };

// Returns whether the source's action is running. An action may call _ksq_workloop_run(), which must not start the same
// action again.
inline bool is_running(const KSQ_workloop* workloop, const KSQ_event_source* source) {
  for (const KSQ_workloop::RunningSource* run = workloop->current; run; run = run->outer)
    if (run->source == source) return true;
  return false;
}

// Removes the first pending source after position `order` from the list, and returns it. Returns null if there is none.
inline KSQ_event_source* pop_pending(KSQ_workloop* workloop, u64 order) {
  const UnmeasuredInterruptGuard guard;
  KSQ_event_source** link = &workloop->first_pending;
  while (KSQ_event_source* const source = *link) {
    if (source->enabled && source->order > order && !is_running(workloop, source)) {
      *link = source->next_pending;
      source->pending = false;
      return source;
    }
    link = &source->next_pending;
  }
  return nullptr;
}

// Runs the source's action, which may remove the source and even free it.
RunResult run_source(KSQ_workloop* workloop, KSQ_event_source* source) {
  KSQ_workloop::RunningSource run{source, workloop->current};
  workloop->current = &run;
  const u64 start = source->timing ? now() : 0;
  const bool run_again = source->action(source->context);
  workloop->current = run.outer;
  if (!run.source) return RunResult::removed;
  if (source->timing) record_run_time(*source->timing, start);
  if (run_again) _ksq_event_source_set_pending(source, true);
  return source->pending ? RunResult::run_again : RunResult::done;
}

// Runs pending sources in order. Returns whether there may be more of them.
bool run_pending_sources(KSQ_workloop* workloop) {
  bool again = false;
  u64 order = 0;
  while (__atomic_load_n(&workloop->first_pending, __ATOMIC_RELAXED)) {
    KSQ_event_source* const source = pop_pending(workloop, order);
    if (!source) break;
    order = source->order;
    const RunResult outcome = run_source(workloop, source);
    if (outcome == RunResult::removed || workloop->in_priority_order) return true;
    again |= outcome == RunResult::run_again;
  }
  return again;
}

void reacquire_gate(KSQ_workloop* workloop, u32 depth) {
  while (KSQ_ST_IS_ERROR(KSQ_lock_lock(&workloop->gate))) {
  }  // tries again if the wait was aborted
  workloop->depth = depth;
}

void wait_for_wakeup(KSQ_workloop* workloop) {
  const u32 depth = KSQ_workloop_in_gate(workloop) ? _ksq_workloop_gate_release_all(workloop) : 0;
  ignore(KSQ_semaphore_wait(&workloop->wakeup));
  if (depth) reacquire_gate(workloop, depth);
}

void run_thread(void* argument) {
  KSQ_workloop* const workloop = static_cast<KSQ_workloop*>(argument);
  workloop->thread = _ksq_current_threads[0];  // the creator may not have set it yet
  _ksq_workloop_run(workloop, false);
}

// Returns the source's position. Higher priorities come first, then sources that were added earlier.
u64 sort_key(const KSQ_event_source* source, u64 number) {
  constexpr u32 kPriorityAt = 56;
  return u64{static_cast<u8>(~source->priority)} << kPriorityAt | number;
}
}  // namespace

KSQ_status KSQ_workloop_create(KSQ_workloop* workloop, const char* name, void* stack_base, u64 stack_size,
                               u32 priority) {
  std::construct_at(workloop);
  workloop->running = true;
  if (const KSQ_status status = KSQ_semaphore_init(&workloop->wakeup); status != KSQ_ST_OK) return status;
  _ksq_thread* const thread = KSQ_thread_create(name, run_thread, workloop, stack_base, stack_size, priority);
  if (!thread) {
    ignore(_ksq_semaphore_destroy(&workloop->wakeup));
    return KSQ_ST_NO_DEVICE;
  }
  workloop->thread = thread;
  return KSQ_ST_OK;
}

void _ksq_workloop_destroy(KSQ_workloop* workloop) {
  {
    const GateGuard gate(*workloop);
    workloop->running = false;
    while (KSQ_event_source* const source = workloop->sources.first_or_null())
      _ksq_workloop_remove_event_source(workloop, source);
    ignore(KSQ_semaphore_signal(&workloop->wakeup));
  }
  ignore(KSQ_thread_join(workloop->thread));
  ignore(_ksq_semaphore_destroy(&workloop->wakeup));
}

void _ksq_workloop_run(KSQ_workloop* workloop, bool once) {
  do {
    const bool is_nested = workloop->in_pass && KSQ_workloop_in_gate(workloop);
    if (!is_nested) wait_for_wakeup(workloop);
    const GateGuard gate(*workloop);
    const u8 outer = std::exchange(workloop->in_pass, true);
    do ignore(KSQ_semaphore_try(&workloop->wakeup));
    while (run_pending_sources(workloop));
    workloop->in_pass = outer;
  } while (workloop->running && !once);
}

KSQ_status _ksq_workloop_add_event_source(KSQ_workloop* workloop, KSQ_event_source* source) {
  const GateGuard gate(*workloop);
  if (source->owner) return KSQ_ST_EXISTS;
  if (source->priority != kDefaultSourcePriority) workloop->in_priority_order = true;
  source->order = sort_key(source, ++workloop->added);
  workloop->sources.append(source);
  {
    const UnmeasuredInterruptGuard guard;
    const bool was_pending = source->pending;
    source->pending = false;
    source->owner = workloop;
    if (was_pending) _ksq_event_source_set_pending(source, true);
  }
  if (source->enabled && source->pending) ignore(KSQ_semaphore_signal(&workloop->wakeup));
  return KSQ_ST_OK;
}

void _ksq_workloop_remove_event_source(KSQ_workloop* workloop, KSQ_event_source* source) {
  const GateGuard gate(*workloop);
  if (source->owner != workloop) return;
  workloop->sources.remove(source);
  {
    const UnmeasuredInterruptGuard guard;
    const bool was_pending = source->pending;
    _ksq_event_source_set_pending(source, false);
    source->owner = nullptr;
    source->pending = was_pending;
  }
  for (KSQ_workloop::RunningSource* run = workloop->current; run; run = run->outer)
    if (run->source == source) run->source = nullptr;
}

u64 _ksq_workloop_run_action(KSQ_workloop* workloop, u64 (*function)(void*), void* argument) {
  const GateGuard gate(*workloop);
  return function(argument);
}

bool KSQ_workloop_in_gate(const KSQ_workloop* workloop) {
  return KSQ_lock_owner(&workloop->gate) == _ksq_current_threads[0];
}
_ksq_thread* _ksq_workloop_get_thread(const KSQ_workloop* workloop) { return workloop->thread; }
bool _ksq_event_source_on_current_thread(const KSQ_workloop* workloop) {
  return workloop->thread == _ksq_current_threads[0];
}

void _ksq_workloop_gate_enter(KSQ_workloop* workloop) {
  const KSQ_status status = KSQ_lock_lock(&workloop->gate);
  KSQ_CHECK(!KSQ_ST_IS_ERROR(status), "status == KSQ_ST_OK || status == KSQ_ST_ALREADY_OWNED", status, 0);
  ++workloop->depth;
}

void _ksq_workloop_gate_exit(KSQ_workloop* workloop) {
  if (--workloop->depth == 0) ignore(KSQ_lock_unlock(&workloop->gate));
}

u32 _ksq_workloop_gate_release_all(KSQ_workloop* workloop) {
  const u32 depth = std::exchange(workloop->depth, 0);
  ignore(KSQ_lock_unlock(&workloop->gate));
  return depth;
}

// The wait is announced before the gate is released, so that an event in between is not lost.
KSQ_status _ksq_workloop_sleep(KSQ_workloop* workloop, const void* event) {
  KSQ_ASSERT(KSQ_workloop_in_gate(workloop), "KSQ_workloop_in_gate(workloop)");
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(event)));
  const u32 depth = _ksq_workloop_gate_release_all(workloop);
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED));
  reacquire_gate(workloop, depth);
  return KSQ_ST_OK;
}

KSQ_status _ksq_workloop_sleep_timeout(KSQ_workloop* workloop, const void* event, u64 microseconds) {
  KSQ_ASSERT(KSQ_workloop_in_gate(workloop), "KSQ_workloop_in_gate(workloop)");
  ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_WAIT_OBJECT, reinterpret_cast<u64>(event)));
  const u32 depth = _ksq_workloop_gate_release_all(workloop);
  KSQ_status status;
  {
    const TimeLimit limit(microseconds);
    ignore(KSQ_thread_set_attribute(nullptr, KSQ_THREAD_STATE, KSQ_THRSTATE_BLOCKED));
    status = _ksq_current_threads[0]->wait_status;
  }
  reacquire_gate(workloop, depth);
  return status;
}

KSQ_status _ksq_workloop_wakeup(const void* event, u32 one) {
  return one ? _ksq_thread_wakeup_one(event) : _ksq_thread_wakeup_all(event);
}
