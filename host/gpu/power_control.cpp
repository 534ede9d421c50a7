// Configures how the firmware controls the GPU's power and performance.
#include "host/gpu/machine.h"

namespace host {
namespace {
constexpr u32 kPerformanceStateCount = 6, kMaxPerformanceLevel = kPerformanceStateCount * 100;
constexpr u32 kTicksPerMillisecond = 24'000;

void fill_performance_states(GpuConfiguration& configuration) {
  configuration.states = kPerformanceStateCount;
  for (u32 state = 1; state <= kPerformanceStateCount; ++state) {
    configuration.frequencies[state] = soc::GpuPowerController::kFrequencyStepMegahertz * state;
    configuration.voltages[state][0] = configuration.second_voltages[state][0] = 600 + 50 * state;  // in mV
    configuration.leakage[state] = configuration.second_shares[state] = 1;
    configuration.limits[state] = 100 * state / kPerformanceStateCount;  // in percent of the highest power
  }
}

// The target is a load of 70 %. Each additional percent raises the speed by 3 % of a performance state.
void fill_control_parameters(GpuPowerRecord& record) {
  record.period = 8 * kTicksPerMillisecond;
  record.default_load = 70;
  record.power_limiter.base_level = kMaxPerformanceLevel;
  record.load = {.max_steps = 1,
                 .old_weight = {0.5f, 0.5f},
                 .input_weight = {0.5f, 0.5f},
                 .integral_gain = {1, 1},
                 .upper_bound = 250,
                 .proportional_gain = {1, 1},
                 .scale = 2,
                 .highest_level = kMaxPerformanceLevel,
                 .base_level = 100};
  for (u32 state = 1; state <= kPerformanceStateCount; ++state)
    record.power_of_state[state] = static_cast<float>(state * state);
}
}  // namespace

void GpuMachine::enable_power_control() {
  configuration->has_power_controller = configuration->has_performance_control = 1;
  configuration->follows_host_power = 1;
  configuration->progress_check_period = kTicksPerMillisecond;
  configuration->scheduling_period = configuration->detects_hangs = 1;
  fill_performance_states(*configuration.record);
  fill_control_parameters(*driver.power.record);
  auto& state = state_area.at<GpuStateArea>();
  state.power_ceiling = state.level_caps[0] = state.level_caps[1] = state.absolute_cap = kMaxPerformanceLevel;
  state.idle_passes = 2;
  driver.settings.powers_down_when_idle = 1;
  driver.settings.idle_delay = 2;
  driver.settings.recovery_holds_threads = 1;
  state.settings = driver.settings;
  gpu.set_power(false);
}

}  // namespace host
