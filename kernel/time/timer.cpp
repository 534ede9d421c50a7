#include "kernel/time/timer.h"

#include <algorithm>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/threads/spinlock.h"
#include "kernel/time/armv8_decrementer.h"
#include "kernel/time/generic_timebase.h"

namespace {
// A ring by ascending deadline. Its own node stands between the last call and the first.
constinit _ksq_timer_call timers{&timers, &timers};  // guarded by timer_lock
_ksq_spinlock timer_lock;
bool callback_installed;
bool same_rate;  // the decrementer counts in timebase ticks

enum TimerDeviceOperation : u32 { kArm = 4, kToTicks = 8 };

constexpr u64 kLongestDelay = u64{1} << 56;  // microseconds; a deadline behind it would not fit into its word

bool is_armed(const _ksq_timer_call* call) { return call->next != nullptr; }
bool is_first(const _ksq_timer_call* call) { return timers.next == call; }

void unlink(_ksq_timer_call* call) {
  call->previous->next = call->next;
  call->next->previous = call->previous;
  call->next = nullptr;
}

// Behind calls with the same deadline.
void link(_ksq_timer_call* call) {
  _ksq_timer_call* later = timers.next;
  while (later != &timers && later->deadline <= call->deadline) later = later->next;
  call->next = later;
  call->previous = later->previous;
  later->previous->next = call;
  later->previous = call;
}

[[gnu::cold]] void install_callback() {
  KSQ_dev_decrementer.set_callback(_ksq_timer_expire, nullptr);
  same_rate = KSQ_DEV_TIMEBASE.to_ticks(1) == KSQ_dev_decrementer.to_ticks(1);
  callback_installed = true;
}

void arm(_ksq_timer_call* call, u64 microseconds, bool periodic) {
  const u64 ticks = KSQ_DEV_TIMEBASE.to_ticks(std::min(microseconds, kLongestDelay));
  const SpinlockGuard guard(timer_lock);
  const u64 now = KSQ_DEV_TIMEBASE.now();
  if (is_armed(call)) unlink(call);
  call->deadline = now + ticks;
  call->period = periodic ? ticks : 0;
  link(call);
  if (is_first(call)) _ksq_timer_arm_next(call, now);
}
}  // namespace

void _ksq_timer_arm_next(_ksq_timer_call* call, u64 now) {
  if (!callback_installed) [[unlikely]]
    install_callback();
  u64 ticks = call->deadline > now ? call->deadline - now : 0;
  if (!same_rate) [[unlikely]]
    ticks = KSQ_dev_decrementer.to_ticks(KSQ_DEV_TIMEBASE.to_microseconds(ticks));
  KSQ_dev_decrementer.arm_masked(ticks);
}

void _ksq_timer_insert(_ksq_timer_call* call, bool reprogram) {
  const SpinlockGuard guard(timer_lock);
  if (is_armed(call)) unlink(call);
  link(call);
  if (reprogram && is_first(call)) _ksq_timer_arm_next(call, KSQ_DEV_TIMEBASE.now());
}

void KSQ_timer_call_after(_ksq_timer_call* call, u64 microseconds) { arm(call, microseconds, false); }
void KSQ_timer_call_every(_ksq_timer_call* call, u64 microseconds) { arm(call, microseconds, true); }

void KSQ_timer_cancel(_ksq_timer_call* call) {
  const SpinlockGuard guard(timer_lock);
  if (!is_armed(call)) return;
  const bool was_first = is_first(call);
  unlink(call);
  if (!was_first) return;
  if (is_first(&timers))
    _ksq_timer_hw_stop(false);
  else
    _ksq_timer_arm_next(timers.next, KSQ_DEV_TIMEBASE.now());
}

void _ksq_timer_expire(void*) {
  for (;;) {
    void (*callback)(void*);
    void* argument;
    {
      const SpinlockGuard guard(timer_lock);
      _ksq_timer_call* const call = timers.next;
      if (call == &timers) return;
      const u64 now = KSQ_DEV_TIMEBASE.now();
      if (call->deadline > now) return _ksq_timer_arm_next(call, now);
      unlink(call);
      if (call->period) {
        call->deadline += call->period;
        link(call);
      } else if (is_first(&timers)) {
        _ksq_timer_hw_stop(false);
      }
      callback = call->callback;
      argument = call->argument;
    }
    if (callback) callback(argument);
  }
}

KSQ_status _ksq_timer_next_deadline(u64* microseconds) {
  const SpinlockGuard guard(timer_lock);
  if (is_first(&timers)) return KSQ_ST_EMPTY;
  *microseconds = KSQ_DEV_TIMEBASE.to_microseconds(timers.next->deadline);
  return KSQ_ST_OK;
}

void _ksq_timer_hw_stop(bool on) { KSQ_dev_decrementer.set_switch(on); }

void _ksq_timer_arm_time(KSQ_dev_handle* timer, u64 microseconds) {
  const u64 now = KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE);
  const u64 left = microseconds > now ? microseconds - now : 0;
  ignore(_ksq_dev_call(timer, kArm, _ksq_dev_call<u64>(timer, kToTicks, left)));
}

void _ksq_timer_arm_ticks(KSQ_dev_handle* timer, s64 ticks) {
  if (ticks >= 0) ignore(_ksq_dev_call(timer, kArm, ticks));
}
