// needs: images/gpufw
// Time that the host's work waits for the firmware, in instructions of one nanosecond each.
#include <gtest/gtest.h>

#include "gpu/protocol/streams.h"
#include "host/gpu/machine.h"

namespace {
struct GpuSpeed : testing::Test {
  GpuSpeed() { machine.session.boot(); }

  void run(std::vector<u32> program = {}) {
    const host::GpuStamp stamp =
        queue.submit({.duration = 50 * soc::kMicrosecond, .program = std::move(program)});
    ASSERT_TRUE(machine.wait_for(stamp));
    machine.session.run_for(50 * soc::kMicrosecond);
  }
  soc::Time busy_with(std::vector<u32> program) {
    const soc::Time before = machine.chip.core.busy();
    run(std::move(program));
    return machine.chip.core.busy() - before;
  }

  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
};

TEST_F(GpuSpeed, StartsAndCompletesWorkQuickly) {
  run();
  soc::Time started = 0;
  machine.gpu.on_start = [&](const soc::Gpu::Work&) { started = machine.chip.core.now(); };
  const soc::Time begin = machine.chip.core.now();
  const host::GpuStamp stamp = queue.submit({.duration = 50 * soc::kMicrosecond});
  while (!stamp.is_reached()) machine.chip.core.run_for(10);
  RecordProperty("from the doorbell to the start", std::to_string(started - begin));
  EXPECT_LE(started - begin, 2600);
  const soc::Time stamped = machine.chip.core.now() - machine.gpu.runs.back().end;
  RecordProperty("from its end to the stamp", std::to_string(stamped));
  EXPECT_LE(stamped, 1300);
}

TEST_F(GpuSpeed, LeavesTheCoreMostlyIdle) {
  run();
  constexpr u32 kItems = 200;
  const soc::Time before = machine.chip.core.busy();
  for (u32 i = 0; i < kItems; ++i) run();
  const soc::Time each = (machine.chip.core.busy() - before) / kItems;
  RecordProperty("for each piece of work", std::to_string(each));
  EXPECT_LE(each, 6200);
}

TEST_F(GpuSpeed, ExecutesCommandsInFewInstructions) {
  const u64 memory = machine.pool.add<u64>().address;
  const auto low = static_cast<u32>(memory), high = static_cast<u32>(memory >> 32);
  const auto word = [](KPQSKUCommandType type, auto set) {
    GpuStreamWord result;
    result.type = type;
    set(result);
    return result.word;
  };
  const auto none = [](GpuStreamWord&) {};
  const auto immediate = [](GpuStreamWord& it) { it.second = kImmediate; };
  const auto of_register = [](GpuStreamWord& it) { it.register_offset = 0x12300; };
  const struct {
    const char* name;
    std::vector<u32> command;
    soc::Time limit;
  } cases[] = {
      {"post event", {word(KPQSKUCommandTypePostEvent, none)}, 50},
      {"write a register", {word(KPQSKUCommandTypeRegWrite32, of_register)}, 100},
      {"read a register", {word(KPQSKUCommandTypeRegRead64, of_register)}, 90},
      {"poll a register", {word(KPQSKUCommandTypeRegPoll32, of_register), 0, 0}, 100},
      {"write memory", {word(KPQSKUCommandTypeMemWrite64, none), low, high}, 100},
      {"read memory", {word(KPQSKUCommandTypeMemRead64, none), low, high}, 100},
      {"condition", {word(KPQSKUCommandTypeSetCondition, none)}, 50},
      {"calculate", {word(KPQSKUCommandTypeAlu, immediate), 1, 0}, 61},
      {"add", {word(KPQSKUCommandTypeAddImmediate, none)}, 50},
      {"branch", {word(KPQSKUCommandTypeBranch, [](GpuStreamWord& it) { it.distance = 4; })}, 40},
      {"trace", {word(KPQSKUCommandTypeTrace, none), 0, 0, 0, 0, 0, 0, 0, 0}, 60},
      {"take times", {word(KPQSKUCommandTypeTimestamp, none), 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 260},
      {"copy a register",
       {word(KPQSKUCommandTypeRegBlockCopy, [](GpuStreamWord& it) { it.count = 1; }), low, high, 0x12300, 0},
       140},
  };
  run();
  const soc::Time without = busy_with({});
  for (const auto& [name, command, limit] : cases) {
    constexpr u32 kTimes = 200;
    std::vector<u32> program;
    for (u32 i = 0; i < kTimes; ++i) program.insert(program.end(), command.begin(), command.end());
    const soc::Time time = (busy_with(program) - without) / kTimes;
    RecordProperty(name, std::to_string(time));
    EXPECT_LE(time, limit) << name;
  }
}
}  // namespace
