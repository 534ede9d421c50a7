#include "kernel/drivers/peripherals/dev_dma.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/core/interrupts.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/memory/vm.h"
#include "kernel/native/low_memory.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/threads/wait.h"
#include "soc/dma.h"

KSQ_status KSQ_vm_virt_to_phys(const void* address, u64* physical) {
  *physical = ChipWithLowAddresses::physical(address);
  return KSQ_ST_OK;
}

namespace {
constexpr u64 kBase = 0x1000'0000;
constexpr u32 kLine = 0x1'0010, kChannels = 4;

u64 address(const void* at) { return ChipWithLowAddresses::physical(at); }

struct DmaTest : testing::Test {
  DmaTest() {
    native_start_threads();
    EXPECT_EQ(_ksq_dev_control(&dma, KSQ_DEV_INIT), KSQ_ST_OK);
    EXPECT_EQ(_ksq_dev_control(&dma, KSQ_DMA_ENABLE, 1), KSQ_ST_OK);
    EXPECT_EQ(dma.allocate(&channel), KSQ_ST_OK);
  }
  ~DmaTest() override { EXPECT_EQ(dma.free(channel), KSQ_ST_OK); }

  void start() {
    const DmaSegment segments[]{{address(from), address(to), 5}, {address(from + 5), address(to + 5), 3}};
    EXPECT_EQ(dma.load(channel, segments, 2), KSQ_ST_OK);
    EXPECT_EQ(dma.start_channel(channel), KSQ_ST_OK);
  }

  ChipWithLowAddresses chip;
  soc::DmaController model{chip, kLine};
  NativeRegisterWindow window{kBase, 0x1000, model};
  DmaController dma{{kBase, 0x1000}, kLine, kChannels};
  u32 channel = 2;
  u8 from[8]{1, 2, 3, 4, 5, 6, 7, 8}, to[8]{};
};

TEST_F(DmaTest, CopiesSegmentsAndReportsTheEnd) {
  static bool is_there;
  is_there = false;
  EXPECT_EQ(dma.set_completion(
                channel,
                [](void* test) {
                  auto& self = *static_cast<DmaTest*>(test);
                  is_there = std::ranges::equal(self.from, self.to);
                  EXPECT_EQ(self.dma.finish(self.channel, false), KSQ_ST_OK);
                },
                this),
            KSQ_ST_OK);
  start();
  const DmaSegment segment{address(from), address(to), 1};
  EXPECT_EQ(dma.load(channel, &segment, 1), KSQ_ST_BUSY);
  EXPECT_FALSE(is_there);
  sleep_for(2);
  EXPECT_TRUE(is_there);
  EXPECT_EQ(dma.finish(channel, false), KSQ_ST_NOT_READY);
}

TEST_F(DmaTest, CompletionCanStartTheNextTransfer) {
  static int runs;
  runs = 0;
  EXPECT_EQ(dma.set_completion(
                channel,
                [](void* test) {
                  auto& self = *static_cast<DmaTest*>(test);
                  EXPECT_EQ(self.dma.finish(self.channel, false), KSQ_ST_OK);
                  if (++runs < 3) self.start();
                },
                this),
            KSQ_ST_OK);
  start();
  sleep_for(10);
  EXPECT_EQ(runs, 3);
}

TEST_F(DmaTest, AbortsTransfersThatNeverEnd) {
  model.is_stuck = true;
  const DmaSegment nowhere{address(from), address(to), 8};
  EXPECT_EQ(dma.load(channel, &nowhere, 1), KSQ_ST_OK);
  EXPECT_EQ(dma.start_channel(channel), KSQ_ST_OK);
  sleep_for(1000);
  EXPECT_EQ(dma.load(channel, &nowhere, 1), KSQ_ST_BUSY);
  EXPECT_EQ(dma.finish(channel, true), KSQ_ST_OK);
  model.is_stuck = false;
  start();
  sleep_for(2);
  EXPECT_TRUE(std::ranges::equal(from, to));
}

// The transfer ends just before it is aborted, so its interrupt is still pending.
TEST_F(DmaTest, DoesNotReportTheEndOfAnAbortedTransfer) {
  static bool is_reported;
  is_reported = false;
  EXPECT_EQ(dma.set_completion(
                channel, [](void*) { is_reported = true; }, nullptr),
            KSQ_ST_OK);
  {
    const InterruptGuard masked;
    start();
    chip.run_for(soc::kMillisecond);
    EXPECT_EQ(dma.finish(channel, true), KSQ_ST_OK);
  }
  sleep_for(2);
  EXPECT_FALSE(is_reported);
}

TEST_F(DmaTest, ReservesEachChannelOnce) {
  u32 same = channel, too_high = 7, first = 0;
  EXPECT_EQ(dma.allocate(&same), KSQ_ST_NO_MEMORY);
  EXPECT_EQ(dma.allocate(&too_high), KSQ_ST_OK);
  EXPECT_EQ(too_high, 0u);
  EXPECT_EQ(dma.allocate(&first), KSQ_ST_NO_MEMORY);
  EXPECT_EQ(dma.free(0), KSQ_ST_OK);
  EXPECT_EQ(dma.allocate(&first), KSQ_ST_OK);
  EXPECT_EQ(dma.free(kChannels), KSQ_ST_INVALID);
  EXPECT_EQ(dma.start_channel(1), KSQ_ST_NOT_READY);
  dma.enable(false);
  const DmaSegment segment{address(from), address(to), 1};
  EXPECT_EQ(dma.load(channel, &segment, 1), KSQ_ST_NOT_READY);
}
}  // namespace
