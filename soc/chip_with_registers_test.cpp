// needs: soc/chip_with_registers.cpp
#include "soc/chip_with_registers.h"

#include <gtest/gtest.h>

#include "kernel/native/chip.h"
#include "soc/chip_with_fifo.h"

namespace {
constexpr u32 kStart = 1 << 8, kStop = 1 << 9, kRead = 1 << 10;

struct Memory : soc::ChipWithRegisters {
  explicit Memory(const soc::RegisterLayout& layout) : ChipWithRegisters(layout) {}
  u32 read_register(u32 number) override { return registers[number]; }
  void write_register(u32 number, u32 value) override { registers[number] = value; }
  std::map<u32, u32> registers;
};

struct TwoWires : soc::TwoWireBus {
  // Executes the words until one is not acknowledged. Returns the bytes that were read.
  std::vector<u8> run(std::initializer_list<u32> words) {
    std::vector<u8> received;
    duration = 0;
    for (const u32 word : words) {
      const Result outcome = execute({word}, received);
      duration += outcome.duration;
      acknowledged = outcome.acknowledged;
      if (!acknowledged) break;
    }
    return received;
  }
  soc::Time duration = 0;
  bool acknowledged = false;
};

TEST(ChipWithRegisters, ReadsAndWritesOverTwoWires) {
  const struct {
    soc::RegisterLayout layout;
    std::vector<u32> write;  // writes 0x3456 to register 0x12
    std::vector<u8> value;
  } cases[] = {{{.value_bytes = 2}, {0x12, 0x34, 0x56}, {0x34, 0x56}},
               {{.value_bytes = 2, .big_endian = false}, {0x12, 0x56, 0x34}, {0x56, 0x34}},
               {{.address_bytes = 2, .value_bytes = 2}, {0x00, 0x12, 0x34, 0x56}, {0x34, 0x56}}};
  for (const auto& [layout, write, value] : cases) {
    Memory chip(layout);
    TwoWires bus;
    bus.connect(0x4A, chip);
    bus.run({kStart | 0x94});
    for (const u32 byte : write) bus.run({byte});
    EXPECT_EQ(chip.registers, (std::map<u32, u32>{{0x12, 0x3456}}));
    chip.registers[0x13] = 0x789A;
    bus.run({kStart | 0x94});
    for (u32 i = 0; i < layout.address_bytes; ++i) bus.run({write[i]});
    const auto read = bus.run({kStart | 0x95, kRead | kStop | 4});
    EXPECT_EQ(std::vector<u8>(read.begin(), read.begin() + 2), value);
    EXPECT_EQ(read[layout.big_endian ? 2 : 3], 0x78) << "the next register follows";
  }
}

TEST(ChipWithRegisters, ReadsAndWritesOverSpi) {
  Memory chip({.address_bytes = 2, .value_bytes = 2});
  chip.select();
  for (const u32 word : {0x12, 0x3456, 0x789A}) chip.exchange(word, 16);
  EXPECT_EQ(chip.registers, (std::map<u32, u32>{{0x12, 0x3456}, {0x13, 0x789A}}));
  chip.select();
  chip.exchange(0x8012, 16);
  EXPECT_EQ(chip.exchange(0xFFFF, 16), 0x3456u);
  EXPECT_EQ(chip.exchange(0xFFFF, 16), 0x789Au);
}

TEST(TwoWireBus, TakesRealisticTimeAndReportsMissingChips) {
  Memory chip({.value_bytes = 1});
  TwoWires bus;
  bus.connect(0x20, chip);
  bus.run({kStart | 0x40, 1, kStart | 0x41, kRead | kStop | 2});
  EXPECT_EQ(bus.duration, (5 * 9 + 3) * 2500u);
  chip.clock_stretch = 1000;
  bus.run({kStart | 0x40});
  EXPECT_EQ(bus.duration, 26'000u);
  bus.run({kStart | 0x42, 7});
  EXPECT_FALSE(bus.acknowledged);
  bus.run({7});
  EXPECT_FALSE(bus.acknowledged) << "nobody is addressed any more";
  chip.answers = false;
  bus.run({kStart | 0x40});
  EXPECT_FALSE(bus.acknowledged);
}

// An accelerometer with room for 16 values in its FIFO
struct Accelerometer : soc::ChipWithFifo {
  explicit Accelerometer(soc::ChipInterface& chip) : ChipWithFifo(chip, {}, 16) {}
  std::vector<u32> measure(soc::Time now) override {
    const double seconds = static_cast<double>(now - began) / soc::kSecond;
    return {static_cast<u32>(acceleration(seconds) * 100), 0xAA};
  }
  u32 read_register(u32 number) override { return number == 1 ? pop_value(0xFF) : level(); }
  void write_register(u32 number, u32 value) override {
    if (number == 1)
      set_watermark(value);
    else
      set_sample_period(value * soc::kMillisecond);
  }
  u32 next_register(u32 number) const override { return number; }
  std::function<double(double)> acceleration;  // acceleration in m/s^2 at a number of seconds after `began`
  soc::Time began = 0;
};

TEST(ChipWithFifo, RaisesItsDataReadyPinWhenEnoughSamplesAreWaiting) {
  NativeChip board;
  Accelerometer chip(board);
  chip.began = board.now();
  chip.acceleration = [](double seconds) { return 10 * seconds; };
  std::vector<std::pair<bool, soc::Time>> pin;
  chip.data_ready = [&](bool level) {
    pin.emplace_back(level, (board.now() - chip.began) / soc::kMillisecond);
  };
  TwoWires bus;
  bus.connect(1, chip);
  bus.run({kStart | 2, 1, 6 | kStop});
  bus.run({kStart | 2, 2, 20 | kStop});
  board.run_for(90 * soc::kMillisecond);
  EXPECT_EQ(pin, (std::vector<std::pair<bool, soc::Time>>{{true, 60}}));
  EXPECT_EQ(bus.run({kStart | 2, 1, kStart | 3, kRead | kStop | 9}),
            (std::vector<u8>{20, 0xAA, 40, 0xAA, 60, 0xAA, 80, 0xAA, 0xFF}));
  EXPECT_EQ(pin.size(), 2u);
  board.run_for(soc::kSecond);
  EXPECT_GT(chip.lost, 0u);
  EXPECT_EQ(bus.run({kStart | 3, kRead | kStop | 1}), (std::vector<u8>{100})) << "the oldest ones are kept";
}
}  // namespace
