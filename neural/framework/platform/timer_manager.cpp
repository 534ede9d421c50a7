#include "neural/framework/platform/timer_manager.h"

#include <algorithm>

#include "kernel/core/interrupts.h"

namespace {
constexpr u32 kNanosecondsPerMicrosecond =
    1000;  // nanoseconds in a microsecond; the kernel's timers use microseconds
}

CTimerManager::CTimerManager(const char* name, CObject* parent, u32 min_period, u32 max_period,
                             bool is_kernels_clock)
    : CObject(name, parent), min_period_(min_period), max_period_(max_period) {
  if (is_kernels_clock) rtosInstance = this;
}

CTimerManager::~CTimerManager() {
  Stop();
  if (rtosInstance == this) rtosInstance = nullptr;
}

void CTimerManager::Start(u32 period, int count, Callback callback, void* argument) {
  Stop();
  const InterruptGuard alone;
  callback_ = callback;
  argument_ = argument;
  remaining_ = count;
  is_started_ = true;
  call_.callback = TimerIteration;
  call_.argument = this;
  KSQ_timer_call_every(
      &call_, std::max(std::clamp(period, min_period_, max_period_) / kNanosecondsPerMicrosecond, 1u));
}

void CTimerManager::Stop() {
  const InterruptGuard alone;
  if (!is_started_) return;
  KSQ_timer_cancel(&call_);
  callback_ = nullptr;
  remaining_ = 0;
  is_started_ = false;
}

void CTimerManager::TimerIteration(void* argument) {
  auto& timer = *static_cast<CTimerManager*>(argument);
  ++timer.count_;
  if (timer.callback_) timer.callback_(timer.count_, timer.argument_);
  if (timer.remaining_ > 0 && --timer.remaining_ == 0) timer.Stop();
}

void CTimerManager::Info(PrintFunction out) const {
  CObject::Info(out);
  out("  [handle = %lu]\n", 0ul);
  if (!is_started_) {
    out("  started = NO\n");
  } else {
    if (remaining_ != kForever && callback_)
      out("  started = YES [%ld to go]\n", static_cast<long>(remaining_));
    else
      out("  started = %s\n", "YES [indefinite]");
    if (callback_) out("  call-back = %p\n", reinterpret_cast<void*>(callback_));
  }
  out("  max period [ns] = %ld\n", static_cast<long>(max_period_));
  out("  min period [ns] = %ld\n", static_cast<long>(min_period_));
}
