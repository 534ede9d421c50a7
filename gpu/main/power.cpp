// The power thread. It switches the GPU on and off, and chooses its performance state.
#include "gpu/power/power.h"

#include <initializer_list>

#include "gpu/counters/power_samples.h"
#include "gpu/hardware/gpu.h"
#include "gpu/main/threads.h"
#include "gpu/performance/control.h"
#include "gpu/performance/performance_state.h"
#include "gpu/performance/timers.h"
#include "gpu/power/power_controller.h"
#include "gpu/power/sequence.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/threads/events.h"
#include "gpu/threads/recovery_state.h"

using PowerRecord = GpuPowerRecord;

namespace {
void cancel_idle_timer() {
  if (!kpqIdleTimer.is_armed()) return;
  kpqIdleTimer.cancel();
  report(GpuEvent::kIdleTimerEnded, 0);
}

void start() {
  kpqShared.power->off_requested = 0;  // discards a request from before the firmware was restarted
  if (has_power_control() && kpqConfiguration.follows_host_power) register_coprocessor_power_callback();
  apply_power_controller_option();
  disable_power_sampling();
  kpqSharedTable->collections[0].is_active = 0;  // earlier counters have stopped, because the GPU was off
}

void power_up_gpu(PowerRecord& record) {
  if (kpqPerformanceState)
    kpqPostEvent(kpqInterrupt, kGpuIsOn);
  else
    kpqPowerHandlePowerUp(record, 1, false);
  ignore(KSQ_semaphore_signal(&kpqPowerDownDone));
}

void power_down_when_idle(PowerRecord& record) {
  if (record.transition != PowerRecord::kTurningOff && record.transition != PowerRecord::kOffUntilNeeded)
    kpqPowerHandlePowerDown(record, PowerRecord::kOffUntilNeeded, true);
  ignore(KSQ_semaphore_signal(&kpqPowerDownDone));
}

void power_down_for_rest_of_period(PowerRecord& record) {
  if (record.transition == PowerRecord::kOffForPartOfPeriod) return;
  record.off_requested = 0;
  if (record.transition == PowerRecord::kTurningOff) {
    kpqPowerHandlePowerDown(record, PowerRecord::kOffForPartOfPeriod, false);
    return;
  }
  kpqPostEvent(kpqBackground, kPowerDownPossible);
}

void keep_gpu_off_until_needed(PowerRecord& record) {
  record.transition = PowerRecord::kOffUntilNeeded;
  kpqArmIdleTimer();
}

void handle_control_period_end(PowerRecord& record) {
  if (kpqPeriodTimer.consume_expiry() && has_power_control()) end_control_period(record);
}

void handle_power_off_timer() {
  if (kpqOffTimer.consume_expiry()) kpqPostEvent(kpqBackground, kPowerDownPossible);
}

void handle_state_change_timer(PowerRecord& record) {
  if (kpqSwitchTimer.consume_expiry()) schedule_performance_state_change(record);
}

void handle_idle_timeout() {
  if (!kpqIdleTimer.consume_expiry()) return;
  report(GpuEvent::kIdleTimerEnded, 1);
  release_power_hold();
}

// For tests: changes to a random performance state.
void change_to_random_performance_state() {
  constexpr u32 kTimeout = 250;
  if (!kpqPerformanceState || !highest_performance_state()) return;
  const u64 counter = read_gpu_cycles();
  const u64 chance = counter ^ counter >> 8;
  const u32 state = static_cast<u32>(chance % highest_performance_state()) + 1;
  kpqPollKlompReg(state, kAfterPreviousChange, kTimeout);
}

void power_down_to_sleep(PowerRecord& record) {
  switch (record.transition) {
    case PowerRecord::kTurningOff: break;
    case PowerRecord::kOffUntilNeeded: cancel_idle_timer(); [[fallthrough]];
    case PowerRecord::kOffForPartOfPeriod:
      record.transition = PowerRecord::kOffForSleep;
      kpqArmIdleTimer();
      break;
    default: kpqPowerHandlePowerDown(record, PowerRecord::kOffForSleep, true);
  }
  ignore(KSQ_semaphore_signal(&kpqPowerDownDone));
}

void trace_power_values(PowerRecord& record) {
  report(GpuEvent::kPowerStatistics, static_cast<u32>(record.total_energy), record.temperature, record.power,
         record.power_ups);
  report(GpuEvent::kPowerUpsCounted, record.power_ups);
}

void dispatch_event(u32 event, PowerRecord& record) {
  switch (event) {
    case kStartPowerThread: start(); break;
    case kPowerUp: power_up_gpu(record); break;
    case kIdlePowerDown: power_down_when_idle(record); break;
    case kRequestedPowerDown: power_down_for_rest_of_period(record); break;
    case kPowerUpNotNeeded: keep_gpu_off_until_needed(record); break;
    case kGpuNeeded: cancel_idle_timer(); break;
    case kControlPeriodTimerExpired: handle_control_period_end(record); break;
    case kPowerOffTimerExpired: handle_power_off_timer(); break;
    case kStateChangeTimerExpired: handle_state_change_timer(record); break;
    case kIdleTimerExpired: handle_idle_timeout(); break;
    case kHostRequestsPower: record.host_request = 1; return;
    case kChangeToRandomPerformanceState: change_to_random_performance_state(); break;
    case kPowerDownToSleep: power_down_to_sleep(record); break;
    case kPowerStatistics: trace_power_values(record); break;
    default: return;  // needs no action; kpqPowerEventHandler() reports all events to the host
  }
}

void kpqPowerEventHandler(u32 event, u32&) {
  PowerRecord& record = *kpqShared.power;
  report(GpuEvent::kPowerThreadEventBegin, event, record.mode, record.transition, record.target_level);
  dispatch_event(event, record);
  report(GpuEvent::kPowerThreadEventEnd, event, record.mode, record.transition, record.target_level);
}

void kpqPowerHold(u32 event, u32& remaining) {
  if (event == kPausePowerThread) {
    kpqPower.hold(remaining, kpqRecoveryDropsWork);
    return;
  }
  // The recovery has switched the GPU off. This is only done now, since the GPU may have been switched on while this
  // thread was held, which starts timers and may request to switch the GPU off for a part of the control period. The
  // recovery has also discarded the background thread's event that would fulfil such a request.
  if (kpqPower.discards_events()) {
    for (EventTimer* const timer : {&kpqPeriodTimer, &kpqSwitchTimer, &kpqOffTimer, &kpqIdleTimer})
      timer->cancel();
    kpqShared.power->off_requested = 0;
  }
  kpqPower.release(remaining);
}

constexpr EventHandler on(u32 event) { return {1u << event, kpqPowerEventHandler, event}; }
constexpr EventHandler kPowerHandlers[] = {
    on(kPowerStatistics),
    {1 << kResumePowerThread, kpqPowerHold, kResumePowerThread},
    {1 << kPausePowerThread, kpqPowerHold, kPausePowerThread},
    on(kStartPowerThread),
    on(kPowerUp),
    on(kPowerDownToSleep),
    on(kRequestedPowerDown),
    on(kIdlePowerDown),
    on(kPowerOffTimerExpired),
    on(kPowerUpNotNeeded),
    on(kIdleTimerExpired),
    on(kGpuNeeded),
    on(kStateChangeTimerExpired),
    on(kUnusedPowerEvent),
    on(kControlPeriodTimerExpired),
    on(kPowerTablesChanged),
    on(kWakePowerThread),
    on(kHostRequestsPower),
    on(kChangeToRandomPerformanceState),
    on(kPowerUnused2),
};
}  // namespace

void kpqPowerThread(void*) {
  for (;;) kpqPower.serve(kpqPower.wait(), kPowerHandlers);
}
