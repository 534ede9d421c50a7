#include "hub/audio/amplifier/peripheral_bus.h"

#include <gtest/gtest.h>

#include <vector>

#include "common/bytes.h"
#include "common/reader.h"
#include "hub/buses/board_target.h"
#include "hub/framework/log.h"

void HMX_log_line(u32, const char*, u32, const char*, ...) {}

// A board without chips
const HMXBoardTarget& HMX_board_target() {
  static constexpr HMXBoardTarget board;
  return board;
}
HMXRegisterPort* HMXBoardTarget::getBusClient(u32) const { return nullptr; }
void HMXRegisterPort::configure(u32) {}
IoStatus HMX_register_read(HMXRegisterPort&, u32, std::span<std::byte>) { return IoStatus::ok; }
IoStatus HMX_register_write(HMXRegisterPort&, u32, Bytes) { return IoStatus::ok; }

namespace {
struct Transfer {
  bool operator==(const Transfer&) const = default;

  u32 direction, address;
  std::vector<u32> words;
};

// Answers each read with the words 1, 2, 3...
struct PlayedBus final : PeripheralBus {
  IoStatus transfer(u32 direction, Bytes address, std::span<std::byte> data) override {
    std::vector<u32> words(data.size() / sizeof(u32));
    if (direction == kIODirectionIn)
      for (u32 i = 0; i < words.size(); ++i)
        std::memcpy(&data[sizeof(u32) * i], &(words[i] = i + 1), sizeof(u32));
    else
      std::memcpy(words.data(), data.data(), data.size());
    transfers.push_back({direction, Reader(address).read<u32>(), words});
    return transfers.size() == failing ? IoStatus::io_error : IoStatus::ok;
  }
  std::vector<Transfer> transfers;
  u64 failing = 0;
};

struct AmplifierBus : testing::Test {
  IoStatus set(u32 stride, u32 words, bool swaps) {
    const PeripheralBusDataTransformer::Config config{stride, words, swaps, {}};
    return bus.setConfig(bytes_of(config));
  }
  template <typename Address = u32>
  IoStatus transfer(u32 direction, u32 size, Address address = 0x0102'0304) {
    return bus.transfer(direction, bytes_of(address), std::as_writable_bytes(std::span(data)).first(size));
  }

  PlayedBus chip;
  PeripheralBusDataTransformer bus{chip};
  std::array<u32, 4> data{0x11, 0x22, 0x33, 0x44};
};

TEST_F(AmplifierBus, SplitsWritesAndSwapsBytes) {
  ASSERT_EQ(set(4, 3, true), IoStatus::ok);
  EXPECT_EQ(transfer(kIODirectionOut, 16), IoStatus::ok);
  const std::vector<Transfer> swapped{{2, 0x0403'0201, {0x1100'0000, 0x2200'0000, 0x3300'0000}},
                                      {2, 0x1003'0201, {0x4400'0000}}};
  EXPECT_EQ(chip.transfers, swapped);
  ASSERT_EQ(set(1, 1, false), IoStatus::ok);
  chip.transfers.clear();
  chip.failing = 2;
  EXPECT_EQ(transfer(kIODirectionOut, 16), IoStatus::io_error);
  const std::vector<Transfer> plain{{2, 0x0102'0304, {0x11}}, {2, 0x0102'0305, {0x22}}};
  EXPECT_EQ(chip.transfers, plain) << "nothing goes on behind a failure";
}

TEST_F(AmplifierBus, ReadsSeveralWordsInOneTransfer) {
  ASSERT_EQ(set(4, 1, true), IoStatus::ok);
  EXPECT_EQ(transfer(kIODirectionIn, 14), IoStatus::ok);
  EXPECT_EQ(chip.transfers.size(), 1u);
  EXPECT_EQ(data, (std::array<u32, 4>{0x0100'0000, 0x0200'0000, 0x0300'0000, 0x44}));
}

TEST_F(AmplifierBus, RefusesInvalidTransfers) {
  EXPECT_EQ(transfer(kIODirectionIn, 3), IoStatus::bad_argument);
  EXPECT_EQ(transfer(kIODirectionOut, 6), IoStatus::bad_argument);
  EXPECT_EQ(transfer(kIODirectionOut, 0), IoStatus::bad_argument);
  EXPECT_EQ(transfer(kIODirectionOut, 4, u16{4}), IoStatus::bad_argument);
  EXPECT_EQ(bus.transfer(kIODirectionIn, {}, std::as_writable_bytes(std::span(data))),
            IoStatus::bad_argument);
  EXPECT_EQ(transfer(0, 4), IoStatus::ok) << "which moves nothing";
  EXPECT_TRUE(chip.transfers.empty());
  EXPECT_EQ(set(4, 0, true), IoStatus::bad_argument);
  EXPECT_EQ(bus.setConfig(bytes_of(data)), IoStatus::bad_argument);
}

TEST_F(AmplifierBus, IsNotReadyIfTheLastBusOfTheChainHasNoDevice) {
  EXPECT_FALSE(bus.isReady(true));
  EXPECT_EQ(bus.init(), IoStatus::ok);
  EXPECT_TRUE(bus.isReady(true));

  HmxIODevicePeripheralBus nowhere(5);
  PeripheralBusDataTransformer lost(nowhere);
  EXPECT_EQ(lost.init(), IoStatus::no_device);
  EXPECT_FALSE(lost.isReady(false));
  EXPECT_EQ(lost.transfer(kIODirectionIn, bytes_of(u32{0}), std::as_writable_bytes(std::span(data))),
            IoStatus::no_device);
}
}  // namespace
