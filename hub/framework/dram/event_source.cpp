#include "hub/framework/dram/event_source.h"

#include "hub/framework/log.h"
#include "kernel/power/power.h"

u32 HMX_dram_timeouts = 0;

void DRAMRunLoopEventSource::init(u32 (*action)(void*), void* context, RunLoop& run_loop) {
  action_ = action;
  context_ = context;
  awake_.init<&DRAMRunLoopEventSource::run_action>(this);
  run_loop.addEventSource(awake_);
  limit_.callback = [](void*) { ++HMX_dram_timeouts; };
  completion_.argument = this;
  completion_.function = [](void* self) {
    DRAMRunLoopEventSource& source = *static_cast<DRAMRunLoopEventSource*>(self);
    KSQ_timer_cancel(&source.limit_);
    source.awake_.signal();
  };
}

bool DRAMRunLoopEventSource::request() {
  State expected = idle;
  if (!__atomic_compare_exchange_n(&state_, &expected, requested, false, __ATOMIC_ACQ_REL, __ATOMIC_RELAXED))
    return false;
  _ksq_power_hold_update(true);
  KSQ_timer_call_after(&limit_, kDramPowerUpTimeout);
  dram_power_domain.enable_and_call(&completion_);
  return true;
}

u32 DRAMRunLoopEventSource::run_action() {
  if (state_ != requested) return 0;
  DRAMAccess::acquire();
  state_ = running;
  if (const u32 status = action_(context_)) HMX_assert_fail(status);
  if (finishes_itself) finish();
  return 0;
}

void DRAMRunLoopEventSource::finish() {
  if (state_ == idle) return;
  KSQ_timer_cancel(&limit_);
  awake_.clear();
  if (state_ == running) DRAMAccess::release();
  dram_power_domain.release();
  _ksq_power_hold_update(false);
  __atomic_store_n(&state_, idle, __ATOMIC_RELEASE);
}
