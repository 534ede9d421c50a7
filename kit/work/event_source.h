// What a workloop reacts to. An action runs on the workloop's thread, in its gate, once after any number of signals.
//
//   const auto source = make<ZLKEventSource>([this] { take_words(); });
//   ignore(getWorkloop()->addEventSource(source));
//   source->signal();  // from anywhere
//
//   const auto timer = make<ZLKTimerEventSource>([this] { poll(); });
//   ignore(getWorkloop()->addEventSource(timer));
//   timer->setInterval(1000, true);
//
// Others wait for an endpoint's words (mailbox_source.h) or for an interrupt line (interrupt_source.h).
#pragma once
#include <functional>
#include <vector>

#include "kernel/threads/lock.h"
#include "kit/work/workloop.h"

class ZLKEventSourceBase : public ZLKObject {
  KIT_CLASS(ZLKEventSourceBase, ZLKObject);

 public:
  using Action = std::function<void()>;
  explicit ZLKEventSourceBase(Action action) : action_(std::move(action)) {}

  virtual void enable() { _ksq_event_source_set_enabled(getKernelEventSource(), true); }
  virtual void disable();  // and forgets a signal
  bool isEnabled() { return _ksq_event_source_is_enabled(getKernelEventSource()); }
  virtual KSQ_event_source* getKernelEventSource() = 0;

 protected:
  virtual void runAction() { action_(); }
  static u32 worker(void* source);  // the action of the kernel's event source

 private:
  const Action action_;
};

class ZLKEventSource : public ZLKEventSourceBase {
  KIT_CLASS(ZLKEventSource, ZLKEventSourceBase);

 public:
  explicit ZLKEventSource(Action action) : ZLKEventSourceBase(std::move(action)) {
    _ksq_event_source_init(&record_, worker, static_cast<ZLKEventSourceBase*>(this));
  }
  ~ZLKEventSource() override { _ksq_event_source_detach(&record_); }

  IoStatus signal();
  virtual void clear();
  KSQ_event_source* getKernelEventSource() override { return &record_; }

 private:
  KSQ_event_source record_{};
};

class ZLKTimerEventSource : public ZLKEventSourceBase {
  KIT_CLASS(ZLKTimerEventSource, ZLKEventSourceBase);

 public:
  explicit ZLKTimerEventSource(Action action);
  ~ZLKTimerEventSource() override;

  void setInterval(u64 microseconds, bool repeating);  // counts from now
  void cancel();
  void enable() override;  // counts from now, too
  void disable() override;
  KSQ_event_source* getKernelEventSource() override { return &record_; }

 private:
  KSQ_timer_event_source record_{};
  u64 interval_ = 0;
  bool is_repeating_ = false;
};

// Pieces of work that any thread hands to the workloop.
class ZLKAsyncEventSource : public ZLKEventSource {
  KIT_CLASS(ZLKAsyncEventSource, ZLKEventSource);

 public:
  ZLKAsyncEventSource() : ZLKEventSource({}) {}
  IoStatus enqueue(Action work);

 protected:
  void runAction() override;

 private:
  _ksq_lock lock_;
  std::vector<Action> work_;  // guarded by lock_
};
