#include "gpu/threads/event_timer.h"

#include <algorithm>
#include <utility>

#include "gpu/threads/worker.h"

void kpqTimerPost(void* argument) {
  const EventTimer& timer = *static_cast<const EventTimer*>(argument);
  kpqPostEvent(timer.word_, timer.event_);
}

void EventTimer::start_once(u64 microseconds) {
  is_armed_ = true;
  KSQ_timer_call_after(&call_, microseconds);
}

void EventTimer::start_periodic(u64 microseconds) {
  is_armed_ = true;
  KSQ_timer_call_every(&call_, std::max(microseconds, kMinPeriod));
}

void EventTimer::cancel() {
  if (!is_armed_) return;
  is_armed_ = false;
  KSQ_timer_cancel(&call_);
}

bool EventTimer::consume_expiry() { return std::exchange(is_armed_, false); }
