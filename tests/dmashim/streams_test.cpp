// needs: images/dmashimfw
// The DMA shim firmware as its host uses it, judged by what peripherals, memory and host see.
#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "host/image_path.h"
#include "host/shim_driver.h"

namespace {
constexpr FifoConfiguration kFifo{
    .address = 0x2'4000'0000, .size = 256, .trigger = 64, .limit = 128, .reserved = 0};

struct Machine {
  explicit Machine(std::initializer_list<std::pair<DeviceType, u32>> devices = {
                       {kMca, 2}, {kUart, 2}, {kSpi, 1}}) {
    session.boot();
    driver.set_up(host::ShimDriver::describe(devices));
  }

  // A buffer of a byte pattern, in stretches of any address and length.
  host::ShimBuffer fill(const std::vector<std::pair<u32, u32>>& offsets_and_lengths,
                        std::vector<u8>& content) {
    host::ShimBuffer buffer;
    for (const auto& [offset, length] : offsets_and_lengths) {
      const host::Buffer memory = session.memory.allocate(offset + length);
      for (u32 i = 0; i < length; ++i) {
        const u8 byte = static_cast<u8>(random());
        memory.bytes[offset + i] = std::byte{byte};
        content.push_back(byte);
      }
      buffer.stretches.push_back({memory.address + offset, length});
    }
    return buffer;
  }
  std::vector<u8> content(const host::ShimBuffer& buffer) {
    std::vector<u8> bytes;
    for (const auto& [address, length] : buffer.stretches)
      for (const std::byte byte : session.memory.at(address, length).bytes)
        bytes.push_back(std::to_integer<u8>(byte));
    return bytes;
  }

  soc::Chip chip;
  soc::ShimBoard board{chip};
  host::Session session{host::image_path("dmashimfw"), chip};
  host::ShimDriver driver{session};
  std::mt19937 random{1};
};

constexpr u32 kMca0 = 40, kUart0 = 60;

TEST(Streams, AnyAddressAndLengthArrivesByteForByte) {
  Machine machine;
  soc::Peripheral peripheral{.unit = 1, .rate = 1'000'000};
  machine.board.shims[2].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  std::vector<u8> sent;
  std::vector<u32> tags;
  for (const auto& stretches : std::vector<std::vector<std::pair<u32, u32>>>{
           {{0, 4096}}, {{1, 1}}, {{3, 5000}, {0, 0}, {63, 130}}, {{4095, 2}, {64, 64}}, {{56, 9000}}})
    tags.push_back(stream.enqueue(machine.fill(stretches, sent)));
  for (const u32 tag : tags) stream.wait(tag);
  EXPECT_EQ(peripheral.taken, sent);
  EXPECT_EQ(peripheral.gaps, 0u);
}
}  // namespace
