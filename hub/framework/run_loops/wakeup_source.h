// Runs an action on a run loop while a power domain is on: requests the power, and releases it afterwards.
//
//   IOPWakeupRunLoopEventSource wake_(display_power_domain, 500'000);
//   wake_.attach<&Session::send_waiting>(this, run_loop);
//   wake_.request();
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/drivers/power/dev_power_domain.h"

class IOPWakeupRunLoopEventSource {
 public:
  // `time_limit` is in microseconds; 0: no limit. If switching the power on takes longer, the image stops.
  constexpr IOPWakeupRunLoopEventSource(PowerDomain& domain, u32 time_limit)
      : domain_(domain), time_limit_(time_limit) {}

  template <auto function, typename Object>
  void attach(Object* object, RunLoop& run_loop) {
    attach(call_member<function, Object>, object, run_loop);
  }
  void attach(u32 (*function)(void* context), void* context, RunLoop& run_loop);

  // Can be called from any context. Several requests before the action starts make it run only once.
  void request() { request_.signal(); }

 private:
  void request_power();
  void run_action();
  [[noreturn]] void abort_on_timeout();

  PowerDomain& domain_;
  const u32 time_limit_;
  u32 (*function_)(void* context) = nullptr;
  void* context_ = nullptr;
  PowerDomain::Completion completion_{};
  bool is_waking_ = false;

  RunLoopEventSource request_{}, awake_{};
  TimerRunLoopEventSource limit_{};
};
