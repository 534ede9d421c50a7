#include "display/library/event_source.h"

#include "kernel/exceptions/interrupts.h"

namespace GXV {

bool UPEventSource::enable() {
  _ksq_event_source_set_enabled(&source_, true);
  return true;
}
bool UPEventSource::disable() {
  _ksq_event_source_set_enabled(&source_, false);
  return true;
}

void UPInterruptEventSource::start(void* owner, u32 (*action)(void*), KSQ_workloop& workloop, u32 line) {
  owner_ = owner;
  action_ = action;
  line_ = line;
  _ksq_event_source_init(&source_, run, this);
  KSQ_require(_ksq_workloop_add_event_source(&workloop, &source_));
  if (line == kNoLine) return;
  KSQ_interrupt_attach(
      line, [](void* source) { static_cast<UPInterruptEventSource*>(source)->trigger(); }, this);
  ignore(KSQ_interrupt_enable(line));
}

UPInterruptEventSource::~UPInterruptEventSource() {
  if (line_ != kNoLine) _ksq_interrupt_detach(line_);
}

bool UPInterruptEventSource::enable() {
  UPEventSource::enable();
  if (line_ != kNoLine) ignore(KSQ_interrupt_enable(line_));
  return true;
}
bool UPInterruptEventSource::disable() {
  UPEventSource::disable();
  if (line_ != kNoLine) ignore(KSQ_interrupt_disable(line_));
  return true;
}

void UPInterruptEventSource::trigger() {
  if (filter_ && !filter_(owner_)) return;
  if (line_ != kNoLine && isEnabled()) ignore(KSQ_interrupt_disable(line_));
  ignore(_ksq_event_source_signal(&source_));
}

u32 UPInterruptEventSource::run(void* source) {
  auto& self = *static_cast<UPInterruptEventSource*>(source);
  self.action_(self.owner_);
  if (self.line_ != kNoLine && self.isEnabled()) ignore(KSQ_interrupt_enable(self.line_));
  return false;
}

GXVStatus UPTimerEventSource::setTimeoutUS(u32 microseconds) {
  return _ksq_timer_event_source_arm(&source_, microseconds, false) == KSQ_ST_OK ? GXV_OK : GXV_INVALID;
}

GXVStatus UPTimerEventSource::setDeadline(u64 ticks) {
  const u64 now = _ksq_timebase_now();
  if (ticks <= now) return GXV_INVALID;
  return setTimeoutUS(static_cast<u32>(_ksq_timer_ticks_to_us(ticks - now)));
}

}  // namespace GXV
