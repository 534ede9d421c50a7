#include "hub/audio/drivers/krov/dma_port.h"

#include <gtest/gtest.h>

#include "hub/native/audio_registers.h"
#include "hub/native/interrupt_line.h"

namespace {
using krov::DmaPort;
constexpr u32 kPort = 5, kStatus = 0x238 + 4 * kPort, kInterrupts = 0x26C + 4 * kPort,
              kControlRegisters = 0x348 + 4 * kPort;
constexpr u32 kSentDry = 1 << 3, kReceivedDry = 1 << 2, kReceivedOver = 1 << 0;

u32& wrapper(u32 offset) { return registers[{AudioRegisterWindow::krov_wrapper, offset}]; }

void start(DmaPort& port, u32 words) {
  ASSERT_EQ(port.setConfig(bytes_of(words)), IoStatus::ok);
  ASSERT_EQ(port.configure(), IoStatus::ok);
  ASSERT_EQ(port.enable(true), IoStatus::ok);
}

TEST(DmaPort, PreservesRegisterBitsOfTheOtherDirection) {
  DmaPort &sender = krov::dma_senders[kPort], &receiver = krov::dma_receivers[kPort];
  for (const u32 wrong : {0u, 65u}) EXPECT_EQ(sender.setConfig(bytes_of(wrong)), IoStatus::bad_argument);
  start(sender, 2);
  start(receiver, 64);
  EXPECT_EQ(wrapper(kControlRegisters), 0x41u << 16 | 0x7F);
  EXPECT_EQ(wrapper(kInterrupts), kSentDry | kReceivedDry);
  EXPECT_EQ(line_users, 2);
  EXPECT_EQ(sender.enable(false), IoStatus::ok);
  EXPECT_EQ(sender.enable(false), IoStatus::ok) << "it is off already";
  EXPECT_EQ(wrapper(kControlRegisters), 0x7Fu);
  EXPECT_EQ(wrapper(kInterrupts), kReceivedDry);
  EXPECT_EQ(line_users, 1);
  EXPECT_EQ(receiver.enable(false), IoStatus::ok);
  EXPECT_EQ(sender.clearConfig(), IoStatus::ok);
  EXPECT_EQ(receiver.clearConfig(), IoStatus::ok);
}

TEST(DmaPort, CallsItsListenerForSelectedEvents) {
  DmaPort& port = krov::dma_receivers[kPort];
  u32 seen_events = 0;
  const auto listen = [](u32 events, void* context) { *static_cast<u32*>(context) |= events; };
  EXPECT_EQ(port.enable_callback(true), IoStatus::bad_argument) << "there is none";
  EXPECT_EQ(port.registerCallback(DmaPort::overflow, listen, &seen_events), IoStatus::ok);
  EXPECT_EQ(port.registerCallback(DmaPort::overflow, listen, &seen_events), IoStatus::exclusive_access);
  start(port, 8);
  const auto handle_interrupt = [&](u32 events) {
    wrapper(kStatus) = events;
    port.handle_interrupt();
    return std::exchange(seen_events, 0);
  };
  EXPECT_EQ(handle_interrupt(kReceivedOver), 0u) << "not enabled yet";
  EXPECT_EQ(port.enable_callback(true), IoStatus::ok);
  EXPECT_EQ(handle_interrupt(kReceivedDry), 0u);
  EXPECT_EQ(handle_interrupt(kSentDry), 0u) << "of the other direction";
  EXPECT_EQ(handle_interrupt(kReceivedOver), u32{DmaPort::overflow});
  wrapper(kStatus) = 0;
  EXPECT_TRUE(port.had_underflow()) << "though the interrupt was served";
  EXPECT_FALSE(port.had_underflow());
  EXPECT_EQ(port.enable(false), IoStatus::ok);
}
}  // namespace
