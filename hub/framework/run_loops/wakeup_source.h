// Acts on a run loop as soon as something is powered, which it asks for, and gives it up afterwards:
//
//   IOPWakeupRunLoopEventSource wake_(display_power_domain, 500'000);
//   wake_.attach<&Session::send_waiting>(this, run_loop);
//   wake_.request();
#pragma once
#include "hub/framework/run_loops/run_loop.h"
#include "kernel/devices/power/dev_power_domain.h"

class IOPWakeupRunLoopEventSource {
 public:
  // What takes longer than so many microseconds (0: any time) stops the image.
  constexpr IOPWakeupRunLoopEventSource(PowerDomain& domain, u32 time_limit)
      : domain_(domain), time_limit_(time_limit) {}

  template <auto function, typename Object>
  void attach(Object* object, RunLoop& run_loop) {
    attach(call_member<function, Object>, object, run_loop);
  }
  void attach(u32 (*function)(void* context), void* context, RunLoop& run_loop);

  void request() { request_.signal(); }  // from anywhere; once for all until it acts

 private:
  void ask();
  void act();
  [[noreturn]] void give_up();

  PowerDomain& domain_;
  const u32 time_limit_;
  u32 (*function_)(void* context) = nullptr;
  void* context_ = nullptr;
  PowerDomain::Completion completion_{};
  bool is_waking_ = false;

  RunLoopEventSource request_{}, awake_{};
  TimerRunLoopEventSource limit_{};
};
