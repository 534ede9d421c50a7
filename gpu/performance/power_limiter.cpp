// Lowers the GPU's performance while it uses too much power. The power is averaged over several periods of time, and
// each average has its own threshold and limit. The controller's target is the lowest limit of all averages that exceed
// their thresholds.
#include <algorithm>
#include <iterator>

#include "gpu/performance/control.h"
#include "gpu/performance/controller.h"
#include "gpu/performance/performance_state.h"
#include "gpu/reports/event_ring.h"
#include "gpu/reports/statistics.h"
#include "kernel/memory/order.h"

namespace {
constexpr u32 kMaxPowerAverageCount = std::size(GpuPowerRecord{}.averages);
// A filter takes one step for each control period that has passed, but at most its averaging time (in periods) times
// this number, since older values hardly influence its output.
constexpr s32 kMaxFilterStepsPerPeriod = 4;

u32 max_steps(s32 periods) { return static_cast<u32>(std::max(periods, 1)) * kMaxFilterStepsPerPeriod; }

u32 power_average_count(const GpuPowerRecord& record) {
  return std::min(+record.average_count, kMaxPowerAverageCount);
}

// Takes new parameters from the host, which may change them at any time, and restarts the control loop.
void update_limiter_parameters(GpuPowerRecord& record) {
  if (!kpqStateArea->limiter.changed) return;
  kpqStateArea->limiter.changed = 0;
  memory_barrier();
  const GpuPowerLimiterParameters set = kpqStateArea->limiter;
  record.average_count = std::min(+set.filters, kMaxPowerAverageCount);
  for (u32 i = 0; i < record.average_count; ++i) {
    const auto& [limit, threshold, periods] = set.filter[i];
    const auto [old_weight, input_weight] = filter_weights(periods);
    record.averages[i] = {.limit = limit,
                          .threshold = threshold,
                          .max_steps = max_steps(periods),
                          .old_weight = old_weight,
                          .input_weight = input_weight};
  }
  const auto [limit_old_weight, limit_input_weight] = filter_weights(set.limit_periods);
  record.limit = 0;
  record.limit_old_weight = limit_old_weight;
  record.limit_input_weight = limit_input_weight;

  constexpr u32 kTicksPerMillisecond = 24'000;
  GpuControlLoop& it = record.fast_limiter;
  const auto [old_weight, input_weight] = filter_weights(set.periods);
  it.max_steps = static_cast<s32>(max_steps(set.periods));
  it.old_weight[0] = old_weight;
  it.input_weight[0] = input_weight;
  it.integral_gain[0] = set.integral_gain;
  it.proportional_gain[0] = set.proportional_gain;
  it.lowest_level = set.lowest_level;
  it.filtered = 0;
  it.window = static_cast<u32>(std::max(+set.periods, 1)) * (record.period / kTicksPerMillisecond);
}

// Returns the power limit. Each average of the power that exceeds its `threshold` requires its `limit`. The lowest of
// these limits applies, and the result is filtered so that it changes gradually. A fixed limit of the host takes
// precedence.
u32 choose_limit(GpuPowerRecord& record, float power, u32 periods) {
  record.chosen_limit = record.highest_limit;
  record.limited_by = 0;
  record.ceiling = kpqStateArea->power_ceiling;
  for (u32 i = 0; i < power_average_count(record); ++i) {
    GpuPowerAverage& it = record.averages[i];
    it.average =
        filtered(it.average, it.old_weight, it.input_weight, power, std::min(+it.max_steps, periods));
    if (truncate_to_u32(it.average) <= it.threshold || it.limit >= record.chosen_limit) continue;
    record.chosen_limit = it.limit;
    record.limited_by = i + 1;
  }
  const float limit = static_cast<float>(std::min(record.chosen_limit, record.ceiling));
  record.limit = filtered(record.limit, record.limit_old_weight, record.limit_input_weight, limit,
                          std::min(+record.limit_most_steps, periods));
  const u32 fixed = kpqStateArea->fixed_limit;
  return fixed ? fixed : truncate_to_u32(record.limit);
}

// Converts the controller's output to the highest level that stays within the power limit.
u32 highest_level_within_power_limit(const GpuControlLoop& controller) {
  // Returns the power of a state in percent of the full power.
  const auto limit = [](u32 state) { return kpqConfiguration.limits[state]; };
  const u32 excess = std::min(truncate_to_u32(controller.output * 100 / controller.upper_bound), 100u),
            rest = 100 - excess;
  u32 state = std::max(highest_performance_state(), 1u) - 1;
  while (state && limit(state) > rest) --state;
  const u32 lower = limit(state), range = limit(state + 1) - lower;
  const u32 part = range && rest > lower ? (rest - lower) * 100 / range : 0;
  return std::max(std::min(state * 100 + part, +controller.highest_level), +controller.lowest_level);
}

void post_limiter_values(const GpuPowerRecord& record) {
  const GpuControlLoop& it = record.fast_limiter;
  kpqStateArea->settings.filtered_power = truncate_to_u32(it.filtered);
  GpuPowerLimiterStatistic statistic{.kind = kStatisticPowerLimiter,
                                     .filtered = truncate_to_u32(it.filtered)};
  for (u32 i = 0; i < kMaxPowerAverageCount; ++i)
    statistic.averages[i] = truncate_to_u32(record.averages[i].average);
  kpqStatsPost(statistic);
  report(GpuEvent::kPowerLimiterValues, it.target, it.input, float_bits(it.filtered), it.level);
}
}  // namespace

void kpqPowerLimiterUpdate(GpuPowerRecord& record, u32 periods) {
  if (!record.has_fast_limiter) return;
  update_limiter_parameters(record);
  const u32 power = record.power;
  GpuControlLoop& it = record.fast_limiter;
  it.target = choose_limit(record, static_cast<float>(power), periods);
  const float input = static_cast<float>(static_cast<s32>(power));
  const bool is_falling =
      it.has_second_set && it.filtered > input && static_cast<s32>(power) >= it.second_set_from;
  select_gains(it, is_falling ? GainSet::kForFallingInput : GainSet::kNormal);
  it.fixed_level = kpqStateArea->fixed_level;
  it.input = power;
  const u32 steps = std::min(static_cast<u32>(it.max_steps), periods);
  store_loop_output(it, compute_loop_output(
                            it, filtered(it.filtered, it.in_use[0], it.in_use[1], input, steps), it.target));
  it.level = it.fixed_level ? it.fixed_level : highest_level_within_power_limit(it);
  post_limiter_values(record);
}

void relax_power_limit(GpuPowerRecord& record, u32 periods) {
  if (record.has_fast_limiter) return;
  GpuControlLoop& it = record.power_limiter;
  const bool is_falling = it.has_second_set && it.filtered > 0 && it.second_set_from <= 0;
  select_gains(it, is_falling ? GainSet::kForFallingInput : GainSet::kNormal);
  it.input = 0;
  const u32 most = static_cast<u32>(std::max(+it.max_steps, 0));
  const u32 steps = most < periods + 1 ? most : periods;
  store_loop_output(it, compute_loop_output(it, it.filtered * power(it.in_use[0], steps), it.target));
  it.level = output_level(it);
}
