#include "kernel/drivers/peripherals/dev_pins.h"

#include <gtest/gtest.h>

#include "kernel/devices/interrupt_lines.h"
#include "kernel/native/chip.h"
#include "kernel/native/registers.h"
#include "soc/pins.h"

namespace {
constexpr u64 kWindow = 0x1000;
constexpr u32 kFirstLine = 0x1'002D;

struct PinTest : testing::Test {
  PinTest() { EXPECT_EQ(pins.start(), KSQ_ST_OK); }
  KSQ_status configure(u32 pin, u32 mode, KSQ_pin_interrupt interrupt = {}) {
    interrupt.handler = [](void* calls) { ++*static_cast<int*>(calls); };
    interrupt.context = &calls;
    return pins.configure(pin, mode, &interrupt);
  }
  int pulse(u32 pin) {
    const int before = calls;
    for (const bool level : {true, false}) {
      model.drive(pin, level);
      board.run_for(soc::kMicrosecond);
    }
    return calls - before;
  }

  NativeChip board;
  soc::Pins model{board, kFirstLine};
  NativeRegisterWindow window{kWindow, soc::Pins::kRegisterWindowSize, model};
  PinController pins{{kWindow, soc::Pins::kRegisterWindowSize}, {.reserved_groups = 0x77}};
  int calls = 0;
};

TEST_F(PinTest, AppliesTheConfigurationWord) {
  const struct {
    u32 before, configuration, after;
  } cases[] = {
      {0, 0x400, 0x3'0280},
      {0, 0x807, 0x3'022E},
      {0, 0x208, 0x3'03CE},
      {0, 0x8, 0x3'024E},
      {0, 0x10C, 0x3'0203},
      {0x7'0E80, 0x801, 0x3'0C82},
      {0x6000, 0x10'100B, 0x3'000E},
      {0, 0x34'200B, 0x3'6C0E},
      {0x7'4000, 0x30'0009, 0x3'426E},
      {0xC00, 0x1'000D, 0x3'0000},
  };
  for (const auto& [before, configuration, after] : cases) {
    model.set(4 * 99, before);
    EXPECT_EQ(pins.configure(99, configuration, nullptr), KSQ_ST_OK);
    EXPECT_EQ(model.get(4 * 99), after) << std::hex << configuration;
  }
  EXPECT_EQ(pins.configure(99, 10, nullptr), KSQ_ST_BAD_STATE);
  EXPECT_EQ(pins.configure(512, 0, nullptr), KSQ_ST_INVALID);
}

TEST_F(PinTest, ChangesPinSettingsOnlyWhileRegisterBit9IsSet) {
  model.logs = true;
  EXPECT_EQ(pins.configure(1, 0x1'0007, nullptr), KSQ_ST_OK);
  EXPECT_EQ(pins.configure(1, 0x2'000B, nullptr), KSQ_ST_OK);
  std::vector<u64> words;
  for (const auto& write : model.writes) words.push_back(write.value);
  EXPECT_EQ(words, (std::vector<u64>{0x200, 0x3'022E, 0x3'060E, 0x3'040E}));
}

// In the second generation of sensing coprocessors, the DMA controller uses the line of a group without pins.
TEST_F(PinTest, ModelLeavesTheLinesOfOtherBlocksUnchanged) {
  constexpr u32 kOtherLine = kFirstLine + 5;
  KSQ_interrupt_attach(
      kOtherLine,
      [](void* context) {
        PinTest& test = *static_cast<PinTest*>(context);
        test.board.set_interrupt_line(kOtherLine, false);
        ++test.calls;
      },
      this);
  EXPECT_EQ(KSQ_interrupt_enable(kOtherLine), KSQ_ST_OK);
  board.set_interrupt_line(kOtherLine, true);
  model.drive(99, true);
  board.run_for(soc::kMicrosecond);
  EXPECT_EQ(calls, 1);
}

TEST_F(PinTest, DrivesAndReadsLevels) {
  std::vector<bool> heard;
  model.output(71) = [&](bool level) { heard.push_back(level); };
  EXPECT_EQ(pins.configure(71, KSQ_PIN_OUTPUT, nullptr), KSQ_ST_OK);
  EXPECT_EQ(pins.set_level(71, 1), KSQ_ST_OK);
  EXPECT_EQ(pins.set_level(71, 0), KSQ_ST_OK);
  EXPECT_EQ(heard, (std::vector<bool>{true, false}));
  u8 level = 0;
  model.drive(69, true);
  EXPECT_EQ(pins.get_level(69, &level), KSQ_ST_OK);
  EXPECT_EQ(level, 1);
}

TEST_F(PinTest, RaisesInterruptsOnTheConfiguredEdges) {
  for (const auto& [configuration, told] :
       {std::pair<u32, int>{0x804, 1}, {0x805, 1}, {0x806, 2}, {0x800, 0}}) {
    ASSERT_EQ(configure(117, configuration), KSQ_ST_OK);
    EXPECT_EQ(pulse(117), told) << std::hex << configuration;
  }
  ASSERT_EQ(configure(5, KSQ_PIN_RISES), KSQ_ST_OK);
  EXPECT_EQ(model.get(4 * 5) >> 16 & 7, 3u) << "the others are reserved";
  EXPECT_EQ(pins.set_interrupt_masked(5, true), KSQ_ST_OK);
  EXPECT_EQ(pulse(5), 0);
  EXPECT_EQ(pins.set_interrupt_masked(5, false), KSQ_ST_OK);
  EXPECT_EQ(pulse(5), 1);
  EXPECT_EQ(pins.set_interrupt_masked(6, false), KSQ_ST_INVALID);
  for (u32 pin = 0; pin < 10; ++pin) EXPECT_EQ(configure(pin, KSQ_PIN_RISES), KSQ_ST_OK);
  EXPECT_EQ(configure(10, KSQ_PIN_RISES), KSQ_ST_NO_MEMORY);
  EXPECT_EQ(configure(3, KSQ_PIN_OFF), KSQ_ST_OK);
  EXPECT_EQ(configure(10, KSQ_PIN_RISES), KSQ_ST_OK);
}

TEST_F(PinTest, IgnoresFurtherChangesDuringTheSettleTime) {
  ASSERT_EQ(configure(1, KSQ_PIN_RISES, {.mode = 1, .settle_time = 500}), KSQ_ST_OK);
  EXPECT_EQ(pulse(1) + pulse(1), 1);
  board.run_for(500 * soc::kMicrosecond);
  EXPECT_EQ(pulse(1), 1);
  ASSERT_EQ(configure(2, KSQ_PIN_IS_HIGH), KSQ_ST_OK);
  calls = 0;
  model.drive(2, true);
  board.run_for(3500 * soc::kMicrosecond);
  EXPECT_EQ(calls, 4);
  model.drive(2, false);
  board.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(calls, 4);
}

// Only the image restarts, so the pins keep their settings. Pin 40 is in another bank than pin 5.
TEST_F(PinTest, InterruptsOfPinsFromAPreviousRunEnd) {
  ASSERT_EQ(configure(40, KSQ_PIN_RISES), KSQ_ST_OK);
  PinController restarted{{kWindow, soc::Pins::kRegisterWindowSize}, {.reserved_groups = 0x77}};
  ASSERT_EQ(restarted.start(), KSQ_ST_OK);
  const KSQ_pin_interrupt interrupt{.handler = [](void* calls) { ++*static_cast<int*>(calls); },
                                    .context = &calls};
  ASSERT_EQ(restarted.configure(5, KSQ_PIN_RISES, &interrupt), KSQ_ST_OK);
  EXPECT_EQ(pulse(40), 0);
  EXPECT_EQ(pulse(5), 1);
}

TEST_F(PinTest, ResetCancelsTheTimersOfSettlingPins) {
  ASSERT_EQ(configure(1, KSQ_PIN_RISES, {.mode = 1}), KSQ_ST_OK);
  EXPECT_EQ(pulse(1), 1);
  EXPECT_EQ(pins.control(KSQ_DEV_RESET, 0, nullptr), KSQ_ST_OK);
  board.run_for(2 * soc::kMillisecond);
}
}  // namespace
