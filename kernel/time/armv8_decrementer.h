// The core's physical timer as a device. It counts down and then calls back once.
#pragma once
#include "kernel/core/generic_timer.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/time/tick_rate.h"

struct Decrementer : KSQ_dev_handle {
  constexpr Decrementer(u32 line, u32 second_line = 0);

  void start();
  KSQ_status control(u32 selector, u64 argument, void* result);

  void set_callback(void (*function)(void*), void* argument);  // called in interrupt context
  void arm(u64 ticks);
  void arm_with_interrupts_masked(u64 ticks);  // interrupts must be masked
  void start_timer_interval(u64 ticks);        // interrupts must be masked; `ticks` must be 1 to kMaxStep
  void set_enabled(bool on);                   // false: stops the timer; true: has no effect
  KSQ_status remaining(u64* ticks) const;      // KSQ_ST_NOT_READY: the timer is not armed
  u64 to_microseconds(u64 ticks) const { return rate.to_microseconds_rounded_up(ticks); }
  u64 to_ticks(u64 microseconds) const { return rate.to_ticks_rounded_up(microseconds); }

  struct Methods {
    static constexpr DeviceMethod<4, KSQ_status(u64 ticks)> arm{};
    static constexpr DeviceMethod<6, KSQ_status(u64* ticks)> remaining{};
    static constexpr DeviceMethod<8, u64(u64 microseconds)> to_ticks{};
  };

  u32 line;         // interrupt line of the timer
  u32 second_line;  // if not 0: the first line's handler raises this line, whose handler calls the callback
  TickRate rate{};

  static constexpr u64 kMaxStep = 0x7FFF'FFFF;

 private:
  void set_frequency(u32 frequency);
  void switch_off();
  void arm_first_step(u64 ticks);  // for 0 ticks, which count as 1, and for more than kMaxStep
  void forward_interrupt();        // handles an interrupt of `line` by raising `second_line`
  void expire();
  void start_next_timer_interval();

  void (*callback_)(void*) = nullptr;
  void* argument_ = nullptr;
  // The timer's state and the remaining ticks share a variable, since arming the timer must be fast. `progress_` is
  // kOff, kExpired (the hardware timer is still enabled), or kLastStep plus the number of ticks that remain after the
  // current step. A step has at most kMaxStep ticks.
  static constexpr u64 kOff = 0, kLastStep = 1, kExpired = ~u64{0};
  u64 progress_ = kOff;
};
enum : u32 { KSQ_DECREMENTER_SET_FREQUENCY = 61, KSQ_DECREMENTER_SWITCH = 62 };

extern const KSQ_dev_method kDecrementerMethods[9];
constexpr Decrementer::Decrementer(u32 timer_line, u32 callback_line)
    : KSQ_dev_handle({}, kDecrementerMethods), line(timer_line), second_line(callback_line) {}

// The value is written first, since an enabled timer with an old value would cause an interrupt immediately.
inline void Decrementer::start_timer_interval(u64 ticks) {
  write_timer_value(static_cast<u32>(ticks));
  write_timer_control(kTimerEnabledBit);
  progress_ = kLastStep;
}

inline void Decrementer::arm_with_interrupts_masked(u64 ticks) {
  KSQ_ASSERT(rate.frequency() != 0, "instance->frequency != 0");
  if (ticks - 1 >= kMaxStep) [[unlikely]]
    return arm_first_step(ticks);
  start_timer_interval(ticks);
}

inline void Decrementer::set_enabled(bool on) {
  if (!on) switch_off();
}

inline void Decrementer::switch_off() {
  write_timer_control(0);
  progress_ = kOff;
}

extern Decrementer KSQ_dev_decrementer;
