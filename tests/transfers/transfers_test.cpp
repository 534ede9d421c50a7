#include <gtest/gtest.h>

#include <array>
#include <numeric>
#include <utility>

#include "kernel/status.h"
#include "soc/command_bus.h"
#include "soc/dma.h"
#include "soc/sense/dock.h"
#include "soc/shim.h"
#include "soc/uart.h"
#include "tests/machine.h"
#include "tests/transfers/words.h"

namespace {
using soc::Time;
struct Machine : ProbedMachine {
  explicit Machine(Scenario scenario)
      : ProbedMachine("tests/transfers/transfers", static_cast<u64>(scenario)) {
    chip.core.add_device(kCommandBus, 0x1000, command_bus);
    chip.core.add_device(kUart, 0x1000, uart);
    chip.core.add_device(kDma, 0x1000, dma);
    chip.core.add_device(kShim, soc::Shim::kRegisterWindowSize, shim);
    chip.core.add_device(kDockFifo, 0x1'0000, dock);
    chip.core.add_device(kDockChannel, 0x1'4000, dock.event_registers);
    load();
    run();
  }

  // Returns the number of instructions that the firmware needed for all transfers.
  Time instructions() const {
    Time sum = 0, begin = 0;
    for (const auto& word : chip.probe.words) {
      if (word.offset == kBegin) begin = word.busy;
      if (word.offset == kStatus) sum += word.busy - begin;
    }
    return sum;
  }

  soc::TwoWireBus wires;
  soc::CommandBus command_bus{chip, wires, kCommandBusInterrupt};
  soc::Uart uart{chip, kUartLine};
  soc::DmaController dma{chip, kDmaLine};
  soc::Shim shim{chip, {kShimUnavailableLine, kShimDoneLine, kShimRequestLine}, soc::Shim::kFirstBankOffset};
  soc::Dock dock{chip, kDockInterrupt};
};

// A sensor with a few consecutive registers.
struct Registers : soc::TwoWireChip {
  bool start(bool reads) override {
    expects_address = !reads;
    return true;
  }
  bool write(u8 byte) override {
    if (std::exchange(expects_address, false))
      at = byte;
    else
      bytes.at(at++) = byte;
    return true;
  }
  u8 read() override { return bytes.at(at++); }

  std::array<u8, 16> bytes{};
  u8 at = 0;
  bool expects_address = false;
};

std::vector<u8> rising(std::size_t size) {
  std::vector<u8> bytes(size);
  std::iota(bytes.begin(), bytes.end(), 1);
  return bytes;
}

TEST(Transfers, TheCommandBusReadsAndWritesASensor) {
  Machine machine(Scenario::command_bus);
  Registers chip;
  machine.wires.connect(kChip, chip);
  chip.bytes[kRegister + 2] = 0x56;
  machine.chip.core.run_for(10 * soc::kMillisecond);
  EXPECT_EQ(machine.reported(kStatus), (std::vector<u64>{KSQ_ST_OK, KSQ_ST_OK, KSQ_ST_NOT_FOUND, KSQ_ST_OK}));
  EXPECT_EQ(machine.reported(kData), (std::vector<u64>{0x12, 0x34, 0x56, 0}));
  EXPECT_LT(machine.instructions(), 3000u);
}

TEST(Transfers, UartEchoesAllReceivedBytes) {
  Machine machine(Scenario::uart);
  std::vector<u8> answer;
  machine.uart.on_byte = [&](u8 byte) { answer.push_back(byte); };
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.uart.baud_rate(), kUartRate);
  machine.uart.send(rising(50));
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(answer, rising(50));
  // The limit is only met if the firmware transfers about eight bytes at once, not each byte separately.
  EXPECT_LT(machine.instructions(), 1900u);
}

TEST(Transfers, TheDmaControllerCopiesMemory) {
  Machine machine(Scenario::dma);
  machine.chip.core.run_for(soc::kMillisecond);
  EXPECT_EQ(machine.reported(kStatus), (std::vector<u64>{KSQ_ST_OK, KSQ_ST_OK}));
  EXPECT_EQ(machine.reported(kData), (std::vector<u64>{0, 1}));
  EXPECT_LT(machine.instructions(), 950u);
}

TEST(Transfers, TheUartWorksThroughADmaShim) {
  Machine machine(Scenario::shim);
  machine.uart.connect(machine.shim, kShimChannel);
  std::vector<u8> answer;
  machine.uart.on_byte = [&](u8 byte) { answer.push_back(byte); };
  machine.chip.core.run_for(soc::kMillisecond);
  machine.uart.send(rising(150));
  machine.chip.core.run_for(5 * soc::kMillisecond);
  EXPECT_EQ(answer, rising(150));
  // The limit is only met if the firmware transfers about 32 bytes at once, not each byte separately.
  EXPECT_LT(machine.instructions(), 900u);
}

TEST(Transfers, HostFifoEchoesAllReceivedData) {
  Machine machine(Scenario::dock);
  machine.chip.core.run_for(soc::kMillisecond);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(machine.dock.send(rising(kDockSize)), kDockSize);
    machine.chip.core.run_for(soc::kMillisecond);
    EXPECT_EQ(machine.dock.receive(), rising(kDockSize));
  }
  EXPECT_LT(machine.instructions(), 3000u);
}
}  // namespace
