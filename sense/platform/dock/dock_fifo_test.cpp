#include "sense/platform/dock/dock_fifo.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "soc/sense/dock.h"

namespace {
constexpr u64 kBlock = 0x1000'0000, kFifo = 0x1100'0000;
constexpr u32 kLine = 0x1'0035, kReceive = KSQ_XFER_DEV_TO_MEM, kTransmit = KSQ_XFER_MEM_TO_DEV;
constexpr u32 kSize = soc::Dock::kFifoSize;

class DockTest : public testing::Test {
 protected:
  DockTest() {
    native_start_threads();
    EXPECT_EQ(block.start(), KSQ_ST_OK);
    EXPECT_EQ(fifo.start(&block), KSQ_ST_OK);
    std::iota(bytes.begin(), bytes.end(), 0);
  }

  // Status and number of transferred bytes.
  using Result = std::pair<KSQ_status, u32>;
  Result move(u32 flags, u32 length) {
    const KSQ_status status = fifo.transfer(flags, bytes.data(), &length);
    return {status, length};
  }
  Result move_within(u32 direction, u32 length, s64 limit) {
    const KSQ_status status = fifo.transfer_with_timeout(direction, bytes.data(), &length, limit);
    return {status, length};
  }

  NativeChip chip;
  soc::Dock dock{chip, kLine};
  NativeRegisterWindow block_window{kBlock, 0x1'4000, dock.event_registers},
      fifo_window{kFifo, 0x1'0000, dock};
  DockChannel block{{kBlock, 0x1'4000}, kLine, 2};
  DockFifo fifo{{kFifo, 0x1'0000}, 0, 1};
  std::vector<u8> bytes = std::vector<u8>(kSize + 1);
};

TEST_F(DockTest, TransfersAnyNumberOfBytes) {
  for (const u32 size : {1, 2, 3, 4, 5, 7, 100}) {
    EXPECT_EQ(move(kTransmit, size), (Result{KSQ_ST_OK, size}));
    const std::vector<u8> sent = dock.receive();
    EXPECT_EQ(sent, std::vector<u8>(bytes.begin(), bytes.begin() + size));
    std::vector<u8> answer(sent.rbegin(), sent.rend());
    EXPECT_EQ(dock.send(answer), size);
    EXPECT_EQ(move(kReceive, size), (Result{KSQ_ST_OK, size}));
    EXPECT_TRUE(std::ranges::equal(answer, std::span(bytes).first(size)));
    std::iota(bytes.begin(), bytes.end(), 0);
  }
}

TEST_F(DockTest, RefusesPartialTransfersUnlessTheCallerAllowsThem) {
  EXPECT_EQ(move(kTransmit, kSize - 3), (Result{KSQ_ST_OK, kSize - 3}));
  EXPECT_EQ(move(kTransmit, 5), (Result{KSQ_ST_EMPTY, 0}));
  EXPECT_EQ(move(kTransmit | DockFifo::kAllowPartialTransfer, 5), (Result{KSQ_ST_OK, 3}));
  EXPECT_EQ(move(kTransmit | DockFifo::kAllowPartialTransfer, 5), (Result{KSQ_ST_EMPTY, 0}));
  dock.send(std::span(bytes).first(3));
  EXPECT_EQ(move(kReceive, 5), (Result{KSQ_ST_EMPTY, 0}));
  EXPECT_EQ(move(kReceive | DockFifo::kAllowPartialTransfer, 5), (Result{KSQ_ST_OK, 3}));
}

TEST_F(DockTest, WaitsForTheHostUntilItsTimeout) {
  const soc::Time start = chip.now();
  EXPECT_EQ(move_within(kReceive, 8, 500), (Result{KSQ_ST_TIMED_OUT, 0}));
  EXPECT_NEAR(chip.now() - start, 500 * soc::kMicrosecond, 2 * soc::kMicrosecond);

  for (const u64 when : {10, 20})  // the first half is not sufficient
    chip.schedule_after(when * soc::kMicrosecond, [&] { dock.send(std::span(bytes).first(4)); });
  EXPECT_EQ(move_within(kReceive, 8, 500), (Result{KSQ_ST_OK, 8}));

  EXPECT_EQ(move(kTransmit, kSize), (Result{KSQ_ST_OK, kSize}));
  chip.schedule_after(10 * soc::kMicrosecond, [&] { dock.receive(100); });
  EXPECT_EQ(move_within(kTransmit, 100, DockFifo::kForever), (Result{KSQ_ST_OK, 100}));
  EXPECT_EQ(dock.receive().size(), kSize);
}

TEST_F(DockTest, RefusesInvalidTransfersAndChannels) {
  EXPECT_EQ(move(kReceive, 0), (Result{KSQ_ST_INVALID, 0}));
  EXPECT_EQ(move(kTransmit, 0), (Result{KSQ_ST_OK, 0}));
  EXPECT_EQ(move(kTransmit, kSize + 1), (Result{KSQ_ST_INVALID, 0}));
  EXPECT_EQ(move(3, 4), (Result{KSQ_ST_INVALID, 0}));
  EXPECT_EQ(move_within(kReceive, 4, -1), (Result{KSQ_ST_INVALID, 0}));

  DockFifo second({kFifo, 0x1'0000}, 0), beyond({kFifo, 0x1'0000}, 1), early({kFifo, 0x1'0000}, 0);
  DockChannel stopped({kBlock, 0x1'4000}, kLine, 2), none({kBlock, 0x1'4000}, kLine, 3);
  u32 length = 4;
  EXPECT_EQ(second.start(&block), KSQ_ST_IN_USE);
  EXPECT_EQ(beyond.start(&block), KSQ_ST_INVALID);
  EXPECT_EQ(early.start(&stopped), KSQ_ST_NO_DEVICE);
  EXPECT_EQ(early.transfer(kReceive, bytes.data(), &length), KSQ_ST_NO_DEVICE);
  EXPECT_EQ(block.start(), KSQ_ST_IN_USE);
  EXPECT_EQ(none.start(), KSQ_ST_INVALID);
}

TEST_F(DockTest, CallsTheHandlerWhenTheHostSendsANotice) {
  u32 notices = 0;
  const auto after_notice = [&] {
    dock.notify();
    chip.run_for(0);
    return notices;
  };
  EXPECT_EQ(after_notice(), 0u);
  EXPECT_EQ(fifo.set_notify_callback([](void* count, u32 reason) { *static_cast<u32*>(count) += reason; },
                                     &notices),
            KSQ_ST_OK);
  EXPECT_EQ(after_notice(), 1u);
  EXPECT_EQ(after_notice(), 2u);
  EXPECT_EQ(fifo.set_notify_callback(nullptr, nullptr), KSQ_ST_OK);
  EXPECT_EQ(after_notice(), 2u);
}
}  // namespace
