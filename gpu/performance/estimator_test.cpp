#include <gtest/gtest.h>

#include <cmath>

#include "gpu/hardware/gpu.h"
#include "gpu/performance/control.h"
#include "gpu/performance/performance_state.h"
#include "kernel/native/registers.h"
#include "soc/storage.h"

volatile u32 kpqRecoveryFlag;
RegisterWindow kpqGpu;
GpuConfiguration kpqConfiguration;
GpuSharedRecords kpqShared;

RegisterWindow gpu_register_window(GpuRegisterWindowIndex) { return {0x2'0000'0000, 0x100, true}; }

namespace {
struct GpuPowerEstimator : testing::Test {
  GpuPowerEstimator() {
    kpqGpu = {gpu_registers.base, gpu_registers.size, true};
    kpqShared.power = &record;
    kpqConfiguration = {.revision = {1, 0}, .estimates_power = {1, 1}};
    kpqConfiguration.voltages[2][0] = 800;
    kpqConfiguration.second_voltages[2][0] = 900;
    kpqConfiguration.leakage[2] = 1000;
    kpqConfiguration.second_shares[2] = 1.5;
    gpu.logs = true;
  }
  void set_temperature(double celsius) {
    thermal.set(0, static_cast<u64>(static_cast<s64>(celsius * 64)) & 0x7FFF);
  }

  soc::RegisterStorage gpu, thermal;
  NativeRegisterWindow gpu_registers{0x1'0000'0000, 0x2'0000, gpu},
      thermal_registers{0x2'0000'0000, 0x100, thermal};
  GpuPowerRecord record{.uses_energy_counters = 1, .leakage = 2};
};

TEST_F(GpuPowerEstimator, CalculatesLeakageFromVoltageAndTemperature) {
  constexpr struct {
    double celsius, counts;
    s32 reported;
  } kCases[] = {{50, 50, 50}, {70.5, 70.5, 70}, {200, 125, 200}, {-10, 0, -10}};
  for (const auto& [celsius, counts, reported] : kCases) {
    set_temperature(celsius);
    kpqPowerEstimatorProgram(kRefreshTemperature, 2);
    const double expected =
        1000 * (2 * 0.13430311 * std::exp(0.0008524406 * 800 + 0.03884557 * counts)) / 800 / 0.004;
    EXPECT_NEAR(static_cast<double>(gpu.get(0x10E70)), expected, 1 + expected / 1e5) << celsius;
    EXPECT_EQ(+record.temperature, reported);
  }
  EXPECT_EQ(gpu.writes.size(), 4u) << "nothing else is written";
}

TEST_F(GpuPowerEstimator, ReturnsTheSumOfTheEnergyCounters) {
  kpqPowerEstimatorProgram(kStartEstimator, 2);
  EXPECT_EQ(gpu.get(0x10DC0, 8), 8589u | u64{5435} << 16 | u64{536} << 32);
  ASSERT_EQ(gpu.writes.size(), 2u + 5 + 1 + 24);
  EXPECT_EQ(gpu.writes.back(), (soc::RegisterStorage::Write{0x10DA0, 8, 5}));
  gpu.set(0x10DB0, 100);
  gpu.set(0x10DB8, 23);
  kpqPowerEstimatorProgram(kReadEnergyCounters, 0);
  EXPECT_EQ(+record.energy_to_add, 123u);
}

TEST_F(GpuPowerEstimator, DoesNotWriteHardwareRegistersWhileDisabled) {
  record.uses_energy_counters = 0;
  kpqPowerEstimatorProgram(kStartEstimator, 2);
  record.uses_energy_counters = 1;
  kpqConfiguration.estimates_power[1] = 0;
  kpqPowerEstimatorProgram(kStartEstimator, 2);
  kpqConfiguration.estimates_power[1] = 1;
  kpqPowerEstimatorProgram(0, 2);
  kpqPowerEstimatorProgram(5, 2);
  EXPECT_TRUE(gpu.writes.empty());
}
}  // namespace
