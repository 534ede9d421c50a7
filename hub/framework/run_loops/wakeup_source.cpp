#include "hub/framework/run_loops/wakeup_source.h"

#include "hub/framework/log.h"
#include "kernel/crash.h"

void IOPWakeupRunLoopEventSource::attach(u32 (*function)(void*), void* context, RunLoop& run_loop) {
  function_ = function;
  context_ = context;
  request_.init<&IOPWakeupRunLoopEventSource::request_power>(this);
  awake_.init<&IOPWakeupRunLoopEventSource::run_action>(this);
  limit_.init<&IOPWakeupRunLoopEventSource::abort_on_timeout>(this);
  completion_.function = [](void* awake) { static_cast<RunLoopEventSource*>(awake)->signal(); };
  completion_.argument = &awake_;
  run_loop.addEventSource(request_);
  run_loop.addEventSource(awake_);
  run_loop.addEventSource(limit_);
}

void IOPWakeupRunLoopEventSource::request_power() {
  if (std::exchange(is_waking_, true)) return;
  if (time_limit_) limit_.signal_after(time_limit_);
  domain_.enable_and_call(&completion_);
}

void IOPWakeupRunLoopEventSource::run_action() {
  limit_.stop();
  if (!std::exchange(is_waking_, false)) return;
  if (!domain_.is_ready()) KSQ_abort("IOPWakeupRunLoopEventSource error");
  if (const u32 status = function_(context_)) HMX_assert_fail(status);
  domain_.release();
}

void IOPWakeupRunLoopEventSource::abort_on_timeout() { KSQ_abort("IOPWakeupRunLoopEventSource timeout"); }
