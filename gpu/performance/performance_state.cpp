#include "gpu/performance/performance_state.h"

#include "gpu/performance/control.h"
#include "gpu/performance/registers.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/reports/log.h"
#include "gpu/reports/statistics.h"
#include "kernel/crash.h"
#include "kernel/memory/order.h"
#include "kernel/scheduler/lock.h"

u32 kpqFrequency;

namespace {
_ksq_lock hardware_lock;  // protects the request register and the current state
volatile u32 requests;    // the number of requests; a new one replaces those that still wait

struct PerformanceStateWait {
  const char* caller;
  u32 expected, limit;
  bool ends_with_recovery;
};

void log_timeout(const PerformanceStateWait& wait, u32 waited, u32 value) {
  constexpr u32 kRegister = PerformanceControl::offset;
  if (kpqConfiguration.polls_are_fatal)
    KSQ_abort("PIO poll%s%s timeout after %uus [type:%d reg:0x%x expected:0x%x got:0x%x max:%uus]", " from ",
              wait.caller, waited, 0, kRegister, wait.expected, value, wait.limit);
  kpqLog(
      "ERROR: PIO poll%s%s timeout after %uus [type:%d reg:0x%x expected:0x%x got:0x%x max:%uus], continue "
      "wait",
      " from ", wait.caller, waited, 0, kRegister, wait.expected, value, wait.limit);
}

template <typename Condition>
void wait_for_state(const PerformanceStateWait& wait, Condition is_met) {
  const u64 start = _ksq_timebase_now();
  const auto waited = [=] { return static_cast<u32>(_ksq_timer_ticks_to_us(_ksq_timebase_now() - start)); };
  bool is_late = false;
  for (;;) {
    const auto control = read<PerformanceControl>(power_controller());
    if (is_met(control)) break;
    if (is_late && wait.ends_with_recovery && kpqRecoveryFlag) return;
    if (is_late || waited() <= wait.limit) continue;
    is_late = true;
    log_timeout(wait, waited(), control.word);
  }
  if (is_late)
    kpqLog("PIO poll%s%s finally succeeded after %uus [type:%d reg:0x%x value:0x%x max:%uus]", " from ",
           wait.caller, waited(), 0, PerformanceControl::offset, wait.expected, wait.limit);
}
}  // namespace

void set_current_state(u32 state) {
  kpqPerformanceState = state;
  kpqShared.power->state = state;
  kpqFrequency = kpqConfiguration.frequencies[state % kGpuPerformanceStateCount];
}

bool is_switched_off_by_performance_control() { return requests && !kpqPerformanceState; }

void kpqPollKlompReg(u32 state, s32 mode, u32 microseconds) {
  u32 before, request;
  {
    const LockGuard lock(hardware_lock);
    if (mode != kAtOnce)
      wait_for_state({__func__, 0, microseconds, true},
                     [](PerformanceControl it) { return !it.is_changing; });
    before = kpqPerformanceState;
    if (state == 0) {
      set_current_state(0);
      finish_register_accesses();  // writes to the GPU must not arrive after its power is off
    }
    if (before && before < state) kpqPowerEstimatorProgram(kUpdatePerformanceState, state);
    write(power_controller(), PerformanceControl{state | PerformanceControl::kRequestBit});
    kpqSharedTable->scheduler.budgets_changed = 1;
    request = requests + 1;
    requests = request;
  }
  wait_for_state({"kpqPollKlompRegIgnoreRecovery", state, microseconds, false},
                 [=](PerformanceControl it) { return it.answer == state || requests != request; });
  const LockGuard lock(hardware_lock);
  if (state == 0 || requests != request) return;
  set_current_state(state);
  if (before > state) kpqPowerEstimatorProgram(kUpdatePerformanceState, state);
}

void post_performance_statistic(u64 time, u32 flag, u32 second_flag) {
  const GpuPowerRecord& record = *kpqShared.power;
  kpqStatsPost(GpuPerformanceStatistic{.kind = kStatisticPerformance,
                                       .time = time,
                                       .period_start = record.start,
                                       .flags = {flag, second_flag},
                                       .source = record.target_source,
                                       .state = record.state,
                                       .level = record.controller_level,
                                       .limited_by = record.limited_by});
}

void kpqSetPerformanceState(u32 state) {
  constexpr u32 kTimeout = 250;
  const u32 before = kpqPerformanceState;
  kpqPollKlompReg(state, kAfterPreviousChange, kTimeout);
  post_performance_statistic(now(), 1, 0);
  if (state < kpqStateArea->lowest_state) kpqStateArea->lowest_state = state;
  kpqStateArea->performance_state = state;
  memory_barrier();
  report(GpuEvent::kPerformanceStateChanged, state, before);
}
