// needs: images/dmashimfw
// Restoring the shims after a sleep, in which all but the always-on ones lose their settings.
#include <gtest/gtest.h>

#include "kernel/protocol/system_endpoints.h"
#include "tests/dmashim/machine.h"

namespace {
struct Sleep : testing::Test {
  void sleep_and_wake() {
    machine.session.management.request_power(KSQ_POWER_SLEEP);
    ASSERT_TRUE(machine.session.run_until([&] { return machine.chip.core.is_off(); }));
    machine.session.run_for(soc::kSecond);
    machine.chip.start(chip::kRamAddress);
    ASSERT_TRUE(machine.session.run_until(machine.session.is_up));
  }

  static constexpr u32 kTuned = 0x40;
  Machine machine{{{kUart, 1}, {kMca, 2}, {kAlwaysOnKrov, 1}}};
};

TEST_F(Sleep, StreamsContinueAfterwards) {
  soc::Peripheral audio{.unit = 4, .rate = 48'000}, always_on{.unit = 4, .rate = 48'000};
  Sender uart(1, 10'000);
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 1, audio);
  machine.board.shims[4].connect(soc::Shim::transmit, 0, always_on);
  machine.board.shims[kUartShim].connect(soc::Shim::receive, 0, uart);
  for (const u32 endpoint : {kMca0 + 2, kUart0 + 1, 140u}) {
    SCOPED_TRACE(endpoint);
    auto& stream = machine.driver.endpoint(endpoint);
    stream.configure(kFifo);
    const Memory memory = machine.allocate({{0, 4000}});
    const u32 under_way = stream.enqueue(memory.buffer);
    machine.session.run_for(5 * soc::kMillisecond);
    sleep_and_wake();
    EXPECT_EQ(stream.wait(under_way).bytes, 4000u);
    for (soc::Peripheral* const peripheral : {&audio, &always_on}) peripheral->transmitted.clear();
    stream.wait(stream.enqueue(memory.buffer));
    const Bytes& passed = endpoint == kUart0 + 1      ? uart.sent
                          : audio.transmitted.empty() ? always_on.transmitted
                                                      : audio.transmitted;
    EXPECT_TRUE(std::ranges::equal(memory.content(), std::span(passed).last(4000)));
  }
}

// The sleep discards the FIFO's content. If this is a part of a frame, the channels are swapped afterwards.
TEST_F(Sleep, DiscardsWholeFramesIfTheFillLevelIsAMultiple) {
  constexpr u32 kFrame = 12, kSize = 200 * kFrame;
  soc::Peripheral peripheral{.unit = kFrame, .rate = 48'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure({.address = 0, .size = 256, .trigger = 5 * kFrame, .limit = 10 * kFrame, .reserved = 0});
  const Memory memory = machine.allocate({{0, kSize}});
  const u32 tag = stream.enqueue(memory.buffer);
  machine.session.run_for(2 * soc::kMillisecond);
  const std::size_t before = peripheral.transmitted.size();
  sleep_and_wake();
  EXPECT_EQ(stream.wait(tag).bytes, kSize);
  const Bytes content = memory.content(), &sent = peripheral.transmitted;
  ASSERT_GT(sent.size(), before + kFrame);
  EXPECT_LT(sent.size(), kSize);
  EXPECT_TRUE(std::ranges::equal(std::span(sent).last(kFrame), std::span(content).last(kFrame)));
}

// All data has left memory, and the peripheral takes the rest out of the FIFO while the coprocessor sleeps.
TEST_F(Sleep, StreamThatFinishesDuringSleepIsReportedAfterWaking) {
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  const Memory memory = machine.allocate({{0, 960}});
  const u32 tag = stream.enqueue(memory.buffer);
  machine.session.run_for(4800 * soc::kMicrosecond);
  sleep_and_wake();
  EXPECT_EQ(stream.wait(tag).bytes, 960u);
  EXPECT_EQ(stream.wait(stream.enqueue(memory.buffer)).bytes, 960u);
}

// The last 36 bytes of the buffer are fewer than the FIFO's trigger level.
TEST_F(Sleep, RecordingCompletesAfterwardsWithItsLastByte) {
  std::size_t to_send = 0;
  soc::Peripheral uart{.unit = 1, .rate = 10'000};
  uart.next_unit = [&](std::span<u8> bytes) {
    if (to_send < bytes.size()) return false;
    to_send -= bytes.size();
    return true;
  };
  machine.board.shims[kUartShim].connect(soc::Shim::receive, 0, uart);
  auto& stream = machine.driver.endpoint(kUart0 + 1);
  stream.configure(kFifo);
  for (const bool is_paused : {false, true}) {
    SCOPED_TRACE(is_paused);
    const u32 tag = stream.enqueue(machine.allocate({{0, 100}}).buffer);
    to_send = 64;
    machine.session.run_for(10 * soc::kMillisecond);
    if (is_paused) stream.pause();
    sleep_and_wake();
    if (is_paused) stream.resume();
    to_send = 36;
    machine.session.run_for(10 * soc::kMillisecond);
    EXPECT_TRUE(stream.is_complete(tag));
  }
}

// The sleep begins while the firmware still cuts the buffer into pieces.
TEST_F(Sleep, CountsAsIdleTimeInStatistics) {
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  machine.driver.reset_statistics();
  stream.enqueue(machine.allocate({{0, 4096}}).buffer);
  sleep_and_wake();
  const ShimStatistics statistics = machine.driver.statistics();
  EXPECT_LT(statistics.busy, 24'000u);  // a millisecond
  EXPECT_NEAR(static_cast<double>(statistics.busy + statistics.idle), static_cast<double>(statistics.elapsed),
              24'000);
}

// The host requests the sleep without waiting for the answer, while the firmware is still processing the reset.
TEST_F(Sleep, CountsAsIdleTimeDirectlyAfterAReset) {
  for (soc::Time delay = 0; delay < 2 * soc::kMicrosecond; delay += 100) {
    machine.driver.request(host_message(kPerfEndpoint, 0, kResetStatistics), delay);
    sleep_and_wake();
    const ShimStatistics statistics = machine.driver.statistics();
    EXPECT_NEAR(static_cast<double>(statistics.busy + statistics.idle),
                static_cast<double>(statistics.elapsed), 24'000)
        << delay;
  }
}

TEST_F(Sleep, RegisterSettingsOfTheHostAreRestoredAfterwards) {
  const std::vector<RegisterTunable> tunables = {{kTuned, 8, 0xFF00'0000'0000'00F0, 0x1234'5678'9ABC'DEF7},
                                                 {kTuned + 8, 0, ~0ull, 1},
                                                 {kTuned + 16, 4, 0xF, 5}};
  const host::Buffer memory = machine.session.memory.allocate(4096);
  std::memcpy(memory.bytes.data(), tunables.data(), tunables.size() * sizeof(RegisterTunable));
  soc::RegisterStorage& fabric = machine.board.fabric;
  fabric.set(kTuned, 0x1111'1111'1111'1111, 8);
  fabric.set(kTuned + 16, 0x25);
  fabric.logs = true;
  machine.driver.set(kFabricTunablesPage, memory, tunables.size() * sizeof(RegisterTunable));
  const std::vector<soc::RegisterStorage::Write> written{
      {kTuned, 8, 0x1211'1111'1111'11F1}};  // writes that would change nothing are left out
  EXPECT_EQ(fabric.writes, written);
  sleep_and_wake();
  EXPECT_EQ(fabric.get(kTuned, 8), 0x1200'0000'0000'00F0u);
}

// After deep sleeps, the firmware also waits until the host has started the endpoint for reports. The host may use a
// stream before that.
TEST_F(Sleep, ShimsAreRestoredBeforeTheHostCanSendRequests) {
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  auto& management = machine.session.management;
  management.starts = [](u32 endpoint) { return endpoint != KSQ_EP_REPORT; };
  management.request_power(KSQ_POWER_SLEEP_UNREACHABLE);
  ASSERT_TRUE(machine.session.run_until([&] { return machine.chip.core.is_off(); }));
  machine.chip.start(chip::kRamAddress);
  stream.configure(kFifo);
  const Memory memory = machine.allocate({{0, 1000}});
  const u32 tag = stream.enqueue(memory.buffer);
  machine.session.run_for(3 * soc::kMillisecond);
  EXPECT_FALSE(machine.session.is_up());
  management.start(KSQ_EP_REPORT);
  stream.wait(tag);
  EXPECT_EQ(peripheral.transmitted, memory.content());
}

TEST_F(Sleep, StreamsContinueWhileTheHostSleeps) {
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  const Memory memory = machine.allocate({{0, 10'000}});
  const u32 tag = stream.enqueue(memory.buffer);
  auto& management = machine.session.management;
  management.set_host_power_state(KSQ_POWER_SLEEP_UNREACHABLE);
  machine.session.run_for(100 * soc::kMillisecond);
  EXPECT_EQ(management.host_power_state(), KSQ_POWER_SLEEP_UNREACHABLE);
  management.set_host_power_state(KSQ_POWER_ON);
  stream.wait(tag);
  EXPECT_EQ(peripheral.transmitted, memory.content());
  EXPECT_EQ(peripheral.gaps, 0u);
}
}  // namespace
