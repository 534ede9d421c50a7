// Controls the GPU's power estimator. It calculates the power from the GPU's activity, and from the performance state
// and temperature that the firmware sets.
#include <algorithm>
#include <cmath>

#include "gpu/performance/control.h"
#include "gpu/performance/controller.h"
#include "gpu/performance/performance_state.h"
#include "gpu/performance/registers.h"

namespace {
using Leakage = WordRegister<0x10E70>;
using Weighting = WordRegister<0x10DC0, u64>;
using PowerEstimatorOptions = WordRegister<0x10DC8, u64>;

union Temperature {
  static constexpr u32 offset = 0;
  u32 word = 0;
  Field32<0, 14> celsius;  // signed, with six fractional bits
};

struct LeakageModel {
  float scale, per_degree, per_volt;
};
LeakageModel leakage_model() {
  constexpr u32 kThisChip = 0;  // the value of GpuConfiguration::chip for this chip
  const GpuConfiguration& it = kpqConfiguration;
  if (it.chip != kThisChip) return {0.12987502f, 0.033857852f, 0.0010532092f};
  if (it.revision[0] == 1 && it.revision[1] == 0) return {0.13430311f, 0.03884557f, 0.0008524406f};
  return {0.13072206f, 0.038408656f, 0.000851004f};
}

// Returns the temperature in degrees Celsius, limited to the range of the leakage model. The host receives the
// unlimited value.
float temperature() {
  constexpr float kHottest = 125;
  // In the register, the value has 17 unused bits above it; six of its own bits are fractional.
  constexpr u32 kUnused = 17, kFraction = 6;
  constexpr float kUnit = 1.f / (1 << (kUnused + kFraction));
  const u32 word = read<Temperature>(gpu_register_window(kThermalWindow)).word;
  const s32 signed_value = static_cast<s32>(word << kUnused);  // moves the sign bit of the value to bit 31
  const float celsius = static_cast<float>(signed_value) * kUnit;
  kpqShared.power->temperature = static_cast<s32>(celsius);
  return celsius > 0 ? std::min(celsius, kHottest) : 0;
}

void set_leakage(u32 state, float volts) {
  constexpr float kE = 2.7182817f, kUnit = 0.004f;
  const auto [scale, per_degree, per_volt] = leakage_model();
  const float growth = std::pow(kE, per_volt * volts + per_degree * temperature());
  const float leakage = kpqConfiguration.leakage[state] * (kpqShared.power->leakage * scale * growth) / volts;
  write(kpqGpu, Leakage{truncate_to_u32(leakage / kUnit)});
}

void set_power_weights(u32 state, float volts) {
  constexpr float kFine = 0.013421773f, kCoarse = 0.00083886075f;
  const float second_volts = static_cast<float>(kpqConfiguration.second_voltages[state][0]);
  const float second_share = kpqConfiguration.second_shares[state] - 1;
  const float square = volts * volts;
  write(kpqGpu, Weighting{u64{truncate_to_u32(square * kFine)} |
                          u64{truncate_to_u32(second_share * (second_volts * second_volts) * kFine)} << 16 |
                          u64{truncate_to_u32(square * kCoarse)} << 32});
}

// The weights of the GPU's units in the estimate. They must be written in this order.
constexpr struct {
  u32 offset, width;
  u64 value;
} kInitialRegisterValues[] = {
    {0x12300, 4, 0x700}, {0x12398, 8, 1},     {0x13B00, 4, 0x700}, {0x13B08, 8, 1},     {0x11600, 4, 0x700},
    {0x11780, 8, 2},     {0x117E8, 8, 0x13},  {0x117F0, 8, 4},     {0x11768, 8, 1},     {0x13F00, 4, 0x700},
    {0x13F08, 8, 1},     {0x1A300, 4, 0x700}, {0x1A358, 8, 1},     {0x13300, 4, 0x700}, {0x13328, 8, 1},
    {0x18B00, 4, 0x700}, {0x18B88, 8, 1},     {0x15800, 4, 0x700}, {0x158D8, 8, 0},     {0x158A8, 8, 1},
    {0x14F90, 8, 1},     {0x14A00, 4, 0x700}, {0x14A58, 8, 1},     {0x10DA0, 8, 5},
};
constexpr struct {
  u32 offset;
  u64 value;
} kCounterSelectionRegisters[] = {
    {0x10DF8, 0xF'0000'0000'0000},
    {0x10E00, 0xF'0000'0000'0000},
    {0x10E08, 0xF11'1111},
    {0x10E10, 0xF'2222},
    {0x10E18, 0xF333},
};

void start() {
  for (const auto& [offset, value] : kCounterSelectionRegisters)
    write_register64(kpqGpu.base + offset, value);
  modify<PowerEstimatorOptions>(kpqGpu, [](PowerEstimatorOptions& options) { options.word |= 0x40'0000; });
  for (const auto& [offset, width, value] : kInitialRegisterValues) {
    const u64 address = kpqGpu.base + offset;
    if (width == 8)
      write_register64(address, value);
    else
      write_register32(address, static_cast<u32>(value));
  }
}
}  // namespace

void read_energy_counters(GpuPowerRecord& record) {
  record.energy_to_add += read<EnergyCounter>(kpqGpu).word;
  record.energy_to_add += read<AdditionalEnergyCounter>(kpqGpu).word;
}

void kpqPowerEstimatorProgram(u32 mode, u32 state) {
  const GpuConfiguration& it = kpqConfiguration;
  GpuPowerRecord& record = *kpqShared.power;
  if (!record.uses_energy_counters || !it.estimates_power[0] || !it.estimates_power[1]) return;
  if (mode == kReadEnergyCounters) {
    read_energy_counters(record);
    return;
  }
  if (mode < kStartEstimator || mode > kReadEnergyCounters || state >= kGpuPerformanceStateCount) return;
  const float volts = static_cast<float>(it.voltages[state][0]);
  set_leakage(state, volts);
  if (mode != kRefreshTemperature) set_power_weights(state, volts);
  if (mode == kStartEstimator) start();
}
