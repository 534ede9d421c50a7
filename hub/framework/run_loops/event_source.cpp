#include "hub/framework/run_loops/event_source.h"

void TimerRunLoopEventSource::arm(u64 duration, bool repeats) {
  interval = duration;
  periodic = repeats;
  enable();
  if (duration) return ignore(_ksq_timer_event_source_arm(this, duration, repeats));
  _ksq_timer_event_source_cancel(this);
  signal();
}

void TimerRunLoopEventSource::cancel() {
  disable();
  _ksq_timer_event_source_cancel(this);
}
