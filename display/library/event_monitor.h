// A timer with the states idle, armed and expired. When the time is over, it calls a function of its owner inside the
// workloop's gate, unless it was cancelled.
//
//   settings_frame_.init<&FramePacing::submit_settings_frame>(*this, workloop);
//   settings_frame_.arm(25'000);
#pragma once
#include "display/library/event_source.h"

class UPEventMonitor {
 public:
  enum State : u32 { kIdle, kArmed, kExpired };

  // `expired` is called when the time is over.
  template <auto expired, typename Owner>
  void init(Owner& owner, KSQ_workloop& workloop) {
    owner_ = &owner;
    expired_ = call_member<expired, Owner>;
    timer_.init<&UPEventMonitor::timer_fired>(*this, workloop);
  }

  void arm(u32 microseconds);  // starts the timer; if it is already armed, the time begins again
  void cancel();
  State state() const { return state_; }
  bool is_armed() const { return state_ == kArmed; }

 private:
  void timer_fired();

  GXV::UPTimerEventSource timer_;
  void* owner_ = nullptr;
  u32 (*expired_)(void*) = nullptr;
  State state_ = kIdle;
};
