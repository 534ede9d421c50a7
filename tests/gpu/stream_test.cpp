// needs: images/gpufw
// GPU command streams: the commands that the firmware executes for each piece of work.
#include <gtest/gtest.h>

#include <algorithm>

#include "gpu/protocol/streams.h"
#include "host/gpu/machine.h"

namespace {
constexpr u32 kRegister = 0x12300;  // a GPU register without a function of its own

GpuStreamWord command(KPQSKUCommandType type) {
  GpuStreamWord word;
  word.type = type;
  return word;
}
void append(std::vector<u32>& program, GpuStreamWord word, std::initializer_list<u64> operands = {}) {
  program.push_back(word.word);
  for (const u64 operand : operands) {
    program.push_back(static_cast<u32>(operand));
    program.push_back(static_cast<u32>(operand >> 32));
  }
}

struct GpuStreams : testing::Test {
  host::GpuMachine machine;
  host::GpuQueue& queue = machine.driver.add_queue(kCompute);
  host::SharedRecord<u64> memory = machine.pool.add<u64>(8);

  void run(const std::vector<u32>& program) {
    const host::GpuStamp stamp = queue.submit({.duration = soc::kMicrosecond, .program = program});
    ASSERT_TRUE(machine.wait_for(stamp));
  }
};

TEST_F(GpuStreams, CalculateWithRegistersAndMemory) {
  constexpr u64 kA = 0xFEDC'BA98'7654'3210, kB = 0x0F0F'0000'FFFF'0068;
  const struct {
    u32 operation;
    u64 result;
  } cases[] = {{0, kA & kB}, {1, kA | kB}, {2, kA ^ kB}, {3, kA >> 40}, {4, kA << 40}, {7, 0}};
  machine.session.boot();
  std::vector<u32> program;
  for (u32 i = 0; i < std::size(cases); ++i) {
    *memory[0].record = kA;
    GpuStreamWord clear = command(KPQSKUCommandTypeAlu);  // register 1 := register 1 & 0
    clear.destination = clear.first = 1;
    clear.second = kImmediate;
    append(program, clear, {0});
    append(program, command(KPQSKUCommandTypeMemRead64), {memory.address});
    GpuStreamWord calculate = command(KPQSKUCommandTypeAlu);
    calculate.destination = 1;
    calculate.second = kImmediate;
    calculate.operation = cases[i].operation;
    append(program, calculate, {kB});
    GpuStreamWord store = command(KPQSKUCommandTypeMemWrite64);
    store.stored = kRegister1;
    append(program, store, {memory[1 + i].address});
  }
  run(program);
  for (u32 i = 0; i < std::size(cases); ++i) EXPECT_EQ(*memory[1 + i].record, cases[i].result) << i;
}

// Increments a GPU register until it is ten.
TEST_F(GpuStreams, CanLoopUntilAConditionHolds) {
  machine.session.boot();
  machine.gpu.logs = true;
  std::vector<u32> program;
  GpuStreamWord zero = command(KPQSKUCommandTypeRegWrite64);
  zero.register_offset = kRegister;
  zero.written = kImmediate;
  append(program, zero, {0});
  const u64 loop = program.size();
  GpuStreamWord read = command(KPQSKUCommandTypeRegRead32);
  read.register_offset = kRegister;
  append(program, read);
  GpuStreamWord add = command(KPQSKUCommandTypeAddImmediate);
  add.addend = 1;
  append(program, add);
  GpuStreamWord write = command(KPQSKUCommandTypeRegWrite32);
  write.register_offset = kRegister;
  append(program, write);
  GpuStreamWord compare = command(KPQSKUCommandTypeAlu);
  compare.destination = 1;
  compare.second = kImmediate;
  compare.operation = 2;
  append(program, compare, {10});
  GpuStreamWord condition = command(KPQSKUCommandTypeSetCondition);
  condition.tested = kRegister1;
  condition.is_not_zero = 1;
  append(program, condition);
  GpuStreamWord branch = command(KPQSKUCommandTypeBranch);
  branch.is_conditional = 1;
  branch.distance = static_cast<u32>(-4 * static_cast<s64>(program.size() - loop));
  append(program, branch);
  run(program);
  EXPECT_EQ(machine.gpu.get(kRegister), 10u);
  EXPECT_EQ(std::ranges::count(machine.gpu.writes, kRegister, &soc::RegisterStorage::Write::offset), 11);
}

TEST(GpuStream, InvalidCommandsStopTheFirmware) {
  GpuStreamWord outside = command(KPQSKUCommandTypeRegRead32), back = command(KPQSKUCommandTypeBranch);
  outside.register_offset = 0xF'FFFC;
  back.distance = static_cast<u32>(-4);
  const std::pair<GpuStreamWord, const char*> cases[] = {
      {command(KPQSKUCommandTypeJump), "KPQSKUCommandTypeJump is not supported"},
      {{40}, "Unknown SKU command type 40"},
      {outside, "A command stream leads to VA_FFFFC, which is not its own"},
      {back, "A command stream leads to"},
  };
  for (const auto& [word, reason] : cases) {
    SCOPED_TRACE(reason);
    host::GpuMachine machine;
    host::GpuQueue& queue = machine.driver.add_queue(kCompute);
    machine.session.boot();
    queue.submit({.duration = soc::kMicrosecond, .program = {word.word}});
    ASSERT_TRUE(machine.session.run_until_stopped());
    EXPECT_EQ(machine.session.crash_logs.logs.at(0).message.substr(0, std::string(reason).size()), reason);
  }
}

// A driver requests a recovery when work takes too long. The recovery discards all work, but the GPU must execute new
// work afterwards.
TEST(GpuStream, EndlessWaitsEndWithARecovery) {
  GpuStreamWord poll = command(KPQSKUCommandTypeRegPoll32);
  poll.register_offset = kRegister;
  GpuStreamWord read = command(KPQSKUCommandTypeRegRead32), back = command(KPQSKUCommandTypeBranch);
  read.register_offset = kRegister;
  back.distance = static_cast<u32>(-4);
  const std::pair<const char*, std::vector<u32>> cases[] = {
      {"no event", {command(KPQSKUCommandTypeWaitEvent).word}},
      {"a value that no register gets", {poll.word, ~u32{0}, 5}},
      {"a register, in a loop", {read.word, back.word}},
  };
  for (const auto& [awaited, program] : cases) {
    SCOPED_TRACE(awaited);
    host::GpuMachine machine;
    host::GpuQueue &endless = machine.driver.add_queue(kCompute), &other = machine.driver.add_queue(kCompute);
    machine.session.boot();
    endless.submit({.duration = soc::kMicrosecond, .program = program});
    const host::GpuStamp stamp = other.submit({.duration = soc::kMicrosecond});
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_FALSE(stamp.is_reached());
    machine.recoveries.request();
    EXPECT_TRUE(
        machine.session.run_until([&] { return machine.recoveries.count == 1; }, 100 * soc::kMillisecond));
    const host::GpuStamp next = other.submit({.duration = soc::kMicrosecond});
    EXPECT_TRUE(machine.session.run_until([&] { return next.is_reached(); }, 100 * soc::kMillisecond));
  }
}
}  // namespace
