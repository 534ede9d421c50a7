#include "kernel/time/armv8_decrementer.h"

#include <algorithm>

#include "kernel/core/interrupts.h"
#include "kernel/devices/dev_kic.h"
#include "kernel/devices/interrupt_lines.h"
#include "kernel/devices/method_run.h"
#include "kernel/time/generic_timebase.h"

// The comment after a method is its number, which is its position in the table.
KSQ_METHODS kDecrementerMethods[9] = {
    method<&Decrementer::control>,          // 0
    _ksq_dev_bad_method,                    //
    _ksq_dev_bad_method,                    //
    method<&Decrementer::set_callback>,     // 3
    method<&Decrementer::arm>,              // 4
    _ksq_dev_bad_method,                    //
    method<&Decrementer::remaining>,        // 6
    method<&Decrementer::to_microseconds>,  // 7
    method<&Decrementer::to_ticks>,         // 8
};

void Decrementer::start() {
  set_frequency(read_counter_frequency());
  switch_off();
  const auto on_expiry = [](void* self) { static_cast<Decrementer*>(self)->expire(); };
  if (!second_line) {
    KSQ_interrupt_attach(line, on_expiry, this);
  } else {
    KSQ_interrupt_attach(
        line, [](void* self) { static_cast<Decrementer*>(self)->forward_interrupt(); }, this);
    KSQ_interrupt_attach(second_line, on_expiry, this);
    ignore(KSQ_dev_wrapper_icu.configure(second_line, InterruptController::kSoftwareRaisedFlag));
    ignore(KSQ_interrupt_enable(second_line));
  }
  ignore(KSQ_interrupt_enable(line));
}

KSQ_status Decrementer::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: start(); break;
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET:
    case KSQ_DEV_IDLE: break;
    case KSQ_DEV_WAKE: progress_ = kOff; break;  // the core may have lost the timer's state
    case KSQ_DECREMENTER_SET_FREQUENCY: set_frequency(static_cast<u32>(argument)); break;
    case KSQ_DECREMENTER_SWITCH: set_enabled(argument); break;
    default: return _ksq_dev_common_control(kDecrementerMethods, selector, argument, result);
  }
  return KSQ_ST_OK;
}

void Decrementer::set_frequency(u32 freq) {
  KSQ_ASSERT(freq != 0, "freq");
  rate = TickRate(freq);
  KSQ_DEV_TIMEBASE.max_direct_delay = 0;
}

void Decrementer::set_callback(void (*function)(void*), void* argument) {
  const InterruptGuard off;
  callback_ = function;
  argument_ = argument;
}

void Decrementer::arm(u64 ticks) {
  const InterruptGuard off;
  arm_with_interrupts_masked(ticks);
}

void Decrementer::arm_first_step(u64 ticks) {
  const u64 step = std::clamp<u64>(ticks, 1, kMaxStep);
  start_timer_interval(step);
  if (ticks) progress_ += ticks - step;
}

KSQ_status Decrementer::remaining(u64* ticks) const {
  const InterruptGuard off;
  if (progress_ == kOff || progress_ == kExpired) return KSQ_ST_NOT_READY;
  const auto left = static_cast<s32>(read_timer_value());
  *ticks = progress_ - kLastStep + std::max(left, 0);
  return KSQ_ST_OK;
}

void Decrementer::forward_interrupt() {
  write_timer_control(0);
  ignore(KSQ_dev_wrapper_icu.raise(second_line));
  synchronize_timer();
}

// The timer counts long delays in several steps. Starts the next step at the end of the previous one instead of now, so
// that the delay does not become longer.
void Decrementer::start_next_timer_interval() {
  const u64 step = std::min(progress_ - kLastStep, kMaxStep);
  progress_ -= step;
  postpone_timer(step);
  write_timer_control(kTimerEnabledBit);
}

// The callback usually arms the timer again, so the timer is only switched off if it does not.
void Decrementer::expire() {
  if (progress_ > kLastStep) [[unlikely]] {
    start_next_timer_interval();
  } else {
    progress_ = kExpired;
    if (callback_) callback_(argument_);
    if (progress_ == kExpired) switch_off();
  }
  synchronize_timer();
}
