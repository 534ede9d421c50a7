// Restores the armed timer after low-power states, in which the core may lose its registers.
#pragma once
#include "kernel/core/wait.h"
#include "kernel/time/armv8_decrementer.h"
#include "kernel/time/generic_timebase.h"

struct TimeSynchronisation : KSQ_dev_handle {
  constexpr TimeSynchronisation();

  KSQ_status start();
  void suspend() {
    if (secondary_timer) [[unlikely]]
      suspend_secondary_timer();
  }
  void resume() {
    if (handled_restart_count_ != _arm_restart_count || secondary_timer) [[unlikely]]
      resume_timers();
  }
  KSQ_status control(u32 selector, u64 argument, void* result);

  KSQ_dev_handle* source_clock = nullptr;     // started together with this device
  KSQ_dev_handle* secondary_timer = nullptr;  // does not count in low-power states
  KSQ_dev_handle* timer = nullptr;            // null: uses KSQ_dev_decrementer

 private:
  void arm_next_deadline();
  void suspend_secondary_timer();
  void resume_timers();

  u64 handled_restart_count_ = 0;  // value of _arm_restart_count when the timers were last restored
};

extern const KSQ_dev_method kTimeSynchronisationMethods[3];
constexpr TimeSynchronisation::TimeSynchronisation() : KSQ_dev_handle({}, kTimeSynchronisationMethods) {}

extern TimeSynchronisation KSQ_dev_timesync_0;
