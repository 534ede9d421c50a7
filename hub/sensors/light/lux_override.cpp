#include "hub/sensors/light/lux_override.h"

void LuxOverride::attach(RunLoop& run_loop) {
  timer_.init<&LuxOverride::apply_due_record>(this);
  run_loop.addEventSource(timer_);
}

bool LuxOverride::add(const Record& record) {
  if (!waiting_.add(record)) return false;
  if (waiting_.count() == 1) apply_pending_overrides();
  return true;
}

void LuxOverride::apply_due_record() {
  apply(waiting_.pop_oldest());
  apply_pending_overrides();
}
void LuxOverride::apply(const Record& record) {
  constexpr float kEnd = 65535;
  is_active_ = record.lux != kEnd;
  if (is_active_) current_ = record;
}

// Applies the waiting light values up to the first one with a delay, which is applied after this delay.
void LuxOverride::apply_pending_overrides() {
  for (; !waiting_.is_empty(); apply(waiting_.pop_oldest()))
    if (const float delay = waiting_[0].delay; delay > 0)
      return timer_.signal_after(static_cast<u64>(delay * 1'000'000));
}
