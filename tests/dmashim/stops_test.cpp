// needs: images/dmashimfw
// The host stops a transfer at any moment. The reported number of bytes must match what the peripheral has received or
// sent.
#include <gtest/gtest.h>

#include <algorithm>

#include "tests/dmashim/machine.h"

namespace {
// Number of bytes that the firmware has reported since a point in the conversation, in total and before the stop.
struct Reports {
  u64 bytes = 0, before_stop = 0;
};
Reports reports_since(const host::Session& session, std::size_t start) {
  Reports reports;
  for (std::size_t i = start; i < session.mailbox.transcript.size(); ++i) {
    const host::MailboxTransfer& traffic = session.mailbox.transcript[i];
    if (traffic.from_host || traffic.endpoint != kShimMailboxEndpoint) continue;
    const HostMessage message{traffic.word};
    if (message.opcode == kComplete) reports.bytes += message.data;
    if (message.opcode == kAcknowledge && message.data == kStop) reports.before_stop = reports.bytes;
  }
  return reports;
}

struct Device {
  const char* name;
  u32 endpoint, shim, unit;
};
std::ostream& operator<<(std::ostream& out, const Device& device) { return out << device.name; }

class StoppedTransfers : public testing::TestWithParam<Device> {
 protected:
  static constexpr u64 kRate = 100'000;  // transfers per second, so that the host can act between two
  static constexpr u32 kStops = 150;

  Machine machine_;
  // The first buffer has more segments than the firmware queues at a time, so that an early stop leaves some untouched.
  // When the firmware has completed the last buffer, the FIFO still holds this buffer's last bytes, which a late stop
  // may discard.
  const std::vector<Memory> memories{
      machine_.allocate({{30, 200}, {4090, 100}, {1, 130}, {1, 130}, {1, 130}, {1, 130}}),
      machine_.allocate({{1, 60}}), machine_.allocate({{0, 700}})};
  static constexpr u32 kBytes = 200 + 100 + 4 * 130 + 60 + 700;

  // Waits for a time that grows with each round. Whether a disabled channel empties its FIFO differs between rounds,
  // because the hardware does not guarantee it.
  void run_to_stop(u32 round) {
    machine_.board.shims[GetParam().shim].clears_fifo_on_disable = round % 2;
    machine_.session.run_for(round * kBytes * 1.1 / GetParam().unit * soc::kSecond / kRate / kStops);
  }
};
INSTANTIATE_TEST_SUITE_P(Dmashim, StoppedTransfers,
                         testing::Values(Device{"audio", kMca0, kAudioShim, 4},
                                         Device{"UART", kUart0, kUartShim, 1}));

TEST_P(StoppedTransfers, ReportTheBytesThatThePeripheralReceived) {
  soc::Peripheral peripheral{.unit = GetParam().unit, .rate = kRate};
  machine_.board.shims[GetParam().shim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine_.driver.endpoint(GetParam().endpoint);
  stream.configure(kFifo);
  Bytes content;
  for (const Memory& memory : memories)
    for (const u8 byte : memory.content()) content.push_back(byte);
  for (u32 round = 0; round < kStops; ++round) {
    SCOPED_TRACE(round);
    const std::size_t start = machine_.session.mailbox.transcript.size();
    peripheral.transmitted.clear();
    for (const Memory& memory : memories) stream.enqueue(memory.buffer);
    run_to_stop(round);
    for (const auto& [tag, completion] : stream.stop())
      EXPECT_LE(completion.times.completed, machine_.chip.core.ticks()) << "end of buffer " << tag;
    const Reports reports = reports_since(machine_.session, start);
    // The peripheral may take bytes after the firmware has last read the FIFO's level. If the FIFO is empty when the
    // channel has stopped, the firmware cannot determine their number, and does not count them.
    const u64 unseen = std::max<u64>(peripheral.transmitted.size(), reports.before_stop) - reports.bytes;
    EXPECT_LE(unseen, round % 2 ? GetParam().unit : 0) << reports.bytes;
    // The firmware reports a buffer as complete when its last bytes are in the FIFO. If the stop then discards the
    // FIFO's content, the peripheral has received fewer bytes than reported.
    EXPECT_LE(reports.bytes, peripheral.transmitted.size() + kFifo.size);
    EXPECT_EQ(peripheral.transmitted, first(content, peripheral.transmitted.size()));
  }
}

TEST_P(StoppedTransfers, ReportTheBytesThatThePeripheralSent) {
  Sender peripheral(GetParam().unit, kRate);
  peripheral.sends = false;
  machine_.board.shims[GetParam().shim].connect(soc::Shim::receive, 0, peripheral);
  auto& stream = machine_.driver.endpoint(GetParam().endpoint + 1);
  stream.configure(kFifo);
  for (u32 round = 0; round < kStops; ++round) {
    SCOPED_TRACE(round);
    const std::size_t start = machine_.session.mailbox.transcript.size();
    peripheral.sent.clear();
    for (const Memory& memory : memories) stream.enqueue(memory.buffer);
    peripheral.sends = true;
    run_to_stop(round);
    stream.stop();
    peripheral.sends = false;
    const Reports reports = reports_since(machine_.session, start);
    Bytes content;
    for (const Memory& memory : memories)
      for (const u8 byte : memory.content()) content.push_back(byte);
    // When the firmware ends the channel, the FIFO's content is discarded. So bytes that have arrived since the last
    // query can be lost.
    const u64 given = std::min<u64>(peripheral.sent.size(), kBytes), lost = given - reports.bytes;
    EXPECT_LE(lost, round % 2 ? GetParam().unit : 0) << given;
    EXPECT_EQ(first(content, reports.bytes), first(peripheral.sent, reports.bytes));
  }
}

// The buffer's length is 2^32, which would become zero in 32 bits.
TEST(TransferPosition, CanBeQueriedDuringA4GigabyteTransfer) {
  Machine machine;
  soc::Peripheral peripheral{.unit = 4, .rate = 48'000};
  machine.board.shims[kAudioShim].connect(soc::Shim::transmit, 0, peripheral);
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  const u64 address = machine.session.memory.allocate(1 << 20).address;
  constexpr u32 kFirst = 8000;
  const u32 tag = stream.enqueue({.ranges = {{address, kFirst}, {address, 0u - kFirst}}});
  u32 last = 0;
  for (u32 round = 0; round < 40; ++round) {
    machine.session.run_for(soc::kMillisecond);
    const auto position = stream.query_progress();
    if (position.tag == 0) continue;  // position unknown: the FIFO still holds bytes of the previous segment
    EXPECT_EQ(position.tag, tag);
    EXPECT_GT(position.bytes, last);
    last = position.bytes;
  }
  EXPECT_GT(last, 6000u);
}

// The peripheral takes one sample at each access to the shim, so for one of the lengths, the FIFO drains during the
// query.
TEST(TransferPosition, DoesNotGoBackWhenTheFifoDrains) {
  Machine machine;
  soc::Shim& shim = machine.board.shims[kAudioShim];
  soc::Peripheral slow{.unit = 4, .rate = 1000}, fast{.unit = 4, .rate = soc::kSecond};
  const auto continue_at_next_access = [&](auto, auto) { shim.connect(soc::Shim::transmit, 0, fast); };
  slow.on_transmit = fast.on_transmit = continue_at_next_access;
  auto& stream = machine.driver.endpoint(kMca0);
  stream.configure(kFifo);
  for (u32 samples = 2; samples <= 16; ++samples) {
    shim.connect(soc::Shim::transmit, 0, slow);
    const u32 tag = stream.enqueue(machine.allocate({{0, 4 * samples}}).buffer);
    machine.session.run_for(1500 * soc::kMicrosecond);
    EXPECT_EQ(stream.query_progress().tag, 0u) << samples;
    stream.wait(tag);
  }
}
}  // namespace
