// needs: images/dmashimfw
// Streams that the host queries, pauses, resumes or repeats.
#include <gtest/gtest.h>

#include "tests/dmashim/machine.h"

namespace {
struct Playing : testing::Test {
  Playing() {
    machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
    stream.configure(kFifo);
  }
  void run(soc::Time milliseconds) { machine.session.run_for(milliseconds * soc::kMillisecond); }
  u64 transmitted_bytes() {
    machine.board.shims[kAudioShim].transfer_until_now();
    return peripheral.transmitted.size();
  }

  Machine machine;
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  host::ShimStream& stream = machine.driver.endpoint(kMca0);
};

TEST_F(Playing, ReportedPositionMatchesThePeripheralsProgress) {
  constexpr u32 kLength = 4000;
  std::map<u32, u32> starts{{0, 0}};  // start of each buffer in the stream, by tag
  for (u32 i = 0; i < 3; ++i) starts[stream.enqueue(machine.allocate({{100, kLength}}).buffer)] = i * kLength;
  u32 unknown = 0;
  while (transmitted_bytes() < 3 * kLength - 200) {
    machine.session.run_for(machine.random() % soc::kMillisecond);
    const u64 before = transmitted_bytes();
    const auto [tag, bytes] = stream.query_progress();
    if (tag) {
      EXPECT_GE(starts[tag] + bytes, before);
      EXPECT_LE(starts[tag] + bytes, transmitted_bytes());
    } else {  // no position, because the FIFO still contains the end of the previous segment
      EXPECT_EQ(bytes, 0u);
      ++unknown;
    }
  }
  EXPECT_LT(unknown, 20u);
}

TEST_F(Playing, CanBePausedAndResumed) {
  // The buffer has more segments than the firmware queues at a time, so the firmware still has to queue segments after
  // the pause.
  const Memory first = machine.allocate(Areas(40, {0, 200})), second = machine.allocate({{9, 4000}});
  const u32 tag = stream.enqueue(first.buffer);
  for (u32 i = 0; i < 3; ++i) {
    run(5);
    stream.pause();
    run(5);  // until the FIFO is empty
    const u64 held_at = transmitted_bytes();
    const auto [playing, bytes] = stream.query_progress();
    run(20);
    EXPECT_EQ(transmitted_bytes(), held_at);
    EXPECT_EQ(playing, tag);
    EXPECT_EQ(bytes, held_at);
    stream.resume();
  }
  run(5);
  stream.pause();
  const u32 last = stream.enqueue(second.buffer);  // a new buffer resumes the stream as well
  stream.wait(last);
  Bytes sent = first.content();
  for (const u8 byte : second.content()) sent.push_back(byte);
  EXPECT_EQ(peripheral.transmitted, sent);
}

// A query of a receiving stream moves the FIFO's data to the buffer. If this fills a part of the buffer, the firmware
// usually starts to receive the next part, but it must not do so while the stream is paused.
TEST(Recording, AQueryDoesNotResumeAPausedStream) {
  Machine machine;
  Sender microphone(4, 48'000);
  machine.board.shims[kAudioShim].connect(soc::Shim::receive, 0, microphone);
  auto& stream = machine.driver.endpoint(kMca0 + 1);
  stream.configure(kFifo);
  stream.enqueue(machine.allocate(Areas(40, {0, 100})).buffer);
  machine.session.run_for(soc::kMillisecond);
  stream.pause();
  machine.session.run_for(10 * soc::kMillisecond);
  const u32 held_at = stream.query_progress().bytes;
  const u64 lost = microphone.lost;
  machine.session.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(stream.query_progress().bytes, held_at + kFifo.size);
  EXPECT_GT(microphone.lost, lost);
}

// The FIFO receives data as soon as it is configured.
TEST(Recording, BeginsWithNewDataAfterAStop) {
  Machine machine;
  Sender microphone(4, 48'000);
  machine.board.shims[kAudioShim].connect(soc::Shim::receive, 0, microphone);
  auto& stream = machine.driver.endpoint(kMca0 + 1);
  stream.configure(kFifo);
  machine.session.run_for(10 * soc::kMillisecond);
  const auto begins_at = [&](std::size_t start) {
    const Memory memory = machine.allocate({{0, 100}});
    stream.wait(stream.enqueue(memory.buffer));
    return std::ranges::equal(memory.content(), std::span(microphone.sent).subspan(start, 100));
  };
  EXPECT_TRUE(begins_at(0));
  machine.session.run_for(10 * soc::kMillisecond);
  stream.stop();
  EXPECT_TRUE(begins_at(microphone.sent.size()));
}

TEST_F(Playing, AConfigurationDuringAPauseAppliesToTheNextStream) {
  const Memory memory = machine.allocate({{0, 2000}});
  const u32 tag = stream.enqueue(memory.buffer);
  run(2);
  stream.pause();
  stream.configure({.address = 4, .size = kFifo.size, .trigger = 100, .limit = 100, .reserved = 0});
  stream.resume();
  stream.wait(tag);
  EXPECT_EQ(peripheral.transmitted, memory.content());
  const soc::Shim& shim = machine.board.shims[kAudioShim];
  EXPECT_EQ(shim.peripheral_address(soc::Shim::transmit, 0), kFifo.address);
  stream.wait(stream.enqueue(memory.buffer));
  EXPECT_EQ(shim.peripheral_address(soc::Shim::transmit, 0), 4u);
}

// The firmware initialises an always-on shim when the shim's first stream starts. It must not do this again while that
// stream is paused.
TEST(AlwaysOnShim, PausedStreamLosesNoDataWhenAnotherStarts) {
  constexpr u32 kKrov0 = 140, kKrov1 = 142;
  Machine machine({{kAlwaysOnKrov, 2}});
  soc::Peripheral first{.unit = 4, .rate = 48'000}, second = first;
  machine.board.shims[4].connect(soc::Shim::transmit, 0, first);
  machine.board.shims[4].connect(soc::Shim::transmit, 1, second);
  auto &held = machine.driver.endpoint(kKrov0), &other = machine.driver.endpoint(kKrov1);
  held.configure(kFifo);
  other.configure(kFifo);
  const Memory memory = machine.allocate({{0, 2000}});
  const u32 tag = held.enqueue(memory.buffer);
  machine.session.run_for(5 * soc::kMillisecond);
  held.pause();
  other.wait(other.enqueue(memory.buffer));
  held.resume();
  held.wait(tag);
  EXPECT_EQ(first.transmitted, memory.content());
  EXPECT_EQ(second.transmitted, memory.content());
}

// The host queries the position while the end of a buffer is in the FIFO, and then enqueues the next buffer. If this
// started a new stream, the firmware would initialise the shim and discard the FIFO's content.
TEST(AlwaysOnShim, LosesNoDataIfTheHostQueriesTheEndOfABuffer) {
  constexpr u32 kKrov0 = 140;
  Machine machine({{kAlwaysOnKrov, 1}});
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  machine.board.shims[4].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kKrov0);
  stream.configure(kFifo);
  const Memory first = machine.allocate({{0, 960}}), second = machine.allocate({{0, 960}});
  const u32 ending = stream.enqueue(first.buffer);
  machine.session.run_for(4600 * soc::kMicrosecond);  // the buffer lasts for five milliseconds
  stream.query_progress();
  machine.session.run_for(10 * soc::kMicrosecond);
  EXPECT_FALSE(stream.is_complete(ending));
  stream.wait(stream.enqueue(second.buffer));
  Bytes sent = first.content();
  for (const u8 byte : second.content()) sent.push_back(byte);
  EXPECT_EQ(peripheral.transmitted, sent);
}

// The shim keeps its settings while the host restarts the image. Afterwards, the second device's FIFO is where the
// FIFO of the first device was before.
TEST(AlwaysOnShim, CanBeUsedInAnotherOrderAfterARestart) {
  constexpr u32 kKrov0 = 140, kKrov1 = 142;
  Machine machine({{kAlwaysOnKrov, 2}});
  soc::Peripheral first{.unit = 4, .rate = 48'000}, second = first;
  machine.board.shims[4].connect(soc::Shim::transmit, 0, first);
  machine.board.shims[4].connect(soc::Shim::transmit, 1, second);
  const Memory memory = machine.allocate({{0, 1000}});
  machine.driver.endpoint(kKrov0).configure(kFifo);
  machine.driver.endpoint(kKrov0).enqueue(memory.buffer);
  machine.session.run_for(soc::kMillisecond);

  machine.session.boot();
  host::ShimDriver driver(machine.session);
  driver.set_up(host::ShimDriver::create_configuration({{kAlwaysOnKrov, 2}}));
  auto& stream = driver.endpoint(kKrov1);
  stream.configure(kFifo);
  stream.wait(stream.enqueue(memory.buffer));
  EXPECT_EQ(second.transmitted, memory.content());
}

TEST_F(Playing, RepeatedBuffersFollowWithoutGapsUntilStopped) {
  Bytes round;
  for (const u32 length : {600u, 1000u}) {
    const Memory memory = machine.allocate({{33, length}}, true);
    for (const u8 byte : memory.content()) round.push_back(byte);
    stream.enqueue(memory.buffer);
  }
  run(100);
  EXPECT_EQ(peripheral.gaps, 0u);
  ASSERT_GT(transmitted_bytes(), 10 * round.size());
  for (u64 i = 0; i < transmitted_bytes(); ++i)
    ASSERT_EQ(peripheral.transmitted[i], round[i % round.size()]) << i;
  const u64 now = machine.chip.core.ticks();
  const auto stopped = stream.stop();
  EXPECT_EQ(stopped.size(), 2u);
  for (const auto& [tag, completion] : stopped)  // the times are those of the last repetition
    EXPECT_LT(now - completion.times.enqueued, 24'000 * 20);
}

TEST_F(Playing, StatisticsContainTheCoresBusyAndIdleTime) {
  machine.driver.reset_statistics();
  const soc::Time start = machine.chip.core.now(), busy_before = machine.chip.core.busy();
  stream.wait(stream.enqueue(machine.allocate({{0, 20'000}}).buffer));
  const ShimStatistics statistics = machine.driver.statistics();
  const auto ticks = [](soc::Time time) { return static_cast<double>(time) * 24 / soc::kMicrosecond; };
  const double elapsed = static_cast<double>(statistics.elapsed);
  EXPECT_NEAR(elapsed, ticks(machine.chip.core.now() - start), 500);
  EXPECT_NEAR(static_cast<double>(statistics.busy + statistics.idle), elapsed, elapsed / 100);
  EXPECT_LT(statistics.interrupts, ticks(machine.chip.core.busy() - busy_before));
  constexpr u64 kTransmits = 2 * 3 + 1;  // second channel of the fourth device
  for (u64 k = 0; k < std::size(statistics.channels); ++k)
    EXPECT_EQ(statistics.channels[k] != 0, k == kTransmits) << k;
  EXPECT_LT(statistics.channels[kTransmits], statistics.interrupts);
  EXPECT_GE(statistics.passes, 5u);  // the main loop runs at least once for each 4 KB of the buffer
  EXPECT_LE(statistics.sleeps, statistics.passes);

  machine.driver.reset_statistics();
  EXPECT_EQ(machine.driver.statistics().interrupts, 0u);
}
}  // namespace
