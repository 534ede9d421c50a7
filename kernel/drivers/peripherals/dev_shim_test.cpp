#include "kernel/drivers/peripherals/dev_shim.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "kernel/threads/wait.h"
#include "soc/shim.h"

namespace {
constexpr u64 kBase = 0x1000'0000;
constexpr u32 kRequest = 0x1'0010, kDone = 0x1'0011, kUnavailable = 0x1'0012;
constexpr u32 kNumber = 3;
constexpr RegisterWindow kChannel{kBase + 0x4000 * kNumber, 0x4000};

class DmaShimTest : public testing::Test {
 protected:
  DmaShimTest() {
    native_start_threads();
    EXPECT_EQ(_ksq_dev_control(&shim, KSQ_DEV_INIT), KSQ_ST_OK);
    EXPECT_EQ(_ksq_dev_control(&receiver, KSQ_DEV_INIT), KSQ_ST_OK);
    EXPECT_EQ(_ksq_dev_control(&transmitter, KSQ_DEV_INIT), KSQ_ST_OK);
  }
  static void count(void* calls) { ++*static_cast<u32*>(calls); }
  u32 calls_now() {
    chip.run_for(0);  // processes pending interrupts
    return calls;
  }

  NativeChip chip;
  soc::Shim model{chip, {kUnavailable, kDone, kRequest}, soc::Shim::kFirstBankOffset};
  NativeRegisterWindow window{kBase, soc::Shim::kRegisterWindowSize, model};
  DmaShim shim{{kBase, 0x2000}, 7, {kRequest, kDone, kUnavailable}};
  DmaShimChannel receiver{kChannel, shim, {.number = kNumber, .fifo_size = 32, .threshold = 16}};
  DmaShimChannel transmitter{
      kChannel,
      shim,
      {.number = kNumber, .direction = ShimDirection::transmit, .fifo_size = 32, .threshold = 24}};
  u32 calls = 0;
  u8 bytes[64]{};
};

TEST_F(DmaShimTest, CallsItsHandlerOnlyOnceUntilTheFifoIsRead) {
  receiver.enable(count, &calls);
  for (u8 i = 0; i < 15; ++i) model.push_byte(kNumber, i);
  EXPECT_EQ(calls_now(), 0u);
  for (u8 i = 15; i < 20; ++i) model.push_byte(kNumber, i);
  EXPECT_EQ(calls_now(), 1u);
  u32 available = 0;
  EXPECT_EQ(_ksq_dev_control(&receiver, KSQ_SHIM_AVAILABLE, reinterpret_cast<u64>(&available)), KSQ_ST_OK);
  EXPECT_EQ(available, 20u);

  u64 size = 2;  // the remaining 18 bytes exceed the threshold, so the shim requests service again
  EXPECT_EQ(KSQ_dev_transfer(&receiver, KSQ_XFER_DEV_TO_MEM, bytes, &size), KSQ_ST_OK);
  EXPECT_EQ(calls_now(), 2u);
  size = sizeof bytes;
  EXPECT_EQ(KSQ_dev_transfer(&receiver, KSQ_XFER_DEV_TO_MEM, bytes, &size), KSQ_ST_OK);
  EXPECT_EQ(size, 18u);
  EXPECT_EQ(bytes[17], 19);
  EXPECT_EQ(calls_now(), 2u);
}

TEST_F(DmaShimTest, NotifiesReceiverOfDataBelowThresholdAfterATimeout) {
  receiver.enable(count, &calls);
  model.push_byte(kNumber, 42);
  model.raise_timeout_interrupt(soc::Shim::receive, kNumber);
  EXPECT_EQ(calls_now(), 1u);
  EXPECT_EQ(receiver.read(bytes), 1u);

  receiver.completion = [](void*) {};
  model.raise_timeout_interrupt(soc::Shim::receive, kNumber);
  EXPECT_EQ(calls_now(), 1u);
}

TEST_F(DmaShimTest, TransmitsAtThePeripheralsRate) {
  soc::Peripheral peripheral{.rate = 1'000'000};
  model.connect(soc::Shim::transmit, kNumber, peripheral);
  transmitter.enable(count, &calls);
  EXPECT_EQ(calls_now(), 1u);  // the empty FIFO requests data
  std::iota(std::begin(bytes), std::end(bytes), 0);
  EXPECT_EQ(transmitter.write(bytes), 32u);
  EXPECT_EQ(calls_now(), 1u);
  EXPECT_EQ(transmitter.write(bytes), 0u);
  sleep_for(30);
  EXPECT_EQ(calls_now(), 2u);
  u64 size = 5;
  EXPECT_EQ(KSQ_dev_transfer(&transmitter, KSQ_XFER_FILL_DEV, bytes + 50, &size), KSQ_ST_OK);
  sleep_for(30);
  model.transfer_until_now();
  EXPECT_EQ(peripheral.transmitted.size(), 37u);
  EXPECT_EQ(peripheral.transmitted[31], 31);
  EXPECT_EQ(peripheral.transmitted[36], 50);
  EXPECT_EQ(KSQ_dev_transfer(&transmitter, KSQ_XFER_DEV_TO_MEM, bytes, &size), KSQ_ST_INVALID);
}

TEST_F(DmaShimTest, ContinuesAfterPowerLoss) {
  receiver.enable(count, &calls);
  EXPECT_EQ(_ksq_dev_control(&shim, KSQ_DEV_IDLE), KSQ_ST_OK);
  EXPECT_FALSE(model.push_byte(kNumber, 1));
  model.power_off();
  EXPECT_EQ(_ksq_dev_control(&shim, KSQ_DEV_WAKE), KSQ_ST_OK);
  for (u8 i = 0; i < 16; ++i) EXPECT_TRUE(model.push_byte(kNumber, i));
  EXPECT_EQ(calls_now(), 1u);
  receiver.disable();
  EXPECT_FALSE(model.push_byte(kNumber, 1));
}

TEST_F(DmaShimTest, StopsTheImageIfAChannelIsUnavailable) {
  receiver.enable(count, &calls);
  try {
    model.report_unavailable_channel(soc::Shim::receive, kNumber);
    chip.run_for(0);
    FAIL();
  } catch (const Stopped& stopped) {
    EXPECT_STREQ(stopped.what(), "ShimUnavl:7,rx,3");
  }
}

// The shim keeps its status while only the image restarts.
TEST_F(DmaShimTest, ClearsOldErrorsWhenItIsEnabled) {
  model.report_unavailable_channel(soc::Shim::receive, kNumber);
  EXPECT_EQ(_ksq_dev_control(&shim, KSQ_DEV_WAKE), KSQ_ST_OK);
  chip.run_for(0);
}
}  // namespace
