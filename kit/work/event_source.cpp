#include "kit/work/event_source.h"

#include "kernel/exceptions/interrupts.h"
#include "kit/log.h"

u32 ZLKEventSourceBase::worker(void* context) {
  auto* const source = static_cast<ZLKEventSourceBase*>(context);
  const Ref<ZLKEventSourceBase> held(source);  // the action may take it off the workloop
  source->runAction();
  return false;
}

void ZLKEventSourceBase::disable() {
  _ksq_event_source_set_enabled(getKernelEventSource(), false);
  _ksq_event_source_clear(getKernelEventSource());
}

IoStatus ZLKEventSource::signal() {
  const KSQ_status status = _ksq_event_source_signal(&record_);
  return io_status(status);
}

ZLKTimerEventSource::ZLKTimerEventSource(Action action) : ZLKEventSourceBase(std::move(action)) {
  _ksq_timer_event_source_init(&record_, worker, static_cast<ZLKEventSourceBase*>(this));
}

ZLKTimerEventSource::~ZLKTimerEventSource() {
  cancel();
  _ksq_event_source_detach(&record_);
}

void ZLKTimerEventSource::setInterval(u64 microseconds, bool repeating) {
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

Ref<ZLKMailboxEventSource> ZLKMailboxEventSource::create(_ksq_endpoint_handle handle, Action action,
                                                         Filter filter) {
  auto source = make<ZLKMailboxEventSource>(std::move(action), std::move(filter));
  const KSQ_status status = KSQ_mbi_endpoint_attach(handle, endpoint_rcv_callback, source.get());
  if (!KSQ_ST_IS_ERROR(status)) return source;
  zlk_log(kLogErrors, "[%s] error: attach failed: %#x 0x%x", source->class_name(), handle, +status);
  return nullptr;
}

bool ZLKMailboxEventSource::endpoint_rcv_callback(void* context, u64 word) {
  auto* const source = static_cast<ZLKMailboxEventSource*>(context);
  if (source->filter_ && source->filter_(word)) return true;
  ignore(source->signal());
  return false;
}

ZLKInterruptEventSource::ZLKInterruptEventSource(Action action, Filter filter, u32 line)
    : ZLKEventSource(std::move(action)), filter_(std::move(filter)), line_(line) {
  KSQ_interrupt_attach(line, handle, this);
}

ZLKInterruptEventSource::~ZLKInterruptEventSource() { _ksq_interrupt_detach(line_); }

void ZLKInterruptEventSource::enable() {
  ignore(KSQ_interrupt_enable(line_));
  ZLKEventSource::enable();
}

void ZLKInterruptEventSource::disable() {
  ignore(KSQ_interrupt_disable(line_));
  ZLKEventSource::disable();
}

void ZLKInterruptEventSource::handle(void* context) {
  auto* const source = static_cast<ZLKInterruptEventSource*>(context);
  source->clear();
  if (source->filter_()) ignore(source->signal());
}
