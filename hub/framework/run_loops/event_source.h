// Event sources trigger actions on a run loop. A source is initialized once with a member function and added to a run
// loop, which calls the function once for all signals since the last call:
//
//   drain_.init<&Gyroscope::drain>(this);
//   run_loop.addEventSource(drain_);
//   ...
//   drain_.signal();
//
// If the function returns a value other than 0 or false, it is called again.
#pragma once
#include "kernel/threads/workloop.h"

// Initializes a kernel event source that also records how often and how long it runs.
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
// Enables an event source. Runs the action immediately if a signal was pending when the source was disabled.
inline void HMX_event_source_enable(KSQ_event_source& source) {
  _ksq_event_source_set_enabled(&source, true);
}

// Common part of the services' event sources.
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

  void signal() { ignore(_ksq_event_source_signal(this)); }  // can be called from any context
  // Signals to a disabled source are lost. A signal that is already pending is stored until the source is enabled.
  void disable() { _ksq_event_source_set_enabled(this, false); }
  void clear() { _ksq_event_source_clear(this); }

  KSQ_event_timing times{};
};

using RunLoopEventSource = EventSource<KSQ_event_source>;

// Signals the source once after `once` microseconds or, if `period` is not 0, every `period` microseconds.
void _hmx_small_timer_arm(KSQ_timer_event_source& source, u64 once, u64 period);
void _hmx_timer_source_stop(KSQ_timer_event_source& source);

// Calls its function once after a duration, or periodically. Times are in microseconds; 0 calls the function
// immediately.
class TimerRunLoopEventSource : public EventSource<KSQ_timer_event_source> {
 public:
  void signal_after(u64 duration) { arm(duration, false); }
  void signal_every(u64 period) { arm(period, true); }
  void arm() { arm(interval, periodic); }  // repeats the last setting
  // Stops the timer. If it has expired but its function has not run yet, the next arm() calls the function immediately.
  void cancel();
  void stop();  // like cancel(), but the next arm() ignores an earlier expiry

  u64 interval = 0;
  bool periodic = false;

 private:
  void arm(u64 duration, bool repeats);
};
