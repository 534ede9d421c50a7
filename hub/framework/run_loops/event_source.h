// What makes a run loop act. A source is made once, added to a run loop, and calls a member function there, once for all
// signals since the last call:
//
//   drain_.init<&Gyroscope::drain>(this);
//   run_loop.addEventSource(drain_);
//   ...
//   drain_.signal();
//
// A function that returns something other than 0 or false is called again.
#pragma once
#include "kernel/threads/workloop.h"

// The kernel's sources with their times: how often and how long each has run.
inline void _hmx_event_source_init(KSQ_event_source& source, u32 (*action)(void* context), void* context,
                                   KSQ_event_timing& times) {
  _ksq_event_source_init(&source, action, context);
  _ksq_event_source_attach_timing(&source, &times);
}
inline void _hmx_event_source_init(KSQ_timer_event_source& source, u32 (*action)(void* context),
                                   void* context, KSQ_event_timing& times) {
  _ksq_timer_event_source_init(&source, action, context);
  _ksq_event_source_attach_timing(&source, &times);
}
// It acts at once if it was signalled meanwhile.
inline void HMX_event_source_enable(KSQ_event_source& source) {
  _ksq_event_source_set_enabled(&source, true);
}

// What all sources of the services share.
template <typename KernelSource>
class EventSource : public KernelSource {
 public:
  template <auto function, typename Object>
  void init(Object* object) {
    init(call_member<function, Object>, object);
  }
  void init(u32 (*function)(void* context), void* context) {
    _hmx_event_source_init(*this, function, context, times);
  }

  void signal() { ignore(_ksq_event_source_signal(this)); }       // from anywhere
  void disable() { _ksq_event_source_set_enabled(this, false); }  // it keeps in mind that it was signalled
  void clear() { _ksq_event_source_clear(this); }

  KSQ_event_timing times{};
};

using RunLoopEventSource = EventSource<KSQ_event_source>;

// Microseconds. With a period it signals regularly, else once.
void _hmx_small_timer_arm(KSQ_timer_event_source& source, u64 once, u64 period);
void _hmx_timer_source_stop(KSQ_timer_event_source& source);

// Calls when a time has passed, or regularly. Durations are microseconds; 0 calls at once.
class TimerRunLoopEventSource : public EventSource<KSQ_timer_event_source> {
 public:
  void after(u64 duration) { arm(duration, false); }
  void every(u64 period) { arm(period, true); }
  void arm() { arm(interval, periodic); }  // as the last time
  void cancel();                           // if the time has passed already, the next arm() calls at once
  void stop();

  u64 interval = 0;
  bool periodic = false;

 private:
  void arm(u64 duration, bool repeats);
};
