// needs: images/gpufw
// Commands that the host sends to the firmware itself, not to the GPU.
#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>

#include "host/gpu/machine.h"

namespace {
struct GpuControl : testing::Test {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  GpuSharedTable& shared = machine.shared_table.at<GpuSharedTable>();
  GpuStateArea& state = machine.state_area.at<GpuStateArea>();

  template <typename Command>
  void send(GpuDeviceControl kind, Command command) {
    command.kind = static_cast<u32>(kind);
    machine.driver.control(command);
    serve();
  }
  void measure_stops(u32 index, GpuMeasureStopLatencyCommand::Operation operation) {
    send(GpuDeviceControl::kMeasureStopLatency,
         GpuMeasureStopLatencyCommand{.index = index, .operation = operation});
  }
  void serve() {
    const GpuRing& ring = *machine.driver.control_ring().record;
    ASSERT_TRUE(machine.session.run_until([&] { return ring.read == ring.write && !state.is_submitting; }));
  }
};

TEST_F(GpuControl, AppliesTheHostsSettingsAndRegisterPatches) {
  constexpr u32 kPatched = 0x12300, kUntouched = 0x12308;
  machine.configuration->value_10000 = 0x1234'5678'9ABC'DEF0;
  machine.configuration->variant = 2;
  machine.configuration->mask_16050 = 0b0101;
  machine.configuration->cache_options = 1 << 4 | 1 << 7;
  state.patches[0] = {.mask = 0xFF00, .value = 0x1'ABCD, .register_offset = kPatched};
  state.patches[1] = {.mask = 0, .value = ~u64{0}, .register_offset = kUntouched};
  // The third patch is for an offset outside the GPU's registers.
  state.patches[2] = {.mask = ~u64{0}, .value = 1, .register_offset = 0xF'FFF8};
  state.patch_count = 3;
  machine.gpu.set(0x16050, 0x4321'4321);
  machine.gpu.set(kPatched, 0x1111'1111);
  machine.gpu.set(0x10A00, ~u64{0}, 8);
  machine.session.boot();
  send(GpuDeviceControl::kInitializeGpu, GpuInitializeCommand{.values = {5, 6}});

  // 0x10220 is written for each pixel instance and keeps the last instance's value.
  const std::pair<u64, u64> registers[] = {
      {0x10000, 0x1234'5678'9ABC'C000}, {0x11100, 3ull << 32},
      {0x10918, 0x7F1F'9123},           {0x16050, 0x4321'0301},
      {0x10220, 0x0F00'0E00'0D00},      {0x17150, 0x300'0100'0300'0307},
      {kPatched, 0x1111'AB11},          {kUntouched, 0},
      {0x10A00, 0xE733'3071},
  };
  for (const auto& [offset, value] : registers)
    EXPECT_EQ(machine.gpu.get(offset, 8), value) << std::hex << offset;
  EXPECT_EQ(shared.host_values[1], 6u);
}

TEST_F(GpuControl, MeasuresHowLongPreemptionTakes) {
  machine.session.boot();
  measure_stops(kCompute, GpuMeasureStopLatencyCommand::kStartMeasurement);
  measure_stops(kVertex, GpuMeasureStopLatencyCommand::kStartMeasurement);
  measure_stops(8, GpuMeasureStopLatencyCommand::kStartMeasurement);
  measure_stops(kVertex, GpuMeasureStopLatencyCommand::kStopMeasurement);
  EXPECT_EQ(shared.measured_latencies, 1 << kCompute);

  host::GpuQueue& less_urgent = machine.driver.add_queue(kCompute, 2);
  less_urgent.submit({.duration = soc::kMillisecond, .identifier = 1});
  for (u64 i = 2; i < 4; ++i) {
    machine.session.run_for(100 * soc::kMicrosecond);
    const host::GpuStamp urgent = queue.submit({.duration = soc::kMicrosecond, .identifier = i});
    ASSERT_TRUE(machine.wait_for(urgent));
  }
  EXPECT_EQ(shared.latencies[kCompute].counts[0], 2u);
  measure_stops(kCompute, GpuMeasureStopLatencyCommand::kClear);
  EXPECT_EQ(shared.latencies[kCompute].counts[0], 0u);
}

// The host begins to measure while the GPU is already stopping work for the first time. That stop is not counted, since
// the time of its request is unknown.
TEST_F(GpuControl, CountsEachPreemptionWithItsOwnDuration) {
  machine.session.boot();
  machine.driver.add_queue(kCompute, 2).submit({.duration = 20 * soc::kMillisecond, .identifier = 1});
  u64 urgent = 1;
  const auto preempt = [&](soc::Time stopping_time) {
    machine.gpu.compute.stopping_time = stopping_time;
    machine.session.run_for(100 * soc::kMicrosecond);
    return queue.submit({.duration = soc::kMicrosecond, .identifier = ++urgent});
  };
  const host::GpuStamp first = preempt(3 * soc::kMillisecond);
  machine.session.run_for(100 * soc::kMicrosecond);
  measure_stops(kCompute, GpuMeasureStopLatencyCommand::kStartMeasurement);
  EXPECT_FALSE(first.is_reached());
  ASSERT_TRUE(machine.wait_for(first));
  for (const soc::Time stopping_time : {700, 1500, 700})
    ASSERT_TRUE(machine.wait_for(preempt(stopping_time * soc::kMicrosecond)));
  const u32 expected[] = {0, 2, 1, 0, 0, 0};
  for (u32 i = 0; i < std::size(expected); ++i)
    EXPECT_EQ(shared.latencies[kCompute].counts[i], expected[i]) << "i = " << i;
}

// The host requests the log of the shader cores' state by setting a word in shared memory, not by a command.
TEST_F(GpuControl, LogsTheStateOfTheShaderCoresOnRequest) {
  machine.enable_power_control();
  machine.configuration->pipes = 2;
  machine.session.boot();
  queue.submit({.duration = 10 * soc::kMillisecond});
  machine.session.run_for(2 * soc::kMillisecond);
  state.settings.dump_pipes = 1;
  EXPECT_TRUE(machine.session.run_until([&] { return !state.settings.dump_pipes; }));
  machine.driver.read_new_reports();
  for (const std::string_view line : {"   USC Pipe 0 State Overview", "   USC Pipe 1 State Overview"})
    EXPECT_EQ(std::ranges::count(machine.driver.log, line), 1) << line;
}

TEST_F(GpuControl, IgnoresUnknownCommands) {
  machine.session.boot();
  for (const u32 kind : {0u, 2u, 19u, 26u, 33u, 99u, ~0u})
    send(static_cast<GpuDeviceControl>(kind), GpuInitializeCommand{});
}
}  // namespace
