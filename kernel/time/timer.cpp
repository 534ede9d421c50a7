#include "kernel/time/timer.h"

#include <algorithm>

#include "common/keep_address_in_register.h"
#include "kernel/core/interrupts.h"
#include "kernel/time/armv8_decrementer.h"
#include "kernel/time/generic_timebase.h"

namespace {
// A ring of timer calls in the order of their deadlines, only accessed with interrupts masked. The ring's own node is
// between the last call and the first one, and has the latest deadline.
constexpr u64 kNever = ~u64{0};
constinit _ksq_timer_call timers{&timers, &timers, kNever};

constexpr u64 kMaxDelay = u64{1} << 56;  // in microseconds; later deadlines would overflow

bool is_armed(const _ksq_timer_call* call) { return call->next != nullptr; }
bool is_first_timer(const _ksq_timer_call* call) { return timers.next == call; }

void unlink(_ksq_timer_call* call) {
  call->previous->next = call->next;
  call->next->previous = call->previous;
  call->next = nullptr;
}

// Inserts the call after those with the same deadline. Returns whether it is now the first one.
bool link(_ksq_timer_call* call) {
  _ksq_timer_call* later = timers.next;
  while (later->deadline <= call->deadline) later = later->next;
  _ksq_timer_call* const earlier = later->previous;
  call->next = later;
  call->previous = earlier;
  earlier->next = call;
  later->previous = call;
  return earlier == &timers;
}

void update_max_direct_delay() {
  KSQ_dev_decrementer.set_callback(_ksq_timer_expire, nullptr);
  const u64 ticks = KSQ_DEV_TIMEBASE.rate.ticks_per_microsecond();
  if (ticks && ticks == KSQ_dev_decrementer.rate.ticks_per_microsecond())
    KSQ_DEV_TIMEBASE.max_direct_delay = Decrementer::kMaxStep / ticks;
}

[[gnu::cold]] void arm_with_timer_ticks(u64 ticks) {
  update_max_direct_delay();
  if (!KSQ_DEV_TIMEBASE.max_direct_delay)
    ticks = KSQ_dev_decrementer.to_ticks(KSQ_DEV_TIMEBASE.to_microseconds(ticks));
  KSQ_dev_decrementer.arm_with_interrupts_masked(ticks);
}

void arm_hardware_timer(const _ksq_timer_call* call, u64 now) {
  const u64 ticks = call->deadline > now ? call->deadline - now : 0;
  if (!KSQ_DEV_TIMEBASE.max_direct_delay) [[unlikely]]
    return arm_with_timer_ticks(ticks);
  KSQ_dev_decrementer.arm_with_interrupts_masked(ticks);
}

[[gnu::noinline]] void arm(_ksq_timer_call* call, u64 ticks, u64 period) {
  const UnmeasuredInterruptGuard guard;
  const u64 now = KSQ_DEV_TIMEBASE.now();
  if (is_armed(call)) unlink(call);
  call->deadline = now + ticks;
  call->period = period;
  if (link(call)) arm_hardware_timer(call, now);
}

u64 to_delay_ticks(u64 microseconds) { return KSQ_DEV_TIMEBASE.to_ticks(std::min(microseconds, kMaxDelay)); }
}  // namespace

void _ksq_timer_arm_next(_ksq_timer_call* call, u64 now) { arm_hardware_timer(call, now); }

void _ksq_timer_insert(_ksq_timer_call* call, bool reprogram) {
  const UnmeasuredInterruptGuard guard;
  if (is_armed(call)) unlink(call);
  call->deadline = std::min(call->deadline, kNever - 1);
  if (link(call) && reprogram) arm_hardware_timer(call, KSQ_DEV_TIMEBASE.now());
}

// Optimised for the usual case: the delay is short, and KSQ_DEV_TIMEBASE counts at the same rate as the hardware timer.
void KSQ_timer_call_after(_ksq_timer_call* call, u64 microseconds) {
  const auto& timebase = keep_address_in_register(KSQ_DEV_TIMEBASE);
  if (microseconds - 1 >= timebase.max_direct_delay) [[unlikely]]
    return arm(call, to_delay_ticks(microseconds), 0);
  const u64 ticks = microseconds * timebase.rate.ticks_per_microsecond();
  const UnmeasuredInterruptGuard guard;
  if (is_armed(call)) unlink(call);
  call->deadline = timebase.now() + ticks;
  call->period = 0;
  if (link(call)) KSQ_dev_decrementer.start_timer_interval(ticks);
}
void KSQ_timer_call_every(_ksq_timer_call* call, u64 microseconds) {
  const u64 ticks = to_delay_ticks(microseconds);
  arm(call, ticks, ticks);
}

// Programs the hardware for the first call that has to wake the core.
void _ksq_timer_fall_asleep() {
  if (!timers.next->is_deferrable) return;
  const _ksq_timer_call* call = timers.next;
  while (call->is_deferrable) call = call->next;
  if (call == &timers)
    _ksq_timer_hw_stop(false);
  else
    arm_hardware_timer(call, KSQ_DEV_TIMEBASE.now());
}
void _ksq_timer_wake() {
  if (timers.next->is_deferrable) arm_hardware_timer(timers.next, KSQ_DEV_TIMEBASE.now());
}

void KSQ_timer_cancel(_ksq_timer_call* call) {
  const UnmeasuredInterruptGuard guard;
  if (!is_armed(call)) return;
  const bool was_first = is_first_timer(call);
  unlink(call);
  if (!was_first) return;
  if (is_first_timer(&timers))
    _ksq_timer_hw_stop(false);
  else
    arm_hardware_timer(timers.next, KSQ_DEV_TIMEBASE.now());
}

// Called by the timer's interrupt handler. Callbacks may arm and cancel calls, so each iteration starts again with the
// first call.
void _ksq_timer_expire(void*) {
  while (!is_first_timer(&timers)) {
    _ksq_timer_call* const call = timers.next;
    const u64 now = KSQ_DEV_TIMEBASE.now();
    if (call->deadline > now) return arm_hardware_timer(call, now);
    unlink(call);
    if (call->period) {
      // Missed periods, for example during a sleep, are combined into a single call.
      call->deadline += call->period;
      if (call->deadline <= now) {
        const u64 since_last = (now - call->deadline) % call->period;
        call->deadline = now + call->period - since_last;
      }
      link(call);
    } else if (is_first_timer(&timers)) {
      _ksq_timer_hw_stop(false);
    }
    if (call->callback) call->callback(call->argument);
  }
}

KSQ_status _ksq_timer_next_deadline(u64* microseconds) {
  const UnmeasuredInterruptGuard guard;
  if (is_first_timer(&timers)) return KSQ_ST_EMPTY;
  *microseconds = KSQ_DEV_TIMEBASE.to_microseconds(timers.next->deadline);
  return KSQ_ST_OK;
}

void _ksq_timer_hw_stop(bool on) { KSQ_dev_decrementer.set_enabled(on); }

void _ksq_timer_arm_time(KSQ_dev_handle* timer, u64 microseconds) {
  const u64 now = KSQ_timebase_get_time(&KSQ_DEV_TIMEBASE);
  const u64 left = microseconds > now ? microseconds - now : 0;
  const u64 ticks = Decrementer::Methods::to_ticks(timer, left);
  ignore(Decrementer::Methods::arm(timer, ticks));
}

void _ksq_timer_arm_ticks(KSQ_dev_handle* timer, s64 ticks) {
  if (ticks >= 0) ignore(Decrementer::Methods::arm(timer, static_cast<u64>(ticks)));
}
