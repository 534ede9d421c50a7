#include "hub/buses/two_wire/i2c_raw_controller.h"

#include <gtest/gtest.h>

#include <map>

#include "common/two_wire_word.h"
#include "hub/buses/register_port.h"
#include "hub/native/framework.h"
#include "kernel/core/interrupts.h"
#include "kernel/host/io_reporting.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "soc/chip_with_registers.h"
#include "soc/command_bus.h"

// Replacements for guarded stacks, power management and reports of the image.
u64 _ksq_stack_guard_remap(u64 stack, u64) { return stack; }
void _ksq_power_hold_update(bool) {}
KSQ_status _ksq_ioreport_add_state(const KSQ_ioreport_channel*, KSQ_ioreport_state_value, void*) {
  return KSQ_ST_OK;
}
KSQ_status _ksq_ioreport_add_array(const KSQ_ioreport_channel*, KSQ_ioreport_array_value, void*) {
  return KSQ_ST_OK;
}

namespace {
constexpr u64 kWindow = 0x1000'0000;
constexpr u32 kLine = 0x1'0010, kAddress = 0x30;

struct Memory : soc::ChipWithRegisters {
  Memory() : ChipWithRegisters({.address_bytes = 4, .big_endian = false}) {}
  bool start(bool reading) override {
    ++starts;
    return ChipWithRegisters::start(reading);
  }
  u32 read_register(u32 number) override { return bytes[number]; }
  void write_register(u32 number, u32 value) override { bytes[number] = static_cast<u8>(value); }

  std::map<u32, u8> bytes;
  u32 starts = 0;
};

// The master must get all commands of a transfer without interruption.
struct WatchedBus : soc::CommandBus {
  using CommandBus::CommandBus;
  void write(u64 offset, int width, u64 value) override {
    constexpr u64 kCommands = 0;
    EXPECT_FALSE(offset == kCommands && KSQ_are_interrupts_enabled());
    CommandBus::write(offset, width, value);
  }
};

struct Board {
  Board() {
    native_start_services();
    wires.connect(kAddress, chip);
    EXPECT_EQ(bus.start(), KSQ_ST_OK);
    master.start(false);
  }

  NativeChip surroundings;
  soc::TwoWireBus wires;
  WatchedBus model{surroundings, wires, kLine};
  NativeRegisterWindow window{kWindow, 0x1000, model};
  CommandBus bus{{kWindow, 0x1000}, {.line = kLine, .time_limit = 10'000, .max_write_size = 255}};
  Memory chip;
  I2CController master{bus, "test"};
  I2CRawController controller{master};
  HMXBusChannel channels[1] = {{.channel = I2CController::kAnyFreeSlot, .bus_address = kAddress}};
  HMXRegisterPort port{controller, channels, {.address_bytes = 4}};
};

struct RawI2CTransfers : testing::Test {
  static Board& board() {
    static Board& only = *new Board;  // never destroyed, because its worker thread does not end
    return only;
  }
  HMXRegisterPort& port = board().port;
  Memory& chip = board().chip;
};

TEST_F(RawI2CTransfers, CanReadAndWrite) {
  const std::array<u8, 5> written{1, 2, 3, 4, 5};
  std::array<u8, 5> read{};
  EXPECT_EQ(HMX_register_write(port, 0x1234'5678, bytes_of(written)), IoStatus::ok);
  EXPECT_EQ(chip.bytes[0x1234'5678 + 4], 5);
  EXPECT_EQ(HMX_register_read(port, 0x1234'5678, writable_bytes_of(read)), IoStatus::ok);
  EXPECT_EQ(read, written);
}

TEST_F(RawI2CTransfers, AreRepeatedOnceAfterAFailure) {
  u8 value = 0;
  chip.answers = false;
  chip.starts = 0;
  EXPECT_EQ(HMX_register_read(port, 7, writable_bytes_of(value)), IoStatus::device_error);
  EXPECT_EQ(chip.starts, 2u);
  chip.answers = true;
  chip.bytes[7] = 77;
  EXPECT_EQ(HMX_register_read(port, 7, writable_bytes_of(value)), IoStatus::ok);
  EXPECT_EQ(value, 77);
}

TEST_F(RawI2CTransfers, AreRefusedWithoutStartOrStopCondition) {
  constexpr u32 kStart = 0x100, kStop = 0x200, kRead = 0x400, kWrites = kAddress << 1, kReads = kWrites | 1;
  const struct {
    std::vector<u32> commands;
    u64 room;
    IoStatus status;
  } cases[] = {
      {{kStart | kWrites, kStop | 5}, 0, IoStatus::ok},
      {{kStart | kWrites, 5}, 0, IoStatus::bad_argument},
      {{kWrites, kStop | 5}, 0, IoStatus::bad_argument},
      {{kStart | kStop | kWrites, kStop | 5}, 0, IoStatus::bad_argument},
      {{kStart | kWrites, 1 << 24 | kStop | 5}, 0, IoStatus::bad_argument},
      {{kStart | kReads, kRead | kStop | 4}, 4, IoStatus::ok},
      {{kStart | kReads, kRead | kStop | 4}, 3, IoStatus::bad_argument},
      {{kStart | kReads, kRead | kStop | 65}, 65, IoStatus::bad_argument},
      {{}, 0, IoStatus::bad_argument},
  };
  for (const auto& [commands, room, status] : cases) {
    std::vector<std::byte> result(room);
    EXPECT_EQ(board().master.submit(commands, result), status) << commands.size() << ' ' << room;
  }
  // A transfer of only an address is not supported.
  EXPECT_EQ(HMX_register_write(port, 0, {}), IoStatus::error);
}
}  // namespace
