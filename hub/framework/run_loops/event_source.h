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
#include <type_traits>

#include "kernel/threads/workloop.h"

// What all of them share. How often and how long a source has run stands in `times`.
template <typename KernelSource>
class EventSource : public KernelSource {
 public:
  template <auto function, typename Object>
  void init(Object* object) {
    init(call_member<function, Object>, object);
  }
  void init(u32 (*function)(void* context), void* context) {
    if constexpr (std::is_same_v<KernelSource, KSQ_timer_event_source>)
      _ksq_timer_event_source_init(this, function, context);
    else
      _ksq_event_source_init(this, function, context);
    _ksq_event_source_attach_timing(this, &times);
  }

  void signal() { ignore(_ksq_event_source_signal(this)); }  // from anywhere
  void enable() { _ksq_event_source_set_enabled(this, true); }
  void disable() { _ksq_event_source_set_enabled(this, false); }  // it keeps in mind that it was signalled
  void clear() { _ksq_event_source_clear(this); }

  KSQ_event_timing times{};
};

using RunLoopEventSource = EventSource<KSQ_event_source>;

// Calls when a time has passed, or regularly. Durations are microseconds; 0 calls at once.
class TimerRunLoopEventSource : public EventSource<KSQ_timer_event_source> {
 public:
  void after(u64 duration) { arm(duration, false); }
  void every(u64 period) { arm(period, true); }
  void arm() { arm(interval, periodic); }  // as the last time
  void cancel();                           // if the time has passed already, the next arm() calls at once
  void stop() { cancel(), clear(); }

  u64 interval = 0;
  bool periodic = false;

 private:
  void arm(u64 duration, bool repeats);
};
