// Chooses the GPU's performance level for the next control period, and the performance states that produce it.
#include <algorithm>

#include "gpu/memory/settings.h"
#include "gpu/performance/control.h"
#include "gpu/performance/performance_state.h"
#include "gpu/performance/timers.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/host_ring.h"
#include "gpu/threads/events.h"

namespace {
enum LimitReason : u32 {
  kAbsoluteCap = 0,
  kPowerLimiter = 1,
  kFastPowerLimiter = 2,
  kHostLevelCap1 = 6,
  kHostLevelCap0 = 7,
  kLoadControl = 11
};

struct PerformanceLevelLimit {
  u32 level;
  LimitReason reason;

  void lower_to(u32 cap, LimitReason new_reason) {
    if (level >= cap) *this = {cap, new_reason};
  }
};

PerformanceLevelLimit find_level_limit(const GpuPowerRecord& record) {
  PerformanceLevelLimit limit{record.power_limiter.level, kPowerLimiter};
  if (record.has_fast_limiter) limit.lower_to(record.fast_limiter.level, kFastPowerLimiter);
  const bool ignores_caps =
      record.power_limiter.fixed_level || (record.has_fast_limiter && record.fast_limiter.fixed_level);
  if (ignores_caps) return limit;
  const u32 first = kpqStateArea->level_caps[0], second = kpqStateArea->level_caps[1];
  limit.lower_to(second, kHostLevelCap1);
  limit.lower_to(first, kHostLevelCap0);
  report(GpuEvent::kHostPerformanceLimits, first, second);
  return limit;
}

void choose_performance_states(GpuPowerRecord& record) {
  constexpr u32 kFull = 100;
  const u32 target = record.target_level, lower_to = target / kFull;
  record.candidates[0] = lower_to;
  if (target < kFull) {
    record.candidates[1] = lower_to + 1;
    record.mode = GpuPowerRecord::kPartlyOff;
  } else if (target % kFull) {
    record.candidates[1] = lower_to + 1;
    record.mode = GpuPowerRecord::kTwoPerformanceStates;
  } else {
    record.candidates[1] = lower_to;
    record.mode = GpuPowerRecord::kOnePerformanceState;
  }
}

float share_of_upper_state(const GpuPowerRecord& record) {
  return static_cast<float>(record.target_level % 100) / 100;
}

u64 time_in_lower_state(const GpuPowerRecord& record) {
  return static_cast<u64>((1 - record.fraction) * static_cast<float>(record.end - record.start));
}

void alternate_performance_states(GpuPowerRecord& record) {
  record.fraction = share_of_upper_state(record);
  record.switch_time = record.start + time_in_lower_state(record);
  schedule_performance_state_change(record);
}

void switch_gpu_off_for_part_of_period(GpuPowerRecord& record) {
  kpqSwitchTimer.cancel();
  record.fraction = share_of_upper_state(record);
  const u64 off = kpqSettings.duty_cycle_off ? _ksq_timer_us_to_ticks(kpqSettings.duty_cycle_off)
                                             : time_in_lower_state(record);
  const u64 passed = now() - record.start;
  record.off_ticks = passed < off ? static_cast<u32>(off - passed) : 0;
  if (!record.off_ticks) {
    record.transition = GpuPowerRecord::kOn;
    record.is_upper = 1;
    apply_planned_performance_state(record);
    return;
  }
  record.transition = GpuPowerRecord::kTurningOff;
  if (record.off_requested) return;
  record.off_requested = 1;
  record.off_requested_in = record.start;
  kpqPostEvent(kpqInterrupt, kGpuPoweringDown);
  kpqPostEvent(kpqBackground, kPowerDownRequested);
}
}  // namespace

void kpqSelectPerformanceTarget(GpuPowerRecord& record) {
  record.controller_flag = record.load_flag == 1 ? u32{kLoadControl} : 0;
  record.controller_level = record.load.level;
  const PerformanceLevelLimit limit = find_level_limit(record);
  record.limit_reason = limit.reason;
  record.limit_level = limit.level;
  const bool is_limited = record.controller_level > limit.level;
  record.target_level = is_limited ? limit.level : record.controller_level;
  record.target_source = is_limited ? limit.reason : record.controller_flag;
  if (const u32 cap = kpqStateArea->absolute_cap; cap < record.target_level) {
    record.target_level = cap;
    record.target_source = kAbsoluteCap;
  }
  record.target_level = std::min(+record.target_level, highest_performance_state() * 100);
  choose_performance_states(record);
  record.transition = GpuPowerRecord::kOn;
  record.fraction = 1;
  record.off_ticks = 0;
  record.is_upper = 0;
  record.switch_time = 0;
  record.switched = 0;
  report(GpuEvent::kPerformanceTargetChosen, record.target_source, record.target_level, record.start,
         record.end);
}

void kpqApplyPerformanceTarget(GpuPowerRecord& record) {
  switch (record.mode) {
    case GpuPowerRecord::kTwoPerformanceStates: alternate_performance_states(record); break;
    case GpuPowerRecord::kPartlyOff: switch_gpu_off_for_part_of_period(record); break;
    default:
      kpqSwitchTimer.cancel();
      apply_planned_performance_state(record);
      break;
  }
}

void schedule_performance_state_change(GpuPowerRecord& record) {
  const u64 time = now();
  if (record.switch_time <= time) {
    record.transition = GpuPowerRecord::kOn;
    record.is_upper = 1;
    record.switched = time;
  } else {
    record.transition = GpuPowerRecord::kSwitchingPerformanceState;
    // Rounded up, so that the timer never expires too early.
    kpqSwitchTimer.start_once(_ksq_timer_ticks_to_us(record.switch_time - time) + 1);
  }
  apply_planned_performance_state(record);
}

void apply_planned_performance_state(GpuPowerRecord& record) {
  const u32 chosen = record.candidates[record.is_upper & 1];
  const u32 state = std::max(std::min(chosen, highest_performance_state()),
                             1u);  // never 0 (off), since the GPU may have work
  if (state == kpqPerformanceState) return;
  count_residency(record);
  kpqSetPerformanceState(state);
}

void count_residency(GpuPowerRecord& record) {
  const u32 time = static_cast<u32>(now());
  record.residency[kpqPerformanceState] += (time - record.residency_time) * record.residency_weight;
  record.residency_time = time;
}
