// needs: images/gpufw
// Performance counters: the host selects them and reads the samples in its memory.
#include <gtest/gtest.h>

#include <algorithm>

#include "gpu/protocol/streams.h"
#include "host/gpu/machine.h"

namespace {
constexpr u32 kCounter = 0x12300, kSelector = 0x12308,
              kListed = 0x12310;              // three registers without a function in the simulated GPU
constexpr u64 kPowerSamplesEnabled = 0x4324;  // a register of the power controller

struct GpuCounters : testing::Test {
  host::GpuMachine machine;
  host::GpuDriver& driver = machine.driver;
  host::GpuQueue& queue = driver.add_queue(kCompute);
  GpuStateArea& state = machine.state_area.at<GpuStateArea>();

  template <typename Command>
  void control(GpuDeviceControl kind, Command command) {
    command.kind = static_cast<u32>(kind);
    driver.control(command);
  }
  void control(GpuDeviceControl kind) { driver.control(kind); }

  static GpuStreamWord command(KPQSKUCommandType type) {
    GpuStreamWord word;
    word.type = type;
    return word;
  }
  void count(std::vector<u32>& program, bool is_start, u32 argument, u32 identifier) {
    GpuStreamWord word = command(KPQSKUCommandTypePerfCounter);
    word.is_start = is_start;
    word.source = kCompute;
    const u64 address = work.address;
    program.insert(program.end(), {word.word, argument, identifier, static_cast<u32>(address),
                                   static_cast<u32>(address >> 32)});
  }
  static void set_register(std::vector<u32>& program, u32 offset, u32 value) {
    GpuStreamWord word = command(KPQSKUCommandTypeRegWrite32);
    word.register_offset = offset;
    word.written = kImmediate;
    program.insert(program.end(), {word.word, value});
  }
  void run(const std::vector<u32>& program) {
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond, .program = program});
    ASSERT_TRUE(machine.wait_for(stamp));
  }
  // Boots the firmware and begins work during which the power controller takes samples.
  void boot_with_power_samples() {
    constexpr u32 kPower = 4;
    const auto buffer = machine.pool.add<GpuCounterSampleBuffer>();
    buffer.record->base = buffer.address;
    machine.session.boot();
    control(GpuDeviceControl::kSetSampleRing, GpuSetSampleRingCommand{.ring = buffer.address});
    control(GpuDeviceControl::kSetCounterBuffers,
            GpuSetCounterBuffersCommand{.buffers = buffer.address, .count = 1});
    control(GpuDeviceControl::kSetCounterSampleMode, GpuSetSampleModeCommand{.groups = kPower});
    control(GpuDeviceControl::kStartCounterSampling);
    std::vector<u32> program;
    count(program, true, 0, 0);
    run(program);
  }

  const host::SharedRecord<GpuComputeWork> work = [this] {
    const auto added = machine.pool.add<GpuComputeWork>();
    *added.record = {.kind = kComputeWork, .counter_limits = {5, 0x5000}};
    return added;
  }();
};

struct GpuRegisterSamples : GpuCounters {
  static constexpr u32 kWords = 32;
  const host::SharedRecord<u64> ring = machine.pool.add<u64>(kWords), scratch = machine.pool.add<u64>(0x1000);

  void list(std::initializer_list<GpuRegisterEntry> entries) {
    std::ranges::copy(entries, state.counters);
    state.counter_count = static_cast<u32>(entries.size());
  }
  void start(const GpuSetSampleModeCommand& mode) {
    control(GpuDeviceControl::kSetSampleRing, GpuSetSampleRingCommand{.ring = ring.address,
                                                                      .ring_size = kWords * sizeof(u64),
                                                                      .scratch = scratch.address,
                                                                      .scratch_size = 0x8000});
    control(GpuDeviceControl::kSetCounterSampleMode, mode);
    control(GpuDeviceControl::kSetRegisterList);
    control(GpuDeviceControl::kStartCounterSampling);
    machine.session.run_for(50 * soc::kMicrosecond);
  }
  // Returns the samples from `place` on, each with its identifier, argument and values.
  std::vector<std::vector<u64>> samples(u64& place) const {
    std::vector<std::vector<u64>> found;
    while (place != state.samples_written / sizeof(u64)) {
      const auto next_word = [&] {
        return *ring[static_cast<u32>(std::exchange(place, (place + 1) % kWords))].record;
      };
      const GpuSampleHeader header{next_word()};
      EXPECT_EQ(header.mark, GpuCounterSample::kStartMarker);
      next_word();
      std::vector<u64>& sample = found.emplace_back(std::vector<u64>{header.identifier, next_word() >> 32});
      next_word();
      for (u64 left = header.values; left; --left) sample.push_back(next_word());
    }
    return found;
  }
};

GpuRegisterEntry counter(u16 index, GpuCounterDescriptor::AccessMode access_mode) {
  GpuCounterDescriptor counter;
  counter.counter = kCounter;
  counter.selector = kSelector;
  counter.selected = 7;
  counter.access_mode = access_mode;
  return {.descriptor = GpuRegisterDescriptor::kCounter,
          .set = static_cast<u32>(counter.word),
          .clear = static_cast<u32>(counter.word >> 32),
          .index = index};
}

TEST_F(GpuRegisterSamples, ContainTheCounterValuesSetByGpuWork) {
  machine.session.boot();
  list({counter(0, GpuCounterDescriptor::kDirect), counter(2, GpuCounterDescriptor::kIndirect),
        counter(1, GpuCounterDescriptor::kAllUnitsSelected)});
  start({.ring_mode = GpuSetSampleModeCommand::kCircular, .groups = 2, .flags = 2});
  u64 place = 0;
  for (u32 turn = 0; turn < 6; ++turn) {
    std::vector<u32> program;
    count(program, true, 100 + turn, 1);
    set_register(program, kCounter, 1000 * turn + 50);
    count(program, false, 100 + turn, 2);
    set_register(program, kCounter, 1000 * (turn + 1));
    run(program);
    const u64 before = turn * 1000, gained = turn ? 950 : 0;
    EXPECT_EQ(samples(place), (std::vector<std::vector<u64>>{{1, 100 + turn, gained, before, gained},
                                                             {2, 100 + turn, 50, before + 50, 50}}));
    state.samples_read = state.samples_written;
  }
  EXPECT_EQ(machine.gpu.get(0x14048), 5u | 0x3FFF << 16);
}

// The sampler thread takes samples until the host stops it.
TEST_F(GpuRegisterSamples, AreTakenPeriodically) {
  constexpr u32 kPeriod = 20 * 24;  // ticks
  machine.session.boot();
  list({counter(0, GpuCounterDescriptor::kAllUnitsSelected)});
  start({.period = kPeriod, .ring_mode = GpuSetSampleModeCommand::kCircular, .groups = 1, .flags = 2});
  std::vector<u32> program;
  count(program, true, 0, 0);
  set_register(program, kCounter, 3);
  run(program);
  machine.session.run_for(100 * soc::kMicrosecond);
  u64 place = 0;
  const u64 taken = samples(place).size();
  EXPECT_GE(taken, 3u);
  EXPECT_LE(taken, 6u);
  control(GpuDeviceControl::kStopCounterSampling);
  machine.session.run_for(50 * soc::kMicrosecond);
  samples(place);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(samples(place).size(), 0u);
}

TEST_F(GpuRegisterSamples, ContainTheCountersOfEachShaderCore) {
  machine.configuration->pipes = 2;
  machine.session.boot();
  start({.ring_mode = GpuSetSampleModeCommand::kGpuUnitCountersOnly, .groups = 1, .flags = 2});
  std::vector<u32> program;
  for (u32 i = 0; i < 8; ++i) set_register(program, 0x11308 + 8 * i, 10 + i);
  count(program, true, 0, 0);
  run(program);
  ASSERT_TRUE(machine.session.run_until([&] { return state.samples_written != 0; }));
  constexpr u64 kUnit[] = {10 | u64{11} << 32, 12 | u64{13} << 32, 14 | u64{15} << 32, 16 | u64{17} << 32};
  // Reads the latest sample, since the firmware overwrites older ones that the host has not read.
  constexpr u64 kSampleWords = sizeof(GpuCounterSample) / sizeof(u64) + 2 * std::size(kUnit);
  u64 place = (state.samples_written / sizeof(u64) + kWords - kSampleWords) % kWords;
  const std::vector<u64> sample = samples(place).at(0);
  ASSERT_EQ(sample.size(), 2 + 2 * std::size(kUnit));
  EXPECT_TRUE(std::equal(std::begin(kUnit), std::end(kUnit), sample.begin() + 2));
}

TEST_F(GpuRegisterSamples, PauseWhileTheGpuIsOff) {
  machine.enable_power_control();
  machine.session.boot();
  list({counter(0, GpuCounterDescriptor::kAllUnitsSelected)});
  start({.period = 24, .ring_mode = GpuSetSampleModeCommand::kCircular, .groups = 1, .flags = 2});
  std::vector<u32> program;
  count(program, true, 0, 0);
  u64 place = 0;
  for (u32 i = 1; i <= 3; ++i) {
    set_register(program, kCounter, i);
    run(program);
    EXPECT_TRUE(machine.session.run_until([&] { return !machine.power_controller.state(); }));
    const std::vector<std::vector<u64>> taken = samples(place);
    ASSERT_FALSE(taken.empty());
    EXPECT_EQ(taken.back().back(), i);
    state.samples_read = state.samples_written;
    machine.session.run_for(soc::kMillisecond);
    EXPECT_TRUE(samples(place).empty());
  }
}

TEST_F(GpuRegisterSamples, ShowHowBusyADataMasterWas) {
  constexpr u32 kTurns = 10;
  constexpr soc::Time kDuration = 500 * soc::kMicrosecond;
  machine.enable_power_control();
  machine.session.boot();
  list({{.value = kComputeMasterUsage}});
  start({.ring_mode = GpuSetSampleModeCommand::kCircular, .groups = 2, .flags = 2});
  std::vector<u32> program;
  count(program, true, 0, 0);
  u64 place = 0;
  const auto use_before_next_work = [&] {
    EXPECT_TRUE(machine.wait_for(queue.submit({.duration = kDuration, .program = program})));
    state.samples_read = state.samples_written;
    return samples(place).at(0).back();
  };
  u64 sum = 0;
  for (u32 turn = 0; turn <= kTurns; ++turn) sum += use_before_next_work();
  const u64 cycles = kTurns * kDuration / soc::kMicrosecond * machine.gpu.megahertz;
  EXPECT_NEAR(static_cast<double>(sum), static_cast<double>(cycles) / soc::GpuJob::kCyclesPerBusyTimeUnit / 2,
              2);
  ASSERT_TRUE(machine.session.run_until([&] { return !machine.power_controller.state(); }));
  EXPECT_EQ(use_before_next_work(), 0u) << "the GPU was off";
}

// When a recovery begins, the sampler thread may be taking a sample, and another thread may be waiting for the end of
// this sample.
TEST_F(GpuRegisterSamples, DoNotDelayARecovery) {
  machine.enable_power_control();
  state.settings.recovery_holds_threads = 1;
  machine.session.boot();
  machine.gpu.outcome = [](u64 identifier) {
    return identifier ? soc::Gpu::Outcome::kFaulted : soc::Gpu::Outcome::kCompleted;
  };
  list({counter(0, GpuCounterDescriptor::kAllUnitsSelected)});
  std::vector<u32> program;
  count(program, true, 0, 0);
  for (u64 i = 0; i < 40; ++i) {
    start({.period = 24, .ring_mode = GpuSetSampleModeCommand::kCircular, .groups = 1, .flags = 2});
    const host::GpuStamp stamp =
        queue.submit({.duration = 20 * soc::kMicrosecond, .identifier = i % 4, .program = program});
    machine.session.run_for(i * 2 * soc::kMicrosecond);
    control(GpuDeviceControl::kStopCounterSampling);
    ASSERT_TRUE(machine.wait_for(stamp)) << i;
  }
  EXPECT_GE(machine.recoveries.count, 20u);
}

// The restarted GPU counts from 0 again.
TEST_F(GpuRegisterSamples, StartFromZeroAfterARecovery) {
  constexpr u32 kCount = 50;
  machine.enable_power_control();
  machine.session.boot();
  list({counter(0, GpuCounterDescriptor::kDirect)});
  start({.ring_mode = GpuSetSampleModeCommand::kCircular, .groups = 2, .flags = 2});
  std::vector<u32> program;
  set_register(program, kCounter, kCount);
  count(program, false, 0, 0);
  u64 place = 0;
  run(program);
  machine.gpu.fault(kCompute, 0);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  run(program);
  const std::vector<u64> sample = {0, 0, kCount};
  EXPECT_EQ(samples(place), (std::vector<std::vector<u64>>{sample, sample}));
}

// A performance limit requires the GPU to be off for a part of the control period. But its work only stops after the
// limit has changed, so the GPU stays on and does not count from 0.
TEST_F(GpuRegisterSamples, ContainOnlyNewValuesIfTheGpuStaysOn) {
  constexpr u32 kCount = 50;
  machine.enable_power_control();
  state.absolute_cap = 50;
  machine.gpu.compute.stopping_time = 10 * soc::kMillisecond;
  machine.session.boot();
  list({counter(0, GpuCounterDescriptor::kDirect)});
  start({.ring_mode = GpuSetSampleModeCommand::kCircular, .groups = 2, .flags = 2});
  std::vector<u32> program;
  count(program, false, 0, 0);
  machine.gpu.set(kCounter, kCount);
  run(program);
  queue.submit({.duration = 20 * soc::kMillisecond, .identifier = 1});
  ASSERT_TRUE(machine.session.run_until([&] { return driver.power->off_requested != 0; }));
  state.absolute_cap = 600;
  run(program);
  u64 place = 0;
  EXPECT_EQ(samples(place), (std::vector<std::vector<u64>>{{0, 0, kCount}, {0, 0, 0}}));
}

// The GPU itself writes the counters to the host's buffer. When counting stops, the firmware saves the GPU's position
// in the buffer, and restores it when counting continues.
TEST_F(GpuCounters, FillTheHostsBuffer) {
  constexpr u64 kBase = 0x12'3456'0000, kSize = 0x10000;
  const auto buffer = machine.pool.add<GpuCounterSampleBuffer>();
  *buffer.record = {
      .base = kBase, .size = kSize, .position = kBase + 0x100, .second_position = kBase + 0x200};
  state.selectors[0] = {.values = {11, 22, 33}, .count = 3};
  machine.session.boot();
  control(GpuDeviceControl::kSetSampleRing,
          GpuSetSampleRingCommand{.ring = buffer.address, .ring_size = sizeof(GpuCounterSampleBuffer)});
  control(GpuDeviceControl::kSetCounterBuffers,
          GpuSetCounterBuffersCommand{
              .positions = buffer.address, .buffers = buffer.address, .count = 1, .counter_set = 9});
  control(GpuDeviceControl::kSetCounterSelectors);
  control(GpuDeviceControl::kStartCounterSampling);
  machine.session.run_for(100 * soc::kMicrosecond);
  EXPECT_EQ(machine.gpu.get(0x1FA20), 9u);
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kBase + 0x100);
  EXPECT_EQ(machine.gpu.get(0x1FA48, 8), kBase + kSize - 16);
  EXPECT_EQ(machine.gpu.get(0x1F008), 33u);

  std::vector<u32> program;
  count(program, true, 7, 8);
  run(program);
  EXPECT_EQ(machine.gpu.get(0x108C0, 8), u64{7} << 32 | 8);
  machine.gpu.set(0x1FA38, kBase + 0x500, 8);
  for (const GpuDeviceControl command :
       {GpuDeviceControl::kStopCounterSampling, GpuDeviceControl::kStartCounterSampling}) {
    control(command);
    machine.session.run_for(100 * soc::kMicrosecond);
    machine.gpu.set(0x1FA38,
                    command == GpuDeviceControl::kStopCounterSampling ? 0 : machine.gpu.get(0x1FA38, 8), 8);
  }
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kBase + 0x500);
}

// The GPU is counting, and has already written some counters to the host's buffer.
struct GpuRunningCounters : GpuCounters {
  static constexpr u64 kBases[] = {0x12'3456'0000, 0x22'3456'0000}, kNext = kBases[0] + 0x500;
  const host::SharedRecord<GpuCounterSampleBuffer> buffers = machine.pool.add<GpuCounterSampleBuffer>(2);

  void provide_buffer(u32 number) {
    const u64 base = kBases[number], address = buffers[number].address;
    *buffers[number].record = {.base = base, .size = 0x10000, .position = base, .second_position = base};
    control(GpuDeviceControl::kSetCounterBuffers,
            GpuSetCounterBuffersCommand{.positions = address, .buffers = address, .count = 1});
  }
  GpuRunningCounters() {
    machine.enable_power_control();
    machine.session.boot();
    control(GpuDeviceControl::kSetSampleRing, GpuSetSampleRingCommand{.ring = buffers.address});
    provide_buffer(0);
    control(GpuDeviceControl::kStartCounterSampling);
    queue.submit({.duration = 10 * soc::kMillisecond});
    machine.session.run_for(soc::kMillisecond);
    machine.gpu.set(0x1FA38, kNext, 8);
  }
};

// A restarted GPU has lost its position in the buffer.
TEST_F(GpuRunningCounters, ContinueInTheHostsBufferAfterARecovery) {
  machine.gpu.fault(kCompute, 0);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  queue.submit({.duration = 10 * soc::kMillisecond});
  for (const GpuDeviceControl command :
       {GpuDeviceControl::kStopCounterSampling, GpuDeviceControl::kStartCounterSampling}) {
    control(command);
    machine.session.run_for(soc::kMillisecond);
  }
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kNext);
}

// A recovery that does not hold the firmware's threads does not stop the counters either.
TEST_F(GpuRunningCounters, ContinueAfterARecoveryThatHoldsNoThreads) {
  state.settings.recovery_holds_threads = 0;
  machine.gpu.fault(kCompute, 0);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  queue.submit({.duration = 10 * soc::kMillisecond});
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kNext);
}

TEST_F(GpuRunningCounters, KeepTheirPositionWhenTheHostStartsThemAgain) {
  control(GpuDeviceControl::kSetRegisterList);
  control(GpuDeviceControl::kStartCounterSampling);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kNext);
}

TEST_F(GpuRunningCounters, ContinueInANewBuffer) {
  provide_buffer(1);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.gpu.get(0x1FA40, 8), kBases[1]);
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kBases[1]);
}

TEST_F(GpuRunningCounters, ChangeWhenTheHostSelectsOthers) {
  state.selectors[0] = {.values = {11, 22}, .count = 2};
  control(GpuDeviceControl::kSetCounterSelectors);
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.gpu.get(0x1F004), 22u);
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kNext);
}

// Otherwise, the GPU would continue to write to the buffer, and to address 0 after it was switched off and on again.
TEST_F(GpuRunningCounters, EndWhenTheHostTakesTheBufferBack) {
  constexpr u64 kPositionWord = 0x1FA28, kTrigger = 0x108C0;
  control(GpuDeviceControl::kSetCounterBuffers, GpuSetCounterBuffersCommand{});
  std::vector<u32> program;
  count(program, true, 7, 8);
  run(program);
  EXPECT_EQ(machine.gpu.get(kTrigger, 8), 0u);
  ASSERT_TRUE(machine.session.run_until([&] { return !machine.power_controller.state(); }));
  queue.submit({.duration = 10 * soc::kMillisecond});
  machine.session.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.gpu.get(kPositionWord, 8), 0u);
}

// The firmware's own sampler, which the sampler thread runs regularly while it has nothing else to do.
struct GpuBackgroundSampler : GpuCounters {
  GpuBackgroundSampler() {
    state.counter_sources = source.address;
    state.counter_source_count = 1;
    state.counter_buffers = buffer.address;
    source->buffers = 1;
    source->flags = GpuCounterSource::kPeriodInTicks;
    source->period = 24;
    *buffer.record = {.size = 256 * sizeof(u64), .base = samples.address};
    count(program, true, 0, 0);
  }

  // Returns whether the coprocessor's core is idle, which it is not while the firmware takes samples.
  bool is_core_idle() {
    machine.session.run_for(soc::kMillisecond);
    const soc::Time before = machine.chip.core.busy();
    machine.session.run_for(soc::kMillisecond);
    return machine.chip.core.busy() - before < 100 * soc::kMicrosecond;
  }

  const host::SharedRecord<GpuCounterSource> source = machine.pool.add<GpuCounterSource>();
  const host::SharedRecord<GpuCounterBuffer> buffer = machine.pool.add<GpuCounterBuffer>();
  const host::SharedRecord<u64> samples = machine.pool.add<u64>(256);
  std::vector<u32> program;  // commands of work that enable the sampler
};

// After a recovery, there are no regular samples until the host requests them again.
TEST_F(GpuBackgroundSampler, StopsAtAGpuRecoveryUntilTheHostRestartsIt) {
  state.settings.recovery_holds_threads = 1;
  machine.session.boot();
  control(GpuDeviceControl::kStartCounters);
  run(program);
  EXPECT_FALSE(is_core_idle());
  machine.gpu.fault(kCompute, 0);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.recoveries.count == 1; }));
  EXPECT_TRUE(is_core_idle());
}

// The host may request the stop just when the first work enables the samples.
TEST_F(GpuBackgroundSampler, StopsWhenTheHostRequestsIt) {
  machine.session.boot();
  for (soc::Time delay = 0; delay < 20 * soc::kMicrosecond; delay += 250) {
    SCOPED_TRACE(delay);
    control(GpuDeviceControl::kStartCounters);
    queue.submit({.duration = 100 * soc::kMicrosecond});
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond, .program = program});
    machine.session.run_for(95 * soc::kMicrosecond + delay);
    control(GpuDeviceControl::kStopCounters);
    ASSERT_TRUE(machine.wait_for(stamp));
    ASSERT_TRUE(is_core_idle());
  }
}

// The period can be a time or a number of the GPU's cycles.
TEST_F(GpuBackgroundSampler, TakesSamplesAtTheRequestedPeriod) {
  constexpr u32 kMicroseconds = 100, kTicks = 24 * kMicroseconds;
  constexpr u64 kSample = sizeof(GpuCounterSample) / sizeof(u64);
  const u32 cycles = kMicroseconds * static_cast<u32>(machine.gpu.megahertz);
  machine.session.boot();
  for (const auto& [flags, period] : {std::pair{GpuCounterSource::kPeriodInTicks, kTicks},
                                      std::pair{GpuCounterSource::kPeriodInCycles, cycles}}) {
    SCOPED_TRACE(flags == GpuCounterSource::kPeriodInTicks ? "period in ticks" : "period in cycles");
    source->flags = flags;
    source->period = period;
    control(GpuDeviceControl::kStartCounters);
    run(program);
    machine.session.run_for(soc::kMillisecond);
    control(GpuDeviceControl::kStopCounters);
    machine.session.run_for(100 * soc::kMicrosecond);
    const u64 end = buffer->write / sizeof(u64);
    ASSERT_GE(end, 4 * kSample) << "there are too few samples";
    const u64 last = *samples[static_cast<u32>(end - kSample + 1)].record;
    const u64 previous = *samples[static_cast<u32>(end - 2 * kSample + 1)].record;
    EXPECT_NEAR(static_cast<double>(last - previous), kTicks, kTicks / 10);
  }
}

TEST_F(GpuCounters, PowerIsSampledAtTheRequestedPeriod) {
  constexpr u64 kPeriod = 0x4300;  // the power controller's register, in ticks
  constexpr u32 kMicroseconds = 50, kTicks = 24 * kMicroseconds;
  state.settings.power_sample_period = kMicroseconds;
  boot_with_power_samples();
  EXPECT_EQ(machine.power_controller.get(kPeriod), kTicks);
  control(GpuDeviceControl::kStopCounterSampling);
  run({});
  driver.read_new_reports();
  for (const std::string& line : driver.log) EXPECT_FALSE(line.starts_with("ERROR")) << line;
}

// Otherwise, the power controller would continue to take samples, even while the GPU is off.
TEST_F(GpuCounters, PowerSamplesEndWhenTheHostChangesTheMode) {
  boot_with_power_samples();
  EXPECT_EQ(machine.power_controller.get(kPowerSamplesEnabled), 1u);
  control(GpuDeviceControl::kSetCounterSampleMode, GpuSetSampleModeCommand{});
  run({});
  EXPECT_EQ(machine.power_controller.get(kPowerSamplesEnabled), 0u);
}

// Crashed firmware may have left the power controller's samples on.
TEST_F(GpuCounters, PowerIsNotSampledAfterARestart) {
  machine.enable_power_control();
  machine.power_controller.set(kPowerSamplesEnabled, 1);
  machine.session.boot();
  run({});
  EXPECT_EQ(machine.power_controller.get(kPowerSamplesEnabled), 0u);
}

// The firmware has crashed while the GPU was counting. The host has switched the GPU off, which has lost its position.
TEST_F(GpuCounters, ContinueInTheHostsBufferAfterARestart) {
  constexpr u64 kBase = 0x12'3456'0000, kNext = kBase + 0x500;
  machine.enable_power_control();
  GpuSharedTable& shared = machine.shared_table.at<GpuSharedTable>();
  shared.counters_enabled = 1;
  shared.collections[0].base = kBase;
  shared.collections[0].size = 0x10000;
  shared.collections[0].positions[0] = kNext;
  shared.collections[0].is_active = 1;
  machine.session.boot();
  run({});
  EXPECT_EQ(machine.gpu.get(0x1FA38, 8), kNext);
}

// Uses two samplers at the same time: the firmware's own (source 0), and a hardware sampler whose registers the host
// describes (source 1).
TEST_F(GpuCounters, FirmwareControlsAHardwareSamplerDescribedByTheHost) {
  constexpr u32 kBuffer = 0x12400, kPosition = 0x12408, kEnable = 0x12410, kTrigger = 0x12418,
                kChoice = 0x12420;
  constexpr u32 kWanted = 100, kSample = 4 + kWanted;  // in words
  const auto sources = machine.pool.add<GpuCounterSource>(2);
  const auto buffers = machine.pool.add<GpuCounterBuffer>(2);
  const auto own = machine.pool.add<u64>(256), end = machine.pool.add<u64>();
  state.counter_sources = sources.address;
  state.counter_source_count = 2;
  state.counter_buffers = buffers.address;
  for (u16 i = 0; i < kWanted; ++i) state.counters[i] = counter(i, GpuCounterDescriptor::kDirect);
  sources[0]->buffers = sources[1]->buffers = sources[1]->first_buffer = 1;
  sources[0]->flags = sources[1]->flags = GpuCounterSource::kSampledAtWorkBoundaries;
  sources[0]->counter_count = kWanted;
  sources[1]->address_mask = ~u64{0};
  sources[1]->base_register = kBuffer;
  sources[1]->write_register = kPosition;
  sources[1]->enable_register = kEnable;
  sources[1]->trigger_registers[kCompute] = kTrigger;
  sources[1]->counter_register = kChoice;
  sources[1]->counters[0] = 44;
  sources[1]->counter_count = 1;
  *buffers[0].record = {.size = 256 * sizeof(u64), .base = own.address, .limits = {0, end.address}};
  *buffers[1].record = {.size = 0x1000, .base = 0xABC'0000, .write = 0x40};
  machine.session.boot();
  control(GpuDeviceControl::kStartCounters);
  machine.session.run_for(100 * soc::kMicrosecond);
  EXPECT_EQ(machine.gpu.get(kBuffer, 8), 0xABC'0000u);
  EXPECT_EQ(machine.gpu.get(kPosition, 8), 0x40u);
  EXPECT_EQ(machine.gpu.get(kChoice), 44u);

  std::vector<u32> program;
  set_register(program, kCounter, 1234);
  count(program, true, 7, 8);
  set_register(program, kCounter, 1300);
  count(program, false, 9, 10);
  run(program);
  EXPECT_EQ(machine.gpu.get(kEnable), 1u);
  EXPECT_EQ(machine.gpu.get(kTrigger, 8), u64{9} << 32 | 10);
  EXPECT_EQ(*end.record, 2 * kSample * sizeof(u64));
  EXPECT_EQ(*own[kSample - 1].record, 1234u);
  EXPECT_EQ(*own[2 * kSample - 1].record, 1300u);

  machine.gpu.set(kPosition, 0x80, 8);
  control(GpuDeviceControl::kStopCounters);
  machine.session.run_for(100 * soc::kMicrosecond);
  EXPECT_EQ(buffers[1]->write, 0x80u);
  EXPECT_EQ(machine.gpu.get(kEnable), 0u);
}

// The host starts the counters again, for example after it has selected others. Otherwise, the GPU would overwrite the
// samples that it has written since the first start.
TEST_F(GpuCounters, HardwareSamplerKeepsItsPositionWhenStartedAgain) {
  constexpr u32 kPosition = 0x12400;
  const auto sources = machine.pool.add<GpuCounterSource>(2);
  const auto buffers = machine.pool.add<GpuCounterBuffer>(2);
  state.counter_sources = sources.address;
  state.counter_source_count = 2;
  state.counter_buffers = buffers.address;
  sources[1]->buffers = sources[1]->first_buffer = 1;
  sources[1]->flags = GpuCounterSource::kSampledAtWorkBoundaries;
  sources[1]->address_mask = ~u64{0};
  sources[1]->write_register = kPosition;
  *buffers[1].record = {.size = 0x1000, .base = 0xABC'0000};
  machine.session.boot();
  control(GpuDeviceControl::kStartCounters);
  run({});
  machine.gpu.set(kPosition, 0x80, 8);
  control(GpuDeviceControl::kStartCounters);
  run({});
  EXPECT_EQ(machine.gpu.get(kPosition, 8), 0x80u);
}
}  // namespace
