#include "kit/work/event_source.h"

#include "kit/log.h"

u32 ZLKEventSourceBase::worker(void* context) {
  auto* const source = static_cast<ZLKEventSourceBase*>(context);
  const Ref<ZLKEventSourceBase> held(source);  // the action may remove the source from the workloop
  source->log_lifecycle("worker");
  source->runAction();
  return false;
}

void ZLKEventSourceBase::disable() {
  log_lifecycle("disable");
  set_enabled(false);
  _ksq_event_source_clear(&record_);
}

void ZLKEventSource::clear() {
  log_lifecycle("clear");
  _ksq_event_source_clear(&record_);
}

IoStatus ZLKEventSource::signal() {
  log_lifecycle("signal");
  const KSQ_status status = _ksq_event_source_signal(&record_);
  if (status != KSQ_ST_OK) zlk_log(kLogErrors, "[%s] signal:0x%x", class_name(), status);
  return io_status(status);
}

void ZLKTimerEventSource::cancel() {
  log_lifecycle("cancel");
  _ksq_timer_event_source_cancel(&record_);
}

void ZLKTimerEventSource::setInterval(u64 microseconds, bool repeating) {
  log_lifecycle("set timer fire interval :%llu us, repeating: %x",
                static_cast<unsigned long long>(microseconds), repeating);
  interval_ = microseconds;
  is_repeating_ = repeating;
  enable();
}

void ZLKTimerEventSource::enable() {
  ZLKEventSourceBase::enable();
  ignore(_ksq_timer_event_source_arm(&record_, interval_, is_repeating_));
}

void ZLKTimerEventSource::disable() {
  cancel();
  ZLKEventSourceBase::disable();
}

IoStatus ZLKAsyncEventSource::enqueue(Action work) {
  {
    const LockGuard lock(lock_);
    work_.push_back(std::move(work));
  }
  return signal();
}

void ZLKAsyncEventSource::runAction() {
  for (std::vector<Action> work;; work.clear()) {
    {
      const LockGuard lock(lock_);
      work.swap(work_);
    }
    if (work.empty()) return;
    for (Action& piece : work) std::exchange(piece, {})();
  }
}
