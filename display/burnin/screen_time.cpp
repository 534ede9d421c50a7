#include "display/burnin/screen_time.h"

#include <utility>

#include "kernel/time/timer.h"

void ScreenTime::start() {
  if (!started_) started_ = _ksq_timebase_now();
}
void ScreenTime::stop() {
  if (const u64 start = std::exchange(started_, 0)) ticks_ += _ksq_timebase_now() - start;
}
void ScreenTime::restore(u64 seconds) {
  if (!std::exchange(is_restored_, true))
    before_ = seconds;
  else if (seconds > this->seconds())
    before_ += seconds - this->seconds();
}
u64 ScreenTime::seconds() const {
  const u64 running = started_ ? _ksq_timebase_now() - started_ : 0;
  return before_ + _ksq_timer_ticks_to_us(ticks_ + running) / 1'000'000;
}
