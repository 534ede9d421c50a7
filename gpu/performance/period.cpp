// Control periods. At the end of each period, the firmware evaluates the GPU's load and power, and chooses the
// performance for the next one. Periods that passed while the GPU was off are evaluated together.
#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/performance/control.h"
#include "gpu/performance/performance_state.h"
#include "gpu/performance/timers.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "kernel/memory/order.h"

namespace {
// Makes the state area's word `update` odd while the record changes. The host has read a consistent record if `update`
// was even before and has not changed meanwhile.
class PowerRecordUpdate {
 public:
  explicit PowerRecordUpdate(u32 periods) : periods_(periods) {
    kpqStateArea->update |= 1;
    memory_barrier();
  }
  ~PowerRecordUpdate() {
    memory_barrier();
    kpqStateArea->update = (kpqStateArea->update + 2 * periods_) & ~1u;
  }
  PowerRecordUpdate(const PowerRecordUpdate&) = delete;

 private:
  u32 periods_;
};

void begin_period_at(GpuPowerRecord& record, u64 start) {
  record.previous_start = record.start;
  record.start = start;
}
}  // namespace

void trace_control_values(const GpuPowerRecord& record) {
  report(GpuEvent::kControlLoopValues, record.load.level, record.power_limiter.level, record.figure,
         static_cast<u32>(record.temperature));
}

void arm_control_period_timer(const GpuPowerRecord& record) {
  const u64 time = now(), rest = record.end > time ? _ksq_timer_ticks_to_us(record.end - time) : 0;
  kpqPeriodTimer.start_once(std::max(rest, EventTimer::kMinPeriod));
}

void end_control_period(GpuPowerRecord& record) {
  begin_period_at(record, now());
  {
    const PowerRecordUpdate update(1);
    record.evaluated = static_cast<u32>(record.start - record.previous_start);
    count_residency(record);
    kpqEnergyUpdate(record, record.evaluated);
    kpqPowerLimiterUpdate(record, 1);
    kpqUtilController(record);
    trace_control_values(record);
    record.end = record.start + record.period;
    kpqPowerEstimatorProgram(kRefreshTemperature, kpqPerformanceState);
    kpqSelectPerformanceTarget(record);
  }
  kpqApplyPerformanceTarget(record);
  arm_control_period_timer(record);
}

void account_for_missed_control_periods(GpuPowerRecord& record, u64 periods) {
  constexpr u64 kForgetsLoad = 6;
  begin_period_at(record, record.start + record.period);
  {
    const PowerRecordUpdate update(1);
    record.evaluated = record.period;
    kpqUtilController(record);
    record.energy_time = now() - record.period;
    kpqEnergyUpdate(record, record.period);
    kpqPowerLimiterUpdate(record, 1);
  }
  if (const u32 missed = static_cast<u32>(periods - 1)) {
    const PowerRecordUpdate update(missed);
    record.power = 0;
    relax_power_limit(record, missed);
    kpqPowerLimiterUpdate(record, missed);
    record.load.input = 0;
    if (periods >= kForgetsLoad) reset_load(record);
    record.start += u64{missed} * record.period;
  }
  record.previous_start = record.start - record.period;
  record.end = record.start + record.period;
  kpqSelectPerformanceTarget(record);
  record_powered_time(record, now());
  kpqApplyPerformanceTarget(record);
}
