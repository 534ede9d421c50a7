// Timers that post an event to one of the firmware's threads. A timer may expire just before it is cancelled, so the
// event's handler must call consume_expiry() to check whether the event is still valid.
#pragma once
#include "kernel/time/timer.h"

void kpqTimerPost(void* argument);  // `argument` is an EventTimer

class EventTimer {
 public:
  constexpr EventTimer(struct EventWord& word, u32 event) : word_(word), event_(event) {
    call_.callback = kpqTimerPost;
    call_.argument = this;
  }

  void start_once(u64 microseconds);
  void start_periodic(u64 microseconds);
  // The shortest period in microseconds. Shorter ones from the host's settings are raised to it, so that other threads
  // can run, too.
  static constexpr u64 kMinPeriod = 100;
  void cancel();
  bool is_armed() const { return is_armed_; }
  bool consume_expiry();  // returns whether the timer has expired without being cancelled

 private:
  friend void kpqTimerPost(void* argument);

  _ksq_timer_call call_{};
  struct EventWord& word_;
  u32 event_;
  bool is_armed_ = false;
};
