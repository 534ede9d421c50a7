// Event sources that services hold as objects, with their own actions
//
//   const auto source = make<ZLKEventSource>([this] { handle_words(); });
//   ignore(getWorkloop()->addEventSource(source));
//   source->signal();  // from any context
//
//   const auto timer = make<ZLKTimerEventSource>([this] { poll(); });
//   ignore(getWorkloop()->addEventSource(timer));
//   timer->setInterval(1000, true);
//
// Other sources wait for words of an endpoint (mailbox_source.h) or for an interrupt (interrupt_source.h).
#pragma once
#include <functional>
#include <vector>

#include "kernel/scheduler/lock.h"
#include "kit/work/source.h"
#include "kit/work/workloop.h"

class ZLKEventSourceBase : public ZLKObject, public WorkloopEventSource {
  KIT_CLASS(ZLKEventSourceBase, ZLKObject);

 public:
  using Action = std::function<void()>;
  explicit ZLKEventSourceBase(Action action) : action_(std::move(action)) { init(worker, this); }

  virtual void enable() { set_enabled(true); }
  virtual void disable();  // also clears a pending signal
  KSQ_event_source* getKernelEventSource() { return &record_; }

 protected:
  virtual void runAction() { action_(); }

 private:
  static u32 worker(void* source);

  const Action action_;
};

class ZLKEventSource : public ZLKEventSourceBase {
  KIT_CLASS(ZLKEventSource, ZLKEventSourceBase);

 public:
  using ZLKEventSourceBase::ZLKEventSourceBase;

  IoStatus signal();
  virtual void clear();
};

class ZLKTimerEventSource : public ZLKEventSourceBase {
  KIT_CLASS(ZLKTimerEventSource, ZLKEventSourceBase);

 public:
  using ZLKEventSourceBase::ZLKEventSourceBase;

  void setInterval(u64 microseconds, bool repeating);  // restarts the interval
  void cancel();
  void enable() override;  // also restarts the interval
  void disable() override;

 private:
  u64 interval_ = 0;
  bool is_repeating_ = false;
};

// Runs functions on the workloop. Any thread can add them.
class ZLKAsyncEventSource : public ZLKEventSource {
  KIT_CLASS(ZLKAsyncEventSource, ZLKEventSource);

 public:
  ZLKAsyncEventSource() : ZLKEventSource(Action()) {}
  IoStatus enqueue(Action work);

 protected:
  void runAction() override;

 private:
  _ksq_lock lock_;
  std::vector<Action> work_;  // protected by `lock_`
};
