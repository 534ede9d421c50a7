// Runs an action of a service in the service's gate (its lock), but on a separate thread. So the action may sleep while
// the service's workloop continues with interrupts and events. Several requests before the action runs cause a single
// run.
//
// The last reference to an event source must be released outside the gate.
#pragma once
#include <functional>

#include "kit/services/service.h"
#include "kit/work/event_source.h"

class PYXAVAsyncEventSource : public ZLKObject {
  KIT_CLASS(PYXAVAsyncEventSource, ZLKObject);

 public:
  using Action = std::function<void()>;
  static Ref<PYXAVAsyncEventSource> create(Action action, ZLKService& owner,
                                           const char* name);  // null if memory is exhausted

  PYXAVAsyncEventSource(Action action, Ref<ZLKWorkloop> workloop, const char* name);
  ~PYXAVAsyncEventSource() override;

  void signal() { signalAfter(0); }
  void signalAfter(u64 microseconds);  // replaces the time of an earlier request

  // Cancels the pending action and waits until a running one has ended, for at most ten seconds. Must not be called
  // from the action.
  void cancel();
  void disable();  // as `cancel`, but permanently

 private:
  void run_action();
  bool wait_for_action();

  const Action action_;
  const Ref<ZLKWorkloop> workloop_, thread_;  // the workloops of the owner and of the action's thread
  Ref<ZLKTimerEventSource> timer_;
  const bool fails_hard_;

  _ksq_lock lock_;
  u32 cancellers_ = 0;       // number of active calls of `cancel`; protected by `lock_`
  bool is_pending_ = false;  // whether the timer will run the action; protected by `lock_`
  bool is_running_ = false;  // whether the action is running; protected by the gate of `workloop_`
};
