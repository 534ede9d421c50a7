#include "kernel/threads/time_limit.h"

#include "kernel/scheduler/scheduler.h"

TimeLimit::TimeLimit(u64 microseconds) {
  end_.callback = expire;
  end_.argument = this;
  KSQ_timer_call_after(&end_, microseconds);
}

void TimeLimit::expire(void* limit) {
  TimeLimit* const self = static_cast<TimeLimit*>(limit);
  const UnmeasuredInterruptGuard guard;
  self->has_expired_ = true;
  end_wait(self->thread_, KSQ_ST_TIMED_OUT, guard);
}
