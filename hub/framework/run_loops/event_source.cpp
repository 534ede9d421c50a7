#include "hub/framework/run_loops/event_source.h"

void _hmx_small_timer_arm(KSQ_timer_event_source& source, u64 once, u64 period) {
  ignore(_ksq_timer_event_source_arm(&source, period ? period : once, period != 0));
}

void _hmx_timer_source_stop(KSQ_timer_event_source& source) {
  _ksq_timer_event_source_cancel(&source);
  _ksq_event_source_clear(&source);
}

void TimerRunLoopEventSource::arm(u64 duration, bool repeats) {
  interval = duration;
  periodic = repeats;
  HMX_event_source_enable(*this);
  if (duration) return _hmx_small_timer_arm(*this, duration, repeats ? duration : 0);
  _ksq_timer_event_source_cancel(this);
  signal();
}

void TimerRunLoopEventSource::cancel() {
  disable();
  _ksq_timer_event_source_cancel(this);
}

void TimerRunLoopEventSource::stop() {
  disable();
  _hmx_timer_source_stop(*this);
}
