#include "kernel/drivers/peripherals/dev_command_bus.h"

#include <gtest/gtest.h>

#include <deque>
#include <vector>

#include "common/crc8.h"
#include "kernel/drivers/peripherals/command_bus_registers.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/threads/wait.h"
#include "soc/command_bus.h"
#include "soc/power_manager.h"

namespace {
constexpr u64 kBase = 0x1000'0000;
constexpr u32 kLine = 0x1'0010, kAddress = 0x48;

// Records the bytes that it receives, and answers with those that the test has prepared.
struct Correspondent : soc::TwoWireChip {
  bool start(bool reads) override {
    wire.push_back(static_cast<u8>(kAddress << 1 | reads));
    return is_there;
  }
  bool write(u8 byte) override {
    wire.push_back(byte);
    return --acknowledges > 0;
  }
  u8 read() override {
    const u8 byte = answer.empty() ? 0xFF : answer.front();
    if (!answer.empty()) answer.pop_front();
    return byte;
  }
  std::vector<u8> wire;
  std::deque<u8> answer;
  bool is_there = true;
  int acknowledges = 1000;
};

u8 check_code(std::initializer_list<u8> bytes) {
  Crc8 check;
  for (const u8 byte : bytes) check.add(byte);
  return check.value();
}

constexpr CommandBusSettings kPlain{.line = kLine, .time_limit = 25'000};
constexpr CommandBusSettings with(auto change) {
  CommandBusSettings settings = kPlain;
  change(settings);
  return settings;
}

class CommandBusTest : public testing::TestWithParam<u32> {
 protected:
  CommandBusTest() {
    native_start_threads();
    wires.connect(kAddress, chip);
  }
  CommandBusSettings settings(bool checks = false) const {
    return with([&](CommandBusSettings& to) {
      to.poll_interval = GetParam();
      to.checks_transfers = checks;
    });
  }

  NativeChip surroundings;
  Correspondent chip;
  soc::TwoWireBus wires;
  soc::CommandBus model{surroundings, wires, kLine};
  NativeRegisterWindow window{kBase, 0x1000, model};
};
INSTANTIATE_TEST_SUITE_P(ByInterruptOrPolling, CommandBusTest, testing::Values(0, 20));

using Bytes = std::vector<u8>;

TEST_P(CommandBusTest, SendsTheBytesOfEachTransfer) {
  CommandBus bus({kBase, 0x1000}, settings());
  ASSERT_EQ(bus.start(), KSQ_ST_OK);
  constexpr u8 kWrite = kAddress << 1, kReadBit = kWrite | 1;
  const u8 sent[]{1, 2, 3};
  u8 received[4]{};
  u32 size = 4;
  const auto transfer = [&](auto action, const Bytes& wire) {
    chip.wire.clear();
    chip.answer = {2, 7, 8, 9};
    EXPECT_EQ(action(), KSQ_ST_OK);
    EXPECT_EQ(chip.wire, wire);
  };
  transfer([&] { return bus.writeBytes(kAddress, 5, sent, 3); }, {kWrite, 5, 1, 2, 3});
  transfer([&] { return bus.writeBytes(kAddress, 5, nullptr, 0); }, {kWrite, 5});
  transfer([&] { return bus.receiveBytes(kAddress, received, 2); }, {kReadBit});
  EXPECT_EQ(received[1], 7);
  transfer([&] { return bus.readWithCommand(kAddress, 5, received, 4); }, {kWrite, 5, kReadBit});
  EXPECT_EQ(received[3], 9);
  transfer([&] { return bus.writeThenRead(kAddress, sent, 3, received, 1); }, {kWrite, 1, 2, 3, kReadBit});
  transfer([&] { return bus.processCall(kAddress, 5, 0x1234, received); }, {kWrite, 5, 0x34, 0x12, kReadBit});
  transfer([&] { return bus.quickCommand(kAddress, 1); }, {kReadBit});
  transfer([&] { return bus.blockWrite(kAddress, 5, sent, 3); }, {kWrite, 5, 3, 1, 2, 3});
  transfer([&] { return bus.blockRead(kAddress, 5, received, &size); }, {kWrite, 5, kReadBit});
  EXPECT_EQ(size, 2u);
  EXPECT_EQ(received[0], 7);
  size = 4;
  transfer([&] { return bus.blockProcessCall(kAddress, 5, sent, 3, received, &size); },
           {kWrite, 5, 3, 1, 2, 3, kReadBit});
  EXPECT_EQ(size, 2u);
}

TEST_P(CommandBusTest, KeepsTheHardwaresSettingsUnlessTheImageDefinesOthers) {
  constexpr u64 kControl = 0x1C, kFirstTiming = 0x2C, kSecondTiming = 0x30;
  model.set(kControl, 9);
  for (const u64 timing : {kFirstTiming, kSecondTiming}) model.set(timing, 0x5678);
  CommandBus bus({kBase, 0x1000}, {.line = kLine, .timing = {0, 0x1234}});
  ASSERT_EQ(bus.start(), KSQ_ST_OK);
  EXPECT_EQ(model.get(kControl) & 0xFF, 9u);
  EXPECT_EQ(model.get(kFirstTiming), 0x5678u);
  EXPECT_EQ(model.get(kSecondTiming), 0x1234u);
}

TEST_P(CommandBusTest, VerifiesTheCheckCodeOfTransfers) {
  CommandBus bus({kBase, 0x1000}, settings(true));
  ASSERT_EQ(bus.start(), KSQ_ST_OK);
  constexpr u8 kWrite = kAddress << 1, kReadBit = kWrite | 1;
  EXPECT_EQ(bus.writeBytes(kAddress, 5, nullptr, 0), KSQ_ST_OK);
  EXPECT_EQ(chip.wire, (Bytes{kWrite, 5, check_code({kWrite, 5})}));

  u8 received[4];
  const u8 code = check_code({kWrite, 5, kReadBit, 10, 20});
  for (const u8 error : {0, 1}) {
    chip.answer = {10, 20, static_cast<u8>(code ^ error)};
    EXPECT_EQ(bus.readWithCommand(kAddress, 5, received, 2), error ? KSQ_ST_CORRUPT : KSQ_ST_OK);
  }
  u32 size = 4;
  chip.answer = {1, 30, check_code({kWrite, 5, kReadBit, 1, 30})};
  EXPECT_EQ(bus.blockRead(kAddress, 5, received, &size), KSQ_ST_OK);
  EXPECT_EQ(received[0], 30);
  size = 4;
  chip.answer = {0, check_code({kWrite, 5, kReadBit, 0})};
  EXPECT_EQ(bus.blockRead(kAddress, 5, received, &size), KSQ_ST_OK);
  EXPECT_EQ(size, 0u);
}

// After each error, the bus must work again.
TEST_P(CommandBusTest, ReportsErrorsAndRecovers) {
  CommandBus bus({kBase, 0x1000}, settings());
  ASSERT_EQ(bus.start(), KSQ_ST_OK);
  u8 bytes[32]{};
  const auto still_works = [&] {
    chip.is_there = true;
    chip.acknowledges = 1000;
    chip.answer = {42};
    EXPECT_EQ(bus.readWithCommand(kAddress, 5, bytes, 1), KSQ_ST_OK);
    EXPECT_EQ(bytes[0], 42);
  };
  EXPECT_EQ(bus.receiveBytes(kAddress + 1, bytes, 4), KSQ_ST_NOT_FOUND);
  still_works();
  for (int acknowledges = 1; acknowledges <= 5; ++acknowledges) {
    chip.acknowledges = acknowledges;
    EXPECT_EQ(bus.writeBytes(kAddress, 5, bytes, 4), KSQ_ST_NOT_FOUND) << acknowledges;
    still_works();
  }

  chip.answer.assign(41, 40);
  u32 size = 32;
  EXPECT_EQ(bus.blockRead(kAddress, 5, bytes, &size), KSQ_ST_TOO_SMALL);
  still_works();
  size = 32;
  chip.acknowledges = 1;
  EXPECT_EQ(bus.blockRead(kAddress, 5, bytes, &size), KSQ_ST_NOT_FOUND);
  still_works();

  // The driver waits for a slow chip, but not for one that never releases the clock.
  model.hold_clock_low(true);
  surroundings.schedule_after(20 * soc::kMillisecond, [&] { model.hold_clock_low(false); });
  still_works();
  model.hold_clock_low(true);
  const soc::Time start = surroundings.now();
  EXPECT_EQ(bus.receiveBytes(kAddress, bytes, 1), KSQ_ST_TIMED_OUT);
  EXPECT_NEAR(surroundings.now() - start, 25 * soc::kMillisecond, 50 * soc::kMicrosecond);
  model.hold_clock_low(false);
  still_works();

  for (const u32 event :
       std::initializer_list<u32>{command_bus::kClockTimeout, command_bus::kBusTimeout, 1 << 25}) {
    surroundings.schedule_after(50 * soc::kMicrosecond, [&] { model.fail_transfer(event); });
    EXPECT_EQ(bus.receiveBytes(kAddress, bytes, 4), KSQ_ST_TRANSFER_FAILED);
    still_works();
  }

  size = 32;
  chip.answer = {0};
  EXPECT_EQ(bus.blockRead(kAddress, 5, bytes, &size), KSQ_ST_OK);
  EXPECT_EQ(size, 0u);
  still_works();

  EXPECT_EQ(bus.receiveBytes(kAddress, bytes, 65), KSQ_ST_INVALID);
  EXPECT_EQ(bus.writeBytes(kAddress, 0, bytes, 63), KSQ_ST_INVALID);
  size = 16;
  EXPECT_EQ(bus.blockProcessCall(kAddress, 5, bytes, 17, bytes, &size), KSQ_ST_INVALID);
}

struct Told {
  std::vector<KSQ_status> statuses;
  static void tell(void* told, KSQ_status status) { static_cast<Told*>(told)->statuses.push_back(status); }
};

TEST_P(CommandBusTest, WritesBlocksInTheBackground) {
  CommandBus bus({kBase, 0x1000}, settings());
  ASSERT_EQ(bus.start(), KSQ_ST_OK);
  Told told;
  bus.set_completion(Told::tell, &told);
  const u8 sent[]{1, 2, 3};
  const soc::Time start = surroundings.now();
  EXPECT_EQ(bus.blockWrite(kAddress, 5, sent, 3), KSQ_ST_OK);
  if (!GetParam()) {
    EXPECT_LT(surroundings.now() - start, soc::kMicrosecond);
    EXPECT_TRUE(told.statuses.empty());
  }
  chip.answer = {42};
  u8 byte;
  EXPECT_EQ(bus.receiveBytes(kAddress, &byte, 1), KSQ_ST_OK);  // waits until the block is written
  EXPECT_EQ(byte, 42);
  sleep_for(26'000);  // longer than the time limit
  EXPECT_EQ(told.statuses, (std::vector{KSQ_ST_OK}));

  chip.acknowledges = 2;
  EXPECT_EQ(bus.blockWrite(kAddress, 5, sent, 3), KSQ_ST_OK);
  EXPECT_EQ(bus.receiveBytes(kAddress, &byte, 1), KSQ_ST_OK);
  EXPECT_EQ(told.statuses.back(), KSQ_ST_NOT_FOUND);

  model.hold_clock_low(true);
  EXPECT_EQ(bus.blockWrite(kAddress, 5, sent, 3), KSQ_ST_OK);
  sleep_for(26'000);
  EXPECT_EQ(told.statuses.back(), KSQ_ST_TIMED_OUT);
  EXPECT_EQ(told.statuses.size(), 3u);
  model.hold_clock_low(false);
  EXPECT_EQ(bus.receiveBytes(kAddress, &byte, 1), KSQ_ST_OK);
}

TEST_P(CommandBusTest, WritesItsStatusIntoTheCrashLog) {
  CommandBusSettings wanted = settings();
  wanted.name = "power meters";
  CommandBus bus({kBase, 0x1000}, wanted);
  u8 section[40];
  // Before the start, the bus controller's registers are not mapped.
  EXPECT_EQ(CommandBus::write_crashlog(&bus, section, sizeof section), 0u);
  ASSERT_EQ(bus.start(), KSQ_ST_OK);
  EXPECT_EQ(CommandBus::write_crashlog(&bus, section, sizeof section), 32u);
  EXPECT_STREQ(reinterpret_cast<const char*>(section), wanted.name);

  bool data_held = true, clock_held = false;
  model.hold_clock_low(true);
  EXPECT_EQ(bus.busState(&data_held, &clock_held), KSQ_ST_OK);
  EXPECT_FALSE(data_held);
  EXPECT_TRUE(clock_held);
}

// Without power, the master loses its settings.
TEST_P(CommandBusTest, IsPoweredWhileInUse) {
  constexpr u64 kPower = 0x2000'0000;
  constexpr u32 kDevice = 7;
  constexpr PowerDevice kDevices[] = {{.id = kDevice, .power_state = 0}, {}};
  soc::PowerManager power({{0, 0}}, {});
  const NativeRegisterWindow power_window(kPower, 0x100, power);
  PowerManager manager({kPower, 0x100}, kDevices);
  ASSERT_EQ(KSQ_dev_map_registers(&manager), KSQ_ST_OK);
  const auto is_on = [&] { return power.get(0) != 0; };

  for (const bool powers_each_transfer : {false, true}) {
    CommandBusSettings wanted = settings();
    wanted.power_manager = &manager;
    wanted.power_device = kDevice;
    wanted.powers_each_transfer = powers_each_transfer;
    CommandBus bus({kBase, 0x1000}, wanted);
    ASSERT_EQ(bus.start(), KSQ_ST_OK);
    u8 byte;
    for (const bool woken : {false, true, false}) {
      for (const u64 setting : {0x10, 0x1C}) model.set(setting, 0);
      if (woken) {
        EXPECT_EQ(bus.wake(), KSQ_ST_OK);
      }
      const bool works = woken || powers_each_transfer;
      EXPECT_EQ(bus.receiveBytes(kAddress, &byte, 1), works ? KSQ_ST_OK : KSQ_ST_NOT_READY);
      EXPECT_EQ(is_on(), woken);
      if (woken) {
        EXPECT_EQ(bus.idle(), KSQ_ST_OK);
      }
      EXPECT_FALSE(is_on());
    }
    EXPECT_EQ(bus.idle(), KSQ_ST_NOT_READY);

    bus.power_device = kDevice + 1;  // does not exist, so it cannot be switched on
    EXPECT_EQ(bus.wake(), KSQ_ST_NOT_FOUND);
    EXPECT_EQ(bus.idle(), KSQ_ST_NOT_READY) << "after a failed power-up";
  }
}
}  // namespace
