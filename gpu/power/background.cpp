// The background thread's part in switching the GPU off: it detects that no work is left, and that all data masters
// have stopped.
#include "gpu/buffers/parameter_buffer.h"
#include "gpu/checks/check.h"
#include "gpu/counters/firmware_sampler.h"
#include "gpu/hardware/translation.h"
#include "gpu/memory/settings.h"
#include "gpu/performance/performance_state.h"
#include "gpu/power/power.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/reports/usage.h"
#include "gpu/scheduling/parking.h"
#include "gpu/threads/events.h"
#include "gpu/threads/power_state.h"
#include "gpu/threads/recovery_state.h"
#include "gpu/work/state.h"

namespace {
u64 sleep_requested;  // time of the request to sleep

void run_on_power_thread(PowerEvent event) {
  kpqPostEvent(kpqPower, 1 << event);
  ignore(KSQ_semaphore_wait(&kpqPowerDownDone));
}

void sleep() {
  kpqPowerState = kOffForSleep;
  report(GpuEvent::kLowPowerReached, now() - sleep_requested);
  run_on_power_thread(kPowerDownToSleep);
  // If the GPU is still on, the performance control is about to switch it off for a part of the control period. The
  // coprocessor must not sleep before the GPU is off, so end_power_off_delay() calls this function again. If a recovery
  // switches the GPU off first, reset_power_state() does.
  if (kpqPerformanceState) {
    kpqPowerState |= kSleepRequested;
    return;
  }
  ignore(KSQ_semaphore_signal(&kpqPowerDownAck));
  ignore(KSQ_semaphore_wait(&kpqPowerDownResume));
}

void begin_sleep() {
  sleep_requested = now();
  report(GpuEvent::kLowPowerRequested, kpqPowerState);
  if (kpqPowerState & kGpuOn) {
    kpqPowerState |= kSleepRequested;
    kpqPostEvent(kpqInterrupt, kGpuPoweringDown);
    kpqParkDataMasters();
  } else if (kpqPowerState & kGpuOff) {
    sleep();
  } else if (kpqPowerState & kOffForPartOfPeriod) {
    kpqPowerState |= kSleepRequested;
  }
}

void end_sleep() {
  kpqPowerState = kGpuOff;
  kpqPostEvent(kpqBackground, kCheckAllDataMasters);
  report(GpuEvent::kLowPowerExited, has_remaining_work());
}

void start_power_off_delay() {
  if (kpqPowerState & kGpuOn) {
    kpqPowerState |= kOffRequested;
    kpqParkDataMasters();
    return;
  }
  if (kpqPowerState & kOffForSleep) kpqPowerState = kSleepRequested | kOffForPartOfPeriod;
  if (kpqPowerState & kGpuOff) kpqPowerState = (kpqPowerState & kSleepRequested) | kOffForPartOfPeriod;
  if (kpqPowerState & kOffForPartOfPeriod) kpqPostEvent(kpqPower, 1 << kRequestedPowerDown);
}

// Finishes what needs the GPU to be on, such as measurements and the use of parameter buffers. Call before the GPU is
// switched off.
void kpqWorkQuiesce() {
  finish_usage_measurement();
  {
    const LockGuard lock(kpqWorkStateLock);
    KPQParameterBufferCleanup(nullptr);
  }
  stop_sampler();
  const LockGuard lock(kpqWorkStateLock);
  kpqHALMaintenance();
}

bool should_power_down_when_idle() { return has_power_control() && kpqSettings.powers_down_when_idle; }

void end_power_off_delay() {
  if (kpqPowerState & kSleepRequested) {
    sleep();
    return;
  }
  kpqPowerState = kGpuOff;
  // The last work may have ended while the GPU was being switched off. Then its completion has been postponed.
  const bool has_postponed_completions = !kpqChannelSets.to_complete.is_empty();
  if (!has_remaining_work() && !has_postponed_completions && should_power_down_when_idle())
    run_on_power_thread(kIdlePowerDown);
  else
    kpqPostEvent(kpqBackground, kCheckAllDataMasters);
}

// Switches the GPU off. Call only when all data masters are parked.
void switch_gpu_off() {
  stop_periodic_checks();
  kpqWorkQuiesce();
  if (!(kpqPowerState & kOffRequested)) {
    sleep();
    return;
  }
  kpqPowerState = (kpqPowerState & kSleepRequested) | kOffForPartOfPeriod;
  kpqPostEvent(kpqPower, 1 << kRequestedPowerDown);
}

bool has_idled_long_enough() {
  const u32 mode = kpqStateArea->second_idle[0], passes = kpqStateArea->second_idle[1];
  return kpqIdlePasses >= kpqStateArea->idle_passes && (!mode || !passes || kpqSecondIdlePasses >= passes);
}

// Reports the idle time, and for each data master whether the host's count of work in flight is 0, as it should be.
void report_idle_time(GpuEvent event) {
  const auto& in_flight = kpqSharedTable->scheduler.in_flight;
  report(event, kpqIdlePasses, !in_flight[kVertex], !in_flight[kPixel], !in_flight[kCompute]);
}

void power_off_if_idle() {
  if (__atomic_load_n(&kpqBackground.bits, __ATOMIC_RELAXED) & kCheckAllDataMasters || has_remaining_work())
    return;
  if (!should_power_down_when_idle() || !has_idled_long_enough()) {
    report_idle_time(GpuEvent::kGpuIdle);
    return;
  }
  report_idle_time(GpuEvent::kIdlePowerDown);
  stop_periodic_checks();
  kpqWorkQuiesce();
  kpqPowerState = kGpuOff;
  run_on_power_thread(kIdlePowerDown);
}
}  // namespace

void kpqBackgroundPowerHandler(u32 event, u32&) {
  report(GpuEvent::kBackgroundThreadEventBegin, event);
  switch (event) {
    case kLowPowerBegin: begin_sleep(); break;
    case kLowPowerEnd: end_sleep(); break;
    case kPowerDownRequested: start_power_off_delay(); break;
    case kPowerDownPossible: end_power_off_delay(); break;
  }
  report(GpuEvent::kBackgroundThreadEventEnd, event);
}

void reset_power_state() {
  const bool shall_sleep = kpqPowerState & kSleepRequested;
  kpqPowerState = kGpuOff;
  if (shall_sleep) sleep();
}

void switch_off_if_unused() {
  if (!(kpqPowerState & kGpuOn) || kpqRecoveryState == GpuRecoveryRecord::kInProgress) return;
  if (!(kpqPowerState & kGpuPowerChanging)) {
    power_off_if_idle();
    return;
  }
  park_other_data_masters();
  if (are_all_data_masters_parked()) switch_gpu_off();
}
