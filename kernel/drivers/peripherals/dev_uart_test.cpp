#include "kernel/drivers/peripherals/dev_uart.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/threads/wait.h"
#include "soc/uart.h"

namespace {
constexpr u64 kBase = 0x1000'0000;
constexpr u32 kLine = 0x1'0010, kRate = 1'000'000;

class UartTest : public testing::Test {
 protected:
  UartTest() {
    native_start_threads();
    EXPECT_EQ(uart.start(), KSQ_ST_OK);
    EXPECT_EQ(uart.setBaudRate(kRate), KSQ_ST_OK);
    model.on_byte = [this](u8 byte) { sent.push_back(byte); };
  }

  NativeChip chip;
  soc::Uart model{chip, kLine};
  NativeRegisterWindow window{kBase, 0x100, model};
  Uart uart{{kBase, 0x100}, {.line = kLine}};
  std::vector<u8> sent;
};

TEST_F(UartTest, SelectsTheNearestRate) {
  const struct {
    u32 rate, oversampling, divider, adjustment;
  } cases[] = {
      {1'250'000, 10, 2, 209'100}, {3'000'000, 4, 2, 0}, {1'000'000, 4, 6, 0},
      {115'200, 13, 16, 0},        {9600, 13, 192, 0},   {12'000'000, 4, 1, 0},  // 12 Mbit/s is unreachable
      {700'000, 13, 3, 0},                                                       // ideal divider 2.64
  };
  for (const auto& [rate, oversampling, divider, adjustment] : cases) {
    EXPECT_EQ(_ksq_dev_control(&uart, KSQ_UART_RATE, rate), KSQ_ST_OK);
    EXPECT_EQ(model.get(0x28), (16 - oversampling) << 16 | (divider - 1)) << rate;
    EXPECT_EQ(model.get(0x34), adjustment) << rate;
  }
  EXPECT_EQ(uart.setBaudRate(0), KSQ_ST_INVALID);
}

TEST_F(UartTest, RestoresItsRateWhenItWakes) {
  constexpr u64 kDivider = 0x28;
  const u64 before = model.get(kDivider);
  EXPECT_EQ(_ksq_dev_control(&uart, KSQ_DEV_IDLE), KSQ_ST_OK);
  model.set(kDivider, 0);  // the registers lose their values while the block has no power
  EXPECT_EQ(_ksq_dev_control(&uart, KSQ_DEV_WAKE), KSQ_ST_OK);
  EXPECT_EQ(model.get(kDivider), before);
}

TEST_F(UartTest, WritesBytesWithAndWithoutWaiting) {
  u32 written = 0;
  while (uart.writeByte(false, written)) ++written;
  EXPECT_EQ(written, 17u);  // one of them is already being sent
  EXPECT_EQ(uart.drain(1), KSQ_ST_OK);
  EXPECT_EQ(sent.size(), 17u);
  EXPECT_EQ(sent[16], 16);

  EXPECT_EQ(uart.idle(), KSQ_ST_OK);  // stops the transmission
  EXPECT_EQ(uart.writeByte(false, 1), 1u);
  EXPECT_EQ(uart.drain(1), KSQ_ST_TIMED_OUT);
}

TEST_F(UartTest, CallsTheTransmitHandlerAtTheConfiguredFifoLevel) {
  u32 previous = 99;
  EXPECT_EQ(uart.setMode(8, &previous), KSQ_ST_OK);
  EXPECT_EQ(previous, 0u);
  EXPECT_EQ(uart.setMode(12, &previous), KSQ_ST_OK);
  EXPECT_EQ(previous, 8u);
  for (const u32 mode : {1, 6, 16}) EXPECT_EQ(uart.setMode(mode, &previous), KSQ_ST_INVALID);

  static u32 left;
  uart.set_callback(Uart::transmit,
                    {[](void* sent) { left = 17 - static_cast<std::vector<u8>*>(sent)->size(); }, &sent});
  for (u32 i = 0; i < 17; ++i) uart.writeByte(false, i);
  sleep_for(55);
  EXPECT_EQ(left, 12u);
}

TEST_F(UartTest, ReportsReceivedBytesAndErrors) {
  static std::vector<u8> received;
  received.clear();
  const auto read = [](void* uart) {
    u8 bytes[16];
    const u32 count = static_cast<Uart*>(uart)->read(bytes);
    received.insert(received.end(), bytes, bytes + count);
  };
  EXPECT_EQ(uart.setReceiveCallback(read, &uart), KSQ_ST_OK);
  std::vector<u8> bytes(100);
  std::iota(bytes.begin(), bytes.end(), 0);
  model.send(bytes);
  sleep_for(1100);
  EXPECT_EQ(received, bytes);

  // Without a reader the FIFO overflows, but the bytes in it stay valid.
  static u32 events[Uart::kEventCount];
  EXPECT_EQ(uart.setReceiveCallback(nullptr, nullptr), KSQ_ST_OK);
  for (const auto event :
       {Uart::overrun, Uart::parity_error, Uart::framing_error, Uart::line_break, Uart::modem_lines_changed})
    uart.set_callback(event, {[](void* count) { ++*static_cast<u32*>(count); }, &events[event]});
  model.send(std::span(bytes).first(20));
  sleep_for(300);
  EXPECT_EQ(events[Uart::overrun], 4u);
  u64 size = 50;
  u8 rest[50];
  EXPECT_EQ(KSQ_dev_transfer(&uart, KSQ_XFER_DEV_TO_MEM, rest, &size), KSQ_ST_OK);
  EXPECT_EQ(size, 16u);
  EXPECT_EQ(rest[15], 15);

  for (const auto& [event, status] : {std::pair{Uart::parity_error, soc::Uart::parity_error},
                                      {Uart::framing_error, soc::Uart::framing_error},
                                      {Uart::line_break, soc::Uart::line_break}}) {
    model.inject_line_error(status);
    model.send(std::span(bytes).first(1));
    sleep_for(20);
    EXPECT_EQ(events[event], 1u);
  }
  model.simulate_modem_line_change();
  chip.run_for(0);
  EXPECT_EQ(events[Uart::modem_lines_changed], 1u);
}
}  // namespace
