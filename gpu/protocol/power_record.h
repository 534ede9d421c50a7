// The complete state of the control loops that choose the GPU's performance state. If the host sets
// GpuConfiguration::has_performance_control, it must also initialise `period`, `power_limiter`, `default_load` and
// `load` here, and `power_ceiling`, `level_caps` and `absolute_cap` in GpuStateArea. If `period` is set, but the
// `base_level` of a controller or one of the caps is 0, the GPU is nearly always off, and work never ends.
// host/gpu/power_control.cpp is an example.
#pragma once
#include "gpu/protocol/layout.h"

// A proportional-integral controller with a filtered input. Arrays of two contain the normal value, and the one for a
// falling input.
struct [[gnu::packed]] GpuControlLoop {
  s32 max_steps;  // maximum number of elapsed periods that the filter takes into account at once
  u32 has_second_set;
  s32 second_set_from;  // the values for a falling input are only used while the input is at least this high
  float old_weight[2];  // the weight of the filter's old value
  float input_weight[2];  // the weight of its input
  float integral_gain[2], lower_bound, upper_bound, proportional_gain[2];
  float scale;  // factor from `output` to `level`
  u32 lowest_level, highest_level, base_level, target_offset;
  float filtered;
  u32 target, input;
  u32 window;  // time that the filter averages over, in milliseconds
  u32 unused;
  float error, integral, output;
  float fixed_output;  // used instead of the calculated output unless it is 0
  u32 level;           // in hundredths of a performance state
  u32 fixed_level;     // used instead of the calculated level unless it is 0
  float in_use
      [4];  // the current values of `old_weight`, `input_weight`, `integral_gain` and `proportional_gain`
};
static_assert(sizeof(GpuControlLoop) == 0x84);

struct [[gnu::packed]] GpuPowerAverage {
  float average;
  u32 limit, threshold, max_steps, unused;
  float old_weight, input_weight;
  u32 unused_2;
};
static_assert(sizeof(GpuPowerAverage) == 0x20);

struct [[gnu::packed]] GpuPowerRecord {
  enum Mode : u32 { kOnePerformanceState, kTwoPerformanceStates, kPartlyOff };
  enum Transition : u32 {
    kOn,
    kTurningOff,
    kOffForPartOfPeriod,
    kSwitchingPerformanceState,
    kOffUntilNeeded,
    kOffForSleep
  };

  u32 has_begun;
  u32 period;      // length of a control period, in ticks
  u32 mode;        // how the GPU reaches the target performance level, a Mode
  u32 transition;  // kTurningOff and kSwitchingPerformanceState announce a change later in this period
  float fraction;
  u32 off_ticks;
  u64 switch_time, switched;
  u32 candidates[2];  // the performance states between which the GPU switches to reach target_level
  u32 is_upper;
  u32 state;  // performance state; 0: off
  u32 controller_flag, controller_level, limit_reason, limit_level, target_source, target_level;
  Padding<0x50, 0xF4> gap_50;
  // Used unless `uses_energy_counters` is set. The host chooses the unit: with watts, energies are in microjoules and
  // `power` is in whole watts; with milliwatts, they are in nanojoules and milliwatts.
  float power_of_state[16];
  Padding<0x134, 0x1B4> gap_134;
  u32 residency_weight;
  s32 temperature;
  u32 power;  // average power of the last period
  u32 residency_time, residency[16];
  Padding<0x204, 0x64C> gap_204;
  GpuControlLoop power_limiter;
  Padding<0x6D0, 0x75C> gap_6d0;
  u32 default_load, load_flag;
  Padding<0x764, 0x774> gap_764;
  GpuControlLoop load;
  Padding<0x7F8, 0x838> gap_7f8;
  u32 accumulator, accumulated[16];
  Padding<0x87C, 0xB94> gap_87c;
  u32 figure;  // only reported, as an argument of GpuEvent::kControlLoopValues
  Padding<0xB98, 0xC2C> gap_b98;
  u32 has_fast_limiter, average_count, highest_limit, chosen_limit, ceiling;
  u32 limited_by;  // 1 + the index in `averages` of the average whose limit applies; 0: none
  float limit, limit_old_weight, limit_input_weight;
  u32 limit_most_steps;
  Padding<0xC54, 0xC58> gap_c54;
  GpuPowerAverage averages[5];
  GpuControlLoop fast_limiter;
  Padding<0xD7C, 0x3644> gap_d7c;
  u32 host_request;
  Padding<0x3648, 0x3C94> gap_3648;
  u32 is_off;
  u64 previous_start;  // start of the previous control period
  u64 start, end, on_since, off_since, powered_on, powered_off, first_end, first_work;
  u32 on_time, evaluated, uses_energy_counters;
  Padding<0x3CEC, 0x3CF0> gap_3cec;
  u32 records_first_work;
  float leakage;
  Padding<0x3CF8, 0x3D34> gap_3cf8;
  u32 energy_to_add;
  float total_energy;
  u32 off_requested;
  u64 off_requested_in;
  u32 power_ups;
  // Energy used so far. The control period in which the GPU was switched off is only added when the GPU is switched on
  // again.
  u64 energy;
  u64 energy_time;
  Padding<0x3D5C, 0x3D68> gap_3d5c;
};
static_assert(
    offsetof(GpuPowerRecord, power_of_state) == 0xF4 && offsetof(GpuPowerRecord, residency_weight) == 0x1B4 &&
    offsetof(GpuPowerRecord, power_limiter) == 0x64C && offsetof(GpuPowerRecord, default_load) == 0x75C &&
    offsetof(GpuPowerRecord, load) == 0x774 && offsetof(GpuPowerRecord, accumulator) == 0x838 &&
    offsetof(GpuPowerRecord, figure) == 0xB94 && offsetof(GpuPowerRecord, has_fast_limiter) == 0xC2C &&
    offsetof(GpuPowerRecord, averages) == 0xC58 && offsetof(GpuPowerRecord, host_request) == 0x3644 &&
    offsetof(GpuPowerRecord, is_off) == 0x3C94 && offsetof(GpuPowerRecord, records_first_work) == 0x3CF0 &&
    offsetof(GpuPowerRecord, energy_to_add) == 0x3D34 && sizeof(GpuPowerRecord) == 0x3D68);

static_assert(offsetof(GpuPowerRecord, power_limiter.level) == 0x6B8);
static_assert(offsetof(GpuPowerRecord, load.level) == 0x7E0);
static_assert(offsetof(GpuPowerRecord, fast_limiter.level) == 0xD64);
