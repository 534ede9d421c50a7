#include "display/library/event_source.h"

namespace GXV {

void UPInterruptEventSource::start(void* owner, u32 (*action)(void*), KSQ_workloop& workloop, u32 line) {
  owner_ = owner;
  action_ = action;
  UPEventSource::start(run, this, workloop);
  attach_interrupt(
      line, [](void* source) { static_cast<UPInterruptEventSource*>(source)->trigger(); }, this);
  set_interrupt_enabled(true);
}

void UPInterruptEventSource::trigger() {
  if (filter_ && !filter_(owner_)) return;
  if (isEnabled()) set_interrupt_enabled(false);
  ignore(_ksq_event_source_signal(&record_));
}

u32 UPInterruptEventSource::run(void* source) {
  auto& self = *static_cast<UPInterruptEventSource*>(source);
  self.action_(self.owner_);
  if (self.isEnabled()) self.set_interrupt_enabled(true);
  return false;
}

GXVStatus UPTimerEventSource::set_timeout_us(u32 microseconds) {
  return _ksq_timer_event_source_arm(&record_, microseconds, false) == KSQ_ST_OK ? GXV_OK : GXV_INVALID;
}

GXVStatus UPTimerEventSource::set_deadline(u64 ticks) {
  const u64 now = _ksq_timebase_now();
  if (ticks <= now) return GXV_INVALID;
  return set_timeout_us(static_cast<u32>(_ksq_timer_ticks_to_us(ticks - now)));
}

}  // namespace GXV
