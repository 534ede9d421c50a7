// A procedure of several steps, each at its time, which somebody asks for again and again. What is wanted last counts: a new
// wish takes the place of the one before until the machine commits itself, and later ones run the procedure once more.
//
// Its owner has a handler that is called with each state that is entered. It requests the next one, until the machine is
// idle again.
#pragma once
#include "hub/framework/run_loops/run_loop.h"

class SFMergingStateMachine {
 public:
  struct States {
    u32 idle, start, committing;
  };
  constexpr explicit SFMergingStateMachine(const States& states) : states_(states), state_(states.idle) {}

  // enter: void(u32 state)
  template <auto enter, typename Object>
  void init(Object* object, RunLoop& run_loop) {
    handler_ = [](void* owner, u32 state) { (static_cast<Object*>(owner)->*enter)(state); };
    owner_ = object;
    timer_.init<&SFMergingStateMachine::onTimer>(this);
    run_loop.addEventSource(timer_);
  }

  void want(u32 value);
  u32 wanted() const { return wanted_; }

  void request(u32 state, u64 delay = 0);  // microseconds
  void onTimer();

  u64 hold_time = 0;  // that it rests at least before it starts again, in microseconds

 private:
  static constexpr u32 kNone = ~0u;

  void proceed();
  void enter(u32 state, u64 now);

  const States states_;
  void (*handler_)(void* owner, u32 state) = nullptr;
  void* owner_ = nullptr;
  TimerRunLoopEventSource timer_{};

  u32 state_, requested_ = kNone;
  u64 deadline_ = 0, last_change_ = 0;
  u32 wanted_ = 0, wanted_later_ = 0;
  bool is_accepting_ = true, has_later_ = false, is_entering_ = false;
};
