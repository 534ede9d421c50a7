// needs: images/dmashimfw
// Transfers of buffers between the host's memory and the peripherals.
#include <gtest/gtest.h>

#include <deque>

#include "dmashim/device_types.h"
#include "tests/dmashim/machine.h"

namespace {
// The total length is a multiple of every peripheral's unit, because peripherals transfer only whole units.
const std::vector<Areas> kShapes = {
    {{0, 4096}}, {{1, 1}}, {{3, 5000}, {0, 0}, {63, 130}}, {{4095, 2}, {64, 64}}, {{56, 9011}}};

struct Device {
  const char* name;
  u32 endpoint, shim;
  u32 unit;
  u64 rate;
};
std::ostream& operator<<(std::ostream& out, const Device& device) { return out << device.name; }

class Streams : public testing::TestWithParam<Device> {};
INSTANTIATE_TEST_SUITE_P(Dmashim, Streams,
                         testing::Values(Device{"stereo at 48 kHz", kMca0, kAudioShim, 4, 48'000},
                                         Device{"eight channels of 32 bits", kMca0, kAudioShim, 32, 48'000},
                                         Device{"UART at 921600 baud", kUart0, kUartShim, 1, 92'160},
                                         Device{"serial bus at 8 MHz", kSpi0, kSpiShim, 1, 1'000'000}));

TEST_P(Streams, SendBuffersOfAnyAddressAndLengthWithoutGaps) {
  const Device& device = GetParam();
  Machine machine;
  soc::Peripheral peripheral{.unit = device.unit, .rate = device.rate};
  machine.board.shims[device.shim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(device.endpoint);
  stream.configure(kFifo);
  Bytes sent;
  std::map<u32, std::size_t> ends;  // end of each buffer in the stream, by tag
  for (const auto& shape : kShapes) {
    const Memory memory = machine.allocate(shape);
    for (const u8 byte : memory.content()) sent.push_back(byte);
    ends[stream.enqueue(memory.buffer)] = sent.size();
  }
  const u64 start = stream.wait(ends.begin()->first).times.enqueued;
  for (const auto& [tag, end] : ends) {  // a buffer is complete when its last bytes are in the FIFO
    const double seconds = static_cast<double>(stream.wait(tag).times.completed - start) / 24e6;
    EXPECT_NEAR(seconds * static_cast<double>(device.unit * device.rate), end - kFifo.size / 2,
                kFifo.size / 2 + 32)
        << tag;
  }
  EXPECT_EQ(peripheral.transmitted, sent);
  EXPECT_EQ(peripheral.gaps, 0u);
}

TEST_P(Streams, ReceiveIntoAnyAddressAndLengthWithoutLoss) {
  const Device& device = GetParam();
  Machine machine;
  Sender peripheral(device.unit, device.rate);
  auto& stream = machine.driver.endpoint(device.endpoint + 1);
  stream.configure(kFifo);
  std::vector<Memory> memories;
  std::vector<u32> tags;
  for (const auto& shape : kShapes) {
    memories.push_back(machine.allocate(shape));
    tags.push_back(stream.enqueue(memories.back().buffer));
  }
  std::vector<Bytes> margin_content;
  for (const Memory& memory : memories) margin_content.push_back(memory.margin_content());
  machine.board.shims[device.shim].connect(soc::Shim::receive, 0, peripheral);
  for (const u32 tag : tags) stream.wait(tag);
  Bytes received;
  for (std::size_t i = 0; i < memories.size(); ++i) {
    EXPECT_EQ(memories[i].margin_content(), margin_content[i]);
    for (const u8 byte : memories[i].content()) received.push_back(byte);
  }
  EXPECT_EQ(received, first(peripheral.sent, received.size()));
}

TEST(Completions, AreStillAvailableAfterTheNextBuffer) {
  Machine machine;
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  const u32 first = stream.enqueue(machine.allocate({{0, 100}}).buffer);
  ASSERT_TRUE(machine.session.run_until([&] { return stream.is_complete(first); }));
  const u32 second = stream.enqueue(machine.allocate({{0, 200}}).buffer);
  EXPECT_EQ(stream.wait(second).bytes, 200u);
  EXPECT_EQ(stream.wait(first).bytes, 100u);
}

TEST(EmptyBuffer, ReportsWhenItWasCompleted) {
  Machine machine;
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  const auto [bytes, times] = stream.wait(stream.enqueue(machine.allocate({{64, 0}}).buffer));
  EXPECT_EQ(bytes, 0u);
  EXPECT_GE(times.completed, times.enqueued);
  EXPECT_LE(times.completed, machine.chip.core.ticks());
}

TEST(Peripherals, CountOnlyGapsInTheirOwnStream) {
  Machine machine;
  soc::Peripheral first{.unit = 4, .rate = 48'000}, second = first;
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  const Memory memory = machine.allocate({{0, 1000}});
  for (soc::Peripheral* const peripheral : {&first, &second}) {
    machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, *peripheral);
    stream.wait(stream.enqueue(memory.buffer));
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_EQ(peripheral->gaps, 0u);
  }
}

TEST(AllStreams, WorkSimultaneouslyOnAllDevices) {
  const Devices devices = {{kSpi, 6},
                           {kUart, 9},
                           {kMca, 12},
                           {kDpa, 5},
                           {kPdm, 1},
                           {kAlwaysOnKrov, 13},
                           {kAlwaysOnReserved, 2},
                           {kAlwaysOnPdm, 1}};
  Machine machine(devices);
  struct Stream {
    host::ShimStream& stream;
    std::unique_ptr<soc::Peripheral> peripheral;
    std::vector<Memory> memories;
    std::vector<u32> tags;
  };
  std::deque<Stream> sending, receiving;
  std::map<u32, u32> used_channels;  // number of used channels of each shim
  for (const auto& [type, count] : devices)
    for (u32 device = 0; device < count; ++device) {
      const u32 endpoint = endpoint_of_device(type, device), shim = kDevices[type].shim;
      const u32 channel = used_channels[shim]++;
      const u32 unit = type >= kMca ? 4 : 1, rate = type >= kMca ? 48'000 : 100'000;
      if (kDevices[type].transmits) {
        auto peripheral = std::make_unique<soc::Peripheral>(unit, rate);
        machine.board.shims[shim].connect(soc::Shim::transmit, channel, *peripheral);
        sending.emplace_back(machine.driver.endpoint(endpoint), std::move(peripheral));
      }
      if (kDevices[type].receives) {
        auto peripheral = std::make_unique<Sender>(unit, rate);
        machine.board.shims[shim].connect(soc::Shim::receive, channel, *peripheral);
        receiving.emplace_back(machine.driver.endpoint(endpoint + 1), std::move(peripheral));
      }
    }
  EXPECT_EQ(sending.size() + receiving.size(), 91u);
  for (auto* const streams : {&sending, &receiving})
    for (Stream& stream : *streams) {
      stream.stream.configure(kFifo);
      for (u32 i = 0; i < 2; ++i) {
        stream.memories.push_back(
            machine.allocate({{machine.random() % 4096, 4 * (100 + machine.random() % 100)}}));
        stream.tags.push_back(stream.stream.enqueue(stream.memories.back().buffer));
      }
    }
  for (auto* const streams : {&sending, &receiving})
    for (Stream& stream : *streams) {
      SCOPED_TRACE(stream.stream.index);
      Bytes content;
      for (const u32 tag : stream.tags) stream.stream.wait(tag);
      for (const Memory& memory : stream.memories)
        for (const u8 byte : memory.content()) content.push_back(byte);
      const Bytes& passed = streams == &sending ? stream.peripheral->transmitted
                                                : static_cast<Sender&>(*stream.peripheral).sent;
      EXPECT_EQ(content, first(passed, content.size()));
      EXPECT_EQ(stream.peripheral->gaps, 0u);
    }
}
}  // namespace
