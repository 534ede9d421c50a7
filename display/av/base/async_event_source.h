// Has a service do something soon, in its gate, but on a thread of its own: so the action may sleep there, while the
// service's workloop goes on with interrupts and events. However often it is asked for, it happens once.
//
// It is let go of outside the gate.
#pragma once
#include <functional>

#include "kit/services/service.h"
#include "kit/work/event_source.h"

class PYXAVAsyncEventSource : public ZLKObject {
  KIT_CLASS(PYXAVAsyncEventSource, ZLKObject);

 public:
  using Action = std::function<void()>;
  static Ref<PYXAVAsyncEventSource> create(Action action, ZLKService& owner,
                                           const char* name);  // perhaps null

  PYXAVAsyncEventSource(Action action, Ref<ZLKWorkloop> workloop, const char* name);
  ~PYXAVAsyncEventSource() override;

  void signal() { signalAfter(0); }
  void signalAfter(u64 microseconds);  // counts from now, also for what was asked for before

  // Nothing is asked for any more, and a running action has ended, unless that takes ten seconds. Not from the action.
  void cancel();
  void disable();  // the same, for good

 private:
  void act();
  bool wait_for_action();

  const Action action_;
  const Ref<ZLKWorkloop> workloop_, thread_;  // the owner's; its own
  Ref<ZLKTimerEventSource> timer_;
  const bool fails_hard_;

  _ksq_lock lock_;
  u32 cancellers_ = 0;       // guarded by lock_
  bool is_pending_ = false;  // likewise
  bool is_running_ = false;  // belongs to the gate
};
