#include "kernel/time/timesync.h"

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/method_run.h"
#include "kernel/time/timer.h"

KSQ_METHODS kTimeSynchronisationMethods[3] = {method<&TimeSynchronisation::control>, _ksq_dev_bad_method,
                                              _ksq_dev_bad_method};

KSQ_status TimeSynchronisation::start() {
  if (!timer) timer = &KSQ_dev_decrementer;
  if (!source_clock) return KSQ_ST_OK;
  const KSQ_status status = _ksq_dev_control(source_clock, KSQ_DEV_INIT);
  if (status == KSQ_ST_OK) arm_next_deadline();
  return status;
}

void TimeSynchronisation::arm_next_deadline() {
  u64 deadline;
  if (_ksq_timer_next_deadline(&deadline) == KSQ_ST_OK) _ksq_timer_arm_time(timer, deadline);
}

void TimeSynchronisation::suspend_secondary_timer() {
  ignore(_ksq_dev_control(secondary_timer, KSQ_DEV_STOP));
}

void TimeSynchronisation::resume_timers() {
  if (handled_restart_count_ != _arm_restart_count) {
    handled_restart_count_ = _arm_restart_count;
    ignore(_ksq_dev_control(timer, KSQ_DEV_WAKE));
    arm_next_deadline();
  }
  if (secondary_timer) ignore(_ksq_dev_control(secondary_timer, KSQ_DEV_INIT));
}

KSQ_status TimeSynchronisation::control(u32 selector, u64 argument, void* result) {
  switch (selector) {
    case KSQ_DEV_INIT: return start();
    case KSQ_DEV_STOP:
    case KSQ_DEV_RESET: return KSQ_ST_OK;
    case KSQ_DEV_IDLE: suspend(); return KSQ_ST_OK;
    case KSQ_DEV_WAKE: resume(); return KSQ_ST_OK;
    default: return _ksq_dev_common_control(kTimeSynchronisationMethods, selector, argument, result);
  }
}
