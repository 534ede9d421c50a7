#include "hub/sensors/light/lux_override.h"

void LuxOverride::attach(RunLoop& run_loop) {
  timer_.init<&LuxOverride::play>(this);
  run_loop.addEventSource(timer_);
}

bool LuxOverride::add(const Record& record) {
  if (!waiting_.push(record, false)) return false;
  if (waiting_.count() == 1) apply_next();
  return true;
}

void LuxOverride::play() {
  if (waiting_.is_empty()) return;
  const Record record = waiting_.take_oldest();
  constexpr float kEnd = 65535;
  is_active_ = record.lux != kEnd;
  if (is_active_) current_ = record;
  apply_next();
}

// At once, or when its delay has passed.
void LuxOverride::apply_next() {
  if (waiting_.is_empty()) return;
  const float delay = waiting_[0].delay;
  if (delay > 0) return timer_.after(static_cast<u64>(delay * 1'000'000));
  play();
}
