// Timers that tell a thread of the firmware. One may have struck just before it is cancelled, so whoever serves its
// event asks take() whether it still counts.
#pragma once
#include "kernel/time/timer.h"

void kpqTimerPost(void* argument);  // an EventTimer

class EventTimer {
 public:
  constexpr EventTimer(struct EventWord& word, u32 event) : word_(word), event_(event) {
    call_.callback = kpqTimerPost;
    call_.argument = this;
  }

  void after(u64 microseconds);
  void every(u64 microseconds);
  static constexpr u64 kShortestPeriod = 100;  // whatever the host wants, so that others have time, too
  void cancel();
  bool is_armed() const { return is_armed_; }
  bool take();  // it has struck, and nobody has cancelled it

 private:
  friend void kpqTimerPost(void* argument);

  _ksq_timer_call call_{};
  struct EventWord& word_;
  u32 event_;
  bool is_armed_ = false;
};
