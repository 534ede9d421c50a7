#include "hub/framework/run_loops/pulse_monitor.h"

#include "kernel/crash.h"

namespace {
constexpr u64 kPulseMonitorPeriod = 100'000;  // in microseconds

struct Listener {
  explicit Listener(RunLoop& run_loop) : run_loop(run_loop) { pulse.init<&Listener::on_pulse>(this); }
  void on_pulse() { has_answered = true; }

  RunLoop& run_loop;
  RunLoopEventSource pulse{};
  bool has_answered = false;
  Listener* next = nullptr;
};

constinit _ksq_lock lock;  // protects the list of listeners and the pause counter
constinit Listener* first_listener = nullptr;
constinit u32 pauses = 0;

void check(void*);
// This timer does not wake the core: while the core sleeps, no run loop can be blocked.
constinit _ksq_timer_call timer{.callback = check, .is_deferrable = true};

void signal_all_listeners() {
  for (Listener* listener = first_listener; listener; listener = listener->next) {
    listener->has_answered = false;
    listener->pulse.signal();
  }
  KSQ_timer_call_after(&timer, kPulseMonitorPeriod);
}

void check(void*) {
  for (const Listener* listener = first_listener; listener; listener = listener->next)
    if (!listener->has_answered) KSQ_abort("No pulse on %p", static_cast<void*>(&listener->run_loop));
  signal_all_listeners();
}
}  // namespace

void HMX_pulse_monitor_watch(RunLoop& run_loop) {
  Listener* const listener = new Listener(run_loop);
  run_loop.addEventSource(listener->pulse);
  const LockGuard guard(lock);
  KSQ_timer_cancel(&timer);
  listener->next = first_listener;
  first_listener = listener;
  if (!pauses) signal_all_listeners();
}

void HMX_pulse_monitor_pause() {
  const LockGuard guard(lock);
  if (pauses++ == 0) KSQ_timer_cancel(&timer);
}

void HMX_pulse_monitor_resume() {
  const LockGuard guard(lock);
  if (--pauses == 0) signal_all_listeners();
}

void HMX_pulse_monitor_power_changed(void*, const KSQ_power_change& change) {
  if (change.is_idle) return;  // the core only idles when all run loops have responded
  if (change.begins_sleep) HMX_pulse_monitor_pause();
  if (change.ends_sleep) HMX_pulse_monitor_resume();
}

void HMX_pulse_monitor_set(bool is_paused) {
  static constinit bool was_paused = false;
  if (std::exchange(was_paused, is_paused) == is_paused) return;
  if (is_paused)
    HMX_pulse_monitor_pause();
  else
    HMX_pulse_monitor_resume();
}
