#include "kernel/native/timers.h"

#include <algorithm>
#include <vector>

#include "kernel/crash.h"
#include "kernel/native/clock.h"
#include "kernel/time/timer.h"

namespace {
std::vector<_ksq_timer_call*> calls;  // in the order of their deadlines

void insert_timer_call(_ksq_timer_call* call) {
  const auto later = std::ranges::upper_bound(calls, call->deadline, {}, &_ksq_timer_call::deadline);
  calls.insert(later, call);
  call->next = call;
}

// The kernel links armed calls into a list, which is damaged if a driver clears a call without cancelling it.
void check(const _ksq_timer_call* call) {
  if (!call->next) KSQ_abort("a timer call was overwritten while it was armed");
}

void arm(_ksq_timer_call* call, u64 ticks, u64 period) {
  KSQ_timer_cancel(call);
  call->deadline = native_ticks + ticks;
  call->period = period;
  insert_timer_call(call);
}
}  // namespace

void KSQ_timer_call_after(_ksq_timer_call* call, u64 microseconds) {
  arm(call, _ksq_timer_us_to_ticks(microseconds), 0);
}
void KSQ_timer_call_every(_ksq_timer_call* call, u64 microseconds) {
  const u64 ticks = _ksq_timer_us_to_ticks(microseconds);
  arm(call, ticks, ticks);
}
void KSQ_timer_cancel(_ksq_timer_call* call) {
  if (!std::erase(calls, call)) return;
  check(call);
  call->next = nullptr;
}

bool native_is_timer_pending() { return !calls.empty(); }
u64 native_next_timer_deadline() { return calls.empty() ? ~u64{0} : calls.front()->deadline; }

void native_expire_next_timer_call() {
  _ksq_timer_call* const call = calls.front();
  calls.erase(calls.begin());
  check(call);
  call->next = nullptr;
  native_ticks = std::max(native_ticks, call->deadline);
  if (call->period) {
    call->deadline += call->period;
    insert_timer_call(call);
  }
  if (call->callback) call->callback(call->argument);
}
