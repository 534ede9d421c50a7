// Raises the GPU's performance while its load is above the target, and lowers it while the load is below.
#include <algorithm>

#include "gpu/memory/init_data.h"
#include "gpu/performance/control.h"
#include "gpu/performance/controller.h"
#include "gpu/reports/event_ring.h"
#include "kernel/memory/order.h"

namespace {
void set_filter_weights(GpuControlLoop& load, u32 i, u32 periods) {
  const auto [old_weight, input_weight] = filter_weights(static_cast<s32>(periods));
  load.old_weight[i] = old_weight;
  load.input_weight[i] = input_weight;
}

// Takes new parameters from the host. The host may change them at any time, so the flag is cleared before they are
// read: a change meanwhile sets it again.
void update_controller_parameters(GpuPowerRecord& record) {
  if (!kpqStateArea->controller_changed) return;
  kpqStateArea->controller_changed = 0;
  memory_barrier();
  GpuControlLoop& load = record.load;
  const GpuControlLoopParameters set = kpqStateArea->controller;
  load.target = set.target_load ? set.target_load : record.default_load;
  load.fixed_level = set.fixed_level;
  for (u32 i = 0; i < 2; ++i) {
    if (set.is_applied[i]) set_filter_weights(load, i, set.filter_periods[i]);
    if (set.is_applied[2 + i]) load.integral_gain[i] = set.integral_gain[i];
    if (set.is_applied[4 + i]) load.proportional_gain[i] = set.proportional_gain[i];
  }
  if (set.is_applied[6]) load.has_second_set = set.has_second_set;
}

u32 busy_percent(GpuPowerRecord& record) {
  if (record.is_off) {
    record.off_since = record.start;
  } else {
    record.on_time += static_cast<u32>(record.start - record.on_since);
    record.on_since = record.start;
  }
  const u32 period = record.evaluated;
  const u64 busy = u64{record.on_time} * 100 / (period ? period : ~u32{0});
  record.on_time = 0;
  return static_cast<u32>(busy);
}

// Calculates the load controller's output for one period. If the performance is limited and the output would fall,
// keeps the previous output and returns false.
bool run(GpuPowerRecord& record, u32 busy) {
  GpuControlLoop& load = record.load;
  const GpuControlLoop before = load;
  const bool is_falling = load.has_second_set && load.filtered > static_cast<float>(busy) &&
                          load.second_set_from <= static_cast<s32>(busy);
  record.load_flag = 0;
  load.input = busy;
  select_gains(load, is_falling ? GainSet::kForFallingInput : GainSet::kNormal);
  const bool is_limited = record.controller_flag;
  const u32 steps = is_limited || load.max_steps > 0 ? 1 : 0;
  const float value =
      filtered(load.filtered, load.in_use[0], load.in_use[1], static_cast<float>(busy), steps);
  const ControlLoopOutput response = compute_loop_output(load, value, load.target);
  if (is_limited && response.output < load.output) {
    for (u32 i = 0; i < 4; ++i) load.in_use[i] = before.in_use[i];
    return false;
  }
  store_loop_output(load, response);
  return true;
}

// Sets the state that the controller reaches after a long time at the target load.
void reset_controller_to_target_load(GpuControlLoop& load, u32 input) {
  store_loop_output(load,
                    {.filtered = static_cast<float>(load.target), .error = 0, .integral = 0, .output = 0});
  load.input = input;
}
}  // namespace

void kpqUtilController(GpuPowerRecord& record) {
  update_controller_parameters(record);
  GpuControlLoop& load = record.load;
  const u32 uncapped = busy_percent(record), busy = std::min(uncapped, 100u);
  const bool is_at_rest = busy <= load.target && load.level <= load.base_level;
  if (!is_at_rest && !run(record, busy)) return;
  load.level = output_level(load);
  if (load.level == load.base_level) {
    constexpr u32 kAtLowest = 2;
    record.load_flag = kAtLowest;
    reset_controller_to_target_load(load, busy);
  }
  report(GpuEvent::kUtilisationControllerValues, uncapped, float_bits(load.filtered), load.target,
         truncate_to_u32(load.output));
}

void reset_load(GpuPowerRecord& record) {
  GpuControlLoop& load = record.load;
  reset_controller_to_target_load(load, 0);
  load.level = load.fixed_level ? load.fixed_level : load.base_level;
}

void record_powered_time(GpuPowerRecord& record, u64 time) {
  if (record.is_off) {
    record.on_since = time;
    if (record.records_first_work && !record.first_work) {
      record.first_work = time;
      record.records_first_work = 0;
    }
  }
  record.is_off = 0;
}

void record_idle_time(GpuPowerRecord& record, u64 time) {
  if (!record.is_off) {
    record.off_since = time;
    record.on_time += static_cast<u32>(time - record.on_since);
  }
  record.is_off = 1;
}
