// needs: hub/buses kernel/devices/scm kernel/threads
#include "hub/buses/register_port.h"

#include <gtest/gtest.h>

#include "hub/buses/i2c_controller.h"
#include "hub/buses/spi_controller.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/devices/scm/two_wire_interface.h"
#include "kernel/host/syslog.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "soc/register_chip.h"
#include "soc/sequencer.h"
#include "soc/two_wire_interface.h"

namespace {
constexpr u64 kWindow = 0x1000'0000, kBusWindow = 0x2000'0000;
constexpr soc::Sequencer::Lines kLines{0x1'0019, 0x1'001B, 0x1'001D};
constexpr u32 kBusLine = 0x1'0020, kAddress = 0x48;

struct Memory : soc::RegisterChip {
  using soc::RegisterChip::RegisterChip;
  explicit Memory(const soc::RegisterLayout& layout) : RegisterChip(layout) {}
  u32 read_register(u32 number) override { return registers[number]; }
  void write_register(u32 number, u32 value) override { registers[number] = value; }
  std::map<u32, u32> registers;
};

struct TwoWires : testing::Test {
  explicit TwoWires(const HMXRegisterPortConfig& configuration = {.value_bytes = 2, .big_endian = true})
      : chip({.value_bytes = configuration.value_bytes, .big_endian = configuration.big_endian}),
        port(controller, channels, configuration) {
    native_start_threads();
    model.connect(bus_model);
    wires.connect(kAddress, chip);
    ignore(_ksq_dev_control(&bus, KSQ_DEV_INIT));
    EXPECT_EQ(_ksq_dev_control(&scm, KSQ_DEV_INIT), KSQ_ST_OK);
  }
  ~TwoWires() {
    for (HMXBusChannel& channel : channels) delete channel.state;
    for (u32 i = 0; i < scm.channels; ++i) free(scm.table[i]);
    free(scm.table);
  }

  NativeChip board;
  soc::TwoWireBus wires;
  soc::TwoWireInterface bus_model{board, kBusLine, wires};
  soc::Sequencer model{board, kLines, &bus_model};
  NativeWindow window{kWindow, soc::Sequencer::kSize, model},
      bus_window{kBusWindow, soc::TwoWireInterface::kSize, bus_model};
  TwoWireInterface bus{{kBusWindow, 0x1000}, kBusLine};
  Sequencer scm{{kWindow, soc::Sequencer::kSize},
                {.parent = &bus,
                 .mode = Sequencer::kRecovering,
                 .done_line = kLines.done,
                 .threshold_line = kLines.threshold,
                 .error_line = kLines.error}};
  I2CSCMController controller{scm};
  HMXBusChannel channels[2] = {{.channel = 3, .bus_address = kAddress},
                               {.channel = 5, .bus_address = kAddress}};
  Memory chip;
  HMXRegisterPort port;
};

TEST_F(TwoWires, ReadsAndWritesValuesInTheOrderOfTheProcessor) {
  chip.registers = {{0x0F, 0x0117}, {0x10, 0x2233}};
  u16 values[2];
  EXPECT_EQ(HMX_register_read(port, 0x0F, std::as_writable_bytes(std::span(values))), IoStatus::ok);
  EXPECT_EQ(values[0], 0x0117);
  EXPECT_EQ(values[1], 0x2233);
  EXPECT_EQ(HMX_register_write(port, 0x05, bytes_of(u16{0xABCD})), IoStatus::ok);
  EXPECT_EQ(chip.registers[0x05], 0xABCDu);
}

TEST_F(TwoWires, SaysWhenNobodyAnswersAndGoesOnAfterwards) {
  chip.answers = false;
  u16 value = 1;
  EXPECT_EQ(HMX_register_read(port, 0, writable_bytes_of(value)), IoStatus::aborted);
  EXPECT_EQ(value, 0);
  EXPECT_EQ(channels[0].state->failures.of(KSQ_ST_CHANNEL_FAILED), 1);
  EXPECT_EQ(controller.events, 1u);

  chip.answers = true;
  chip.registers[0] = 0x1234;
  EXPECT_EQ(HMX_register_read(port, 0, writable_bytes_of(value)), IoStatus::ok);
  EXPECT_EQ(value, 0x1234);
}
}  // namespace

KSQ_status _ksq_vsyslog(u32, const char*, u32, const char*, std::va_list) { return KSQ_ST_OK; }
