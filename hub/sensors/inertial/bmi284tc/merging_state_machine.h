// A procedure with several timed steps that can be requested repeatedly. Until the machine reaches its committing
// state, a new request replaces the previous one. After that, a new request waits until the machine is idle, and then
// runs the procedure again.
//
// The owner's handler is called for each state that the machine enters, and requests the next state, until the machine
// is idle again.
#pragma once
#include <optional>

#include "hub/framework/run_loops/run_loop.h"

class SFMergingStateMachine {
 public:
  struct States {
    u32 idle, start, committing;
  };
  constexpr explicit SFMergingStateMachine(const States& states) : states_(states), state_(states.idle) {}

  // Sets the handler; `enter_state` has the type void(u32 state).
  template <auto enter, typename Object>
  void init(Object* object, RunLoop& run_loop) {
    handler_ = [](void* owner, u32 state) { (static_cast<Object*>(owner)->*enter)(state); };
    owner_ = object;
    timer_.init<&SFMergingStateMachine::onTimer>(this);
    run_loop.addEventSource(timer_);
  }

  void set_target_state(u32 value);
  u32 target_state() const { return target_; }

  void request(u32 state, u64 delay = 0);  // `delay` in microseconds
  void onTimer();

  u64 hold_time = 0;  // minimum idle time before the next start, in microseconds

 private:
  static constexpr u32 kNone = ~0u;

  void advance_state();
  void enter_state(u32 state, u64 now);

  const States states_;
  void (*handler_)(void* owner, u32 state) = nullptr;
  void* owner_ = nullptr;
  TimerRunLoopEventSource timer_{};

  u32 state_, requested_ = kNone;
  u64 deadline_ = 0, last_change_ = 0;
  u32 target_ = 0;
  std::optional<u32> next_target_;  // requested after the committing state; applies when the machine is idle
  bool is_accepting_ = true, is_entering_ = false;
};
