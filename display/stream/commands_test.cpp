#include "display/stream/commands.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>
#include <string>

#include "display/library/scheduler.h"
#include "display/native/io_memory.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "soc/storage.h"

namespace {
constexpr u64 kRegisters = 0x2'1800'0000;
constexpr u32 kEngine = 0x4'0000, kVersion = kEngine + 0xB4, kWindows = kEngine + 0x24,
              kAddress = kEngine + 0x4C, kPush = kEngine + 0x54;

// Simulates the engine, which executes commands on a separate thread.
class Executor : public soc::RegisterStorage {
 public:
  explicit Executor(u32 version) { set(kVersion, version); }

  void write(u64 offset, int width, u64 value) override {
    RegisterStorage::write(offset, width, value);
    if (const u32 words = static_cast<u32>(value) >> 8; offset == kPush && words) start(words);
  }
  void start(u32 words) {
    ++commands;
    const u32 first = static_cast<u32>(get(kAddress) - buffer) / 4;
    ASSERT_EQ(worker->startThreadWithAction([this, first, words] {
      execute(first, words);
      engine->gate.runAction([this] { engine->retire_commands(1); });
    }),
              GXV_OK);
  }
  void execute(u32 next, u32 left) {
    const std::span<u8> memory = native_io_memory(buffer);
    const auto take = [&] {
      u32 word;
      std::memcpy(&word, memory.data() + 4 * next++, sizeof word);
      --left;
      return word;
    };
    while (left) {
      const u32 header = take();
      if ((header & 7) == 7) {
        const u32 second = take(), third = take(), source = header >> 24 | second << 8;
        constexpr u32 kAlignment = 0x4000;
        const auto values = native_io_memory(source & -kAlignment).subspan(source % kAlignment, take());
        for (u32 i = 0; i < values.size(); i += 4)
          std::memcpy(&written[(second >> 28 | third << 4) + i], &values[i], sizeof(u32));
        continue;
      }
      if ((header & 3) == 3) {
        next = (take() - buffer) / 4;
        left = header >> 4 & 0x3F'FFFF;
        continue;
      }
      u32 place = static_cast<u32>(get(kWindows + 4 * (header >> 30)) >> 14 << 18) | (header & 0x3'FFFC);
      for (u32 count = (header >> 18 & 0xFFF) + 1; count; --count, place += 4) written[place] = take();
    }
  }

  NativeRegisterWindow window{kRegisters, 0x200'0000, *this};
  const Ref<UPAsynchronousScheduler> worker = UPAsynchronousScheduler::create("engine", 16384, 5);
  Ref<GXVPIODMAManager> engine;
  u32 buffer = 0, commands = 0;
  std::map<u32, u32> written;
};

struct Case {
  const char* name;
  u32 version;
  bool has_contiguous_commands;
};
class Commands : public testing::TestWithParam<Case> {
 protected:
  Commands() { native_start_threads(); }
  NativeChip chip;
};

// Writes random frames to a ring that only has space for a few of them. Each register must get its value, wherever in
// the ring the frame begins.
TEST_P(Commands, WriteAllRegistersWhereverTheRingWrapsAround) {
  Executor executor(GetParam().version);
  executor.engine = GXVPIODMAManager::create({.registers = {kRegisters, 0x200'0000, 1}});
  ASSERT_TRUE(executor.engine);
  const auto stream = GXVVelkoRegStmAPIODMA::create(
      executor.engine, {.words = GXVVelkoRegStmAPIODMA::kMinWordCount,
                        .has_contiguous_commands = GetParam().has_contiguous_commands});
  ASSERT_TRUE(stream);
  executor.buffer = static_cast<u32>(stream->device_address());
  std::mt19937 random{7};
  std::map<u32, u32> expected;
  for (u32 frame = 0; frame < 300; ++frame) {
    const u32 window = random() % 8 << 18;
    for (u32 room = 800; room;) {
      const u32 count = std::min<u32>(1 + random() % 300, room);
      const u32 place = window + (random() % 0x1'0000) * 4;  // some ranges extend into the next window
      std::vector<u32> values(count);
      for (u32 i = 0; i < count; ++i) expected[place + 4 * i] = values[i] = static_cast<u32>(random());
      stream->write(place, values);
      room -= random() % 3 ? count : room;
    }
    stream->flush();
  }
  executor.engine->gate.runAction([&] { stream->flushWait_gated(); });
  EXPECT_TRUE(executor.written == expected);
  EXPECT_GE(executor.commands, 300u);
}
INSTANTIATE_TEST_SUITE_P(, Commands,
                         testing::Values(Case{"split", 0, false}, Case{"moved", 0, true},
                                         Case{"linked", 0x4'0000, true}, Case{"split_too", 0x4'0000, false}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(GenericCommands, DoNotOverwriteValuesThatTheEngineHasNotRead) {
  native_start_threads();
  NativeChip chip;
  Executor executor(0);
  executor.engine = GXVPIODMAManager::create({.registers = {kRegisters, 0x200'0000, 1}});
  constexpr u32 kCapacity = GXVVelkoRegStmAPIODMA::kMinWordCount;
  const auto stream =
      GXVVelkoRegStmAPIODMA::create(executor.engine, {.words = kCapacity, .is_generic = true});
  executor.buffer = static_cast<u32>(stream->device_address());
  std::map<u32, u32> expected;
  // The second command wraps around and fills the ring.
  for (const u32 count : {kCapacity / 2 + 1, kCapacity}) {
    std::vector<u32> values(count);
    for (u32 i = 0; i < count; ++i) expected[4 * i] = values[i] = count + i;
    stream->write(0, values);
    if (count == kCapacity) EXPECT_THROW(stream->write(0, std::array{0u}), Stopped);
    stream->flush();
    executor.engine->gate.runAction([&] { stream->flushWait_gated(); });
    EXPECT_TRUE(executor.written == expected);
  }
}

TEST(ReusableCommand, CanBeReplacedWithoutChangingQueuedCommands) {
  native_start_threads();
  NativeChip chip;
  Executor executor(0);
  executor.engine = GXVPIODMAManager::create({.registers = {kRegisters, 0x200'0000, 1}});
  const auto stream = GXVVelkoRegStmAPIODMA::create(executor.engine, {});
  executor.buffer = static_cast<u32>(stream->device_address());
  stream->write(0x100, std::array{1u});
  stream->flush();  // the engine has not completed this command yet
  stream->write(0x104, std::array{2u});
  RepeatableCommand command;
  for (const u32 value : {5u, 7u}) {
    EXPECT_TRUE(stream->pinned_buf_start(command, 2, 1));
    EXPECT_FALSE(stream->pinned_buf_start(command, 2, 1));
    stream->write(0x200, std::array{value, value + 1});
    EXPECT_EQ(stream->pinned_buf_complete(), &command);
  }
  stream->flush();
  executor.engine->gate.runAction([&] { stream->flushWait_gated(); });
  EXPECT_EQ(executor.written, (std::map<u32, u32>{{0x100, 1}, {0x104, 2}}));
  executor.buffer = static_cast<u32>(command.commands.device_address());
  executor.execute(0, command.length_word >> 8);
  EXPECT_EQ(executor.written, (std::map<u32, u32>{{0x100, 1}, {0x104, 2}, {0x200, 7}, {0x204, 8}}));
}
}  // namespace
