#include "display/library/event_monitor.h"

void UPEventMonitor::arm(u32 microseconds) {
  state_ = kArmed;
  static_cast<void>(timer_.set_timeout_us(microseconds));
}

void UPEventMonitor::cancel() {
  timer_.cancel();
  state_ = kIdle;
}

// Does nothing if `cancel` was called after the timer had expired, but before this function ran.
void UPEventMonitor::timer_fired() {
  if (state_ != kArmed) return;
  state_ = kExpired;
  expired_(owner_);
}
