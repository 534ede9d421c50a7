// A timeout for the calling thread: ends its wait for an event or on a semaphore. If the thread has not blocked yet,
// but only announced an event with KSQ_THREAD_WAIT_OBJECT, it will not block after the timeout.
#pragma once
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

class TimeLimit {
 public:
  explicit TimeLimit(u64 microseconds);
  ~TimeLimit() { KSQ_timer_cancel(&end_); }
  TimeLimit(const TimeLimit&) = delete;

  bool has_expired() const { return has_expired_; }

 private:
  static void expire(void* limit);

  _ksq_thread* const thread_ = _ksq_current_threads[0];
  volatile bool has_expired_ = false;
  _ksq_timer_call end_;
};
