#include "hub/buses/register_port.h"

#include <gtest/gtest.h>

#include "hub/buses/periodic_interrupt.h"
#include "hub/buses/sequencer/i2c_scm_controller.h"
#include "hub/buses/sequencer/spi_scm_controller.h"
#include "hub/native/framework.h"
#include "kernel/devices/KSQ_device_methods.h"
#include "kernel/drivers/scm/two_wire_interface.h"
#include "kernel/native/chip.h"
#include "kernel/native/processor.h"
#include "kernel/native/registers.h"
#include "kernel/native/stopped.h"
#include "soc/chip_with_fifo.h"
#include "soc/command_bus.h"
#include "soc/sequencer.h"

namespace {
using Item = HMXSequenceItem;
constexpr u64 kWindow = 0x1000'0000, kBusWindow = 0x2000'0000;
constexpr soc::Sequencer::InterruptLines kLines{0x1'0019, 0x1'001B, 0x1'001D};
constexpr u32 kBusLine = 0x1'0020, kAddress = 0x48;
constexpr u16 kAccess = 3, kStream = 5;

// A chip whose registers store the written values, with a FIFO at 0x20 that is filled with a counter.
struct Clock : soc::ChipWithFifo {
  Clock(soc::ChipInterface& chip, const soc::RegisterLayout& layout) : ChipWithFifo(chip, layout, 64) {}
  u32 read_register(u32 number) override { return number == kFifo ? pop_value() : registers[number]; }
  void write_register(u32 number, u32 value) override { registers[number] = value; }
  u32 next_register(u32 number) const override { return number == kFifo ? kFifo : number + 1; }
  std::vector<u32> measure(soc::Time) override { return {++samples}; }

  using ChipWithFifo::flush, ChipWithFifo::set_sample_period, ChipWithFifo::set_watermark;
  static constexpr u32 kFifo = 0x20;
  std::map<u32, u32> registers;
  u32 samples = 0;
};

struct I2CPort : testing::Test {
  I2CPort() {
    native_start_services();
    model.connect(bus_model);
    wires.connect(kAddress, chip);
    chip.data_ready = [this](bool level) { model.set_trigger(kStream, level); };
    ignore(_ksq_dev_control(&bus, KSQ_DEV_INIT));
    EXPECT_EQ(_ksq_dev_control(&scm, KSQ_DEV_INIT), KSQ_ST_OK);
  }
  ~I2CPort() {
    for (HMXBusChannel& channel : channels) delete channel.state;
    for (u32 i = 0; i < scm.channels; ++i) free(scm.table[i]);
    free(scm.table);
  }

  NativeChip board;
  soc::TwoWireBus wires;
  soc::CommandBus bus_model{board, wires, kBusLine};
  soc::Sequencer model{board, kLines, &bus_model};
  NativeRegisterWindow window{kWindow, soc::Sequencer::kRegisterWindowSize, model},
      bus_window{kBusWindow, soc::CommandBus::kRegisterWindowSize, bus_model};
  TwoWireInterface bus{{kBusWindow, 0x1000}, kBusLine};
  Sequencer scm{{kWindow, soc::Sequencer::kRegisterWindowSize},
                {.parent = &bus,
                 .mode = Sequencer::kNotifiesParent,
                 .done_line = kLines.done,
                 .threshold_line = kLines.threshold,
                 .error_line = kLines.error}};
  I2CSCMController controller{scm};
  HMXBusChannel channels[2] = {{.channel = kAccess, .bus_address = kAddress},
                               {.channel = kStream, .bus_address = kAddress}};
  Clock chip{board, {.value_bytes = 2, .big_endian = true}};
  HMXRegisterPort port{controller, channels, {.value_bytes = 2, .big_endian = true}};
};

TEST_F(I2CPort, ConvertsValuesToTheProcessorsByteOrder) {
  chip.registers = {{0x0F, 0x0117}, {0x10, 0x2233}};
  u16 values[2];
  EXPECT_EQ(HMX_register_read(port, 0x0F, std::as_writable_bytes(std::span(values))), IoStatus::ok);
  EXPECT_EQ(values[0], 0x0117);
  EXPECT_EQ(values[1], 0x2233);
  EXPECT_EQ(HMX_register_write(port, 0x05, bytes_of(u16{0xABCD})), IoStatus::ok);
  EXPECT_EQ(chip.registers[0x05], 0xABCDu);
}

TEST_F(I2CPort, ReportsAMissingChipAndContinuesAfterwards) {
  chip.answers = false;
  u16 value = 1;
  EXPECT_EQ(HMX_register_read(port, 0, writable_bytes_of(value)), IoStatus::aborted);
  EXPECT_EQ(value, 0);
  EXPECT_EQ(channels[0].state->failures.of(KSQ_ST_CHANNEL_FAILED), 2) << "two attempts";
  EXPECT_EQ(controller.events, 2u);

  chip.answers = true;
  chip.registers = {{0, 0x1234}, {3, 0x5678}};
  std::array<u16, 4> values{};
  EXPECT_EQ(HMX_register_read(port, 0, writable_bytes_of(values)), IoStatus::ok);
  EXPECT_EQ(values, (std::array<u16, 4>{0x1234, 0, 0, 0x5678}));
}

TEST_F(I2CPort, RepeatsATransferThatWasDisturbed) {
  chip.registers = {{0, 0x1234}};
  for (u32 lost = 1; lost <= 3; ++lost) {
    chip.lost_acknowledgements = {lost, 1};
    u16 value = 0;
    EXPECT_EQ(HMX_register_read(port, 0, writable_bytes_of(value)), IoStatus::ok);
    EXPECT_EQ(value, 0x1234) << lost;
  }
}

// A chip that adds a value to its FIFO every two milliseconds. The FIFO is read when it contains four values.
struct I2CStream : I2CPort {
  static constexpr u32 kValues = 4;
  static constexpr soc::Time kPeriod = 2 * soc::kMillisecond;

  I2CStream() {
    run_loop.init("stream", nullptr, 65536, 10);
    fifo.init<&I2CStream::drain>(this);
    fifo.attach(run_loop, port);
    chip.set_watermark(kValues);
    chip.set_sample_period(kPeriod);
    fifo.arm(kRead);
  }
  bool drain() {
    u64 time;
    for (std::array<u16, kValues> frame; fifo.pop_frame(std::as_writable_bytes(std::span(frame)), time);) {
      values.insert(values.end(), frame.begin(), frame.end());
      times.push_back(time);
    }
    return true;
  }

  static constexpr Item kRead[] = {set_read_address(Clock::kFifo), read_bytes(2 * kValues)};
  RunLoop run_loop;
  IOPeriodicIntr fifo;
  std::vector<u32> values;
  std::vector<u64> times;
};

TEST_F(I2CStream, FramesHaveTheTimeOfTheirTrigger) {
  board.run_for(3 * kValues * kPeriod + soc::kMillisecond);
  EXPECT_EQ(values, (std::vector<u32>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
  ASSERT_EQ(times.size(), 3u);
  EXPECT_EQ(times[1] - times[0], 8000u);
}

TEST_F(I2CStream, ContinuesAfterTheChipWasMissing) {
  board.run_for(kValues * kPeriod + soc::kMillisecond);
  chip.answers = false;
  board.run_for(kValues * kPeriod);
  EXPECT_EQ(channels[1].state->failures.all(), 1);
  chip.answers = true;
  chip.flush();
  board.run_for(kValues * kPeriod + soc::kMillisecond);
  EXPECT_EQ(values.size(), 2 * kValues);
}

TEST_F(I2CStream, StopsWhenItIsDisarmed) {
  board.run_for(kValues * kPeriod + soc::kMillisecond);
  fifo.disarm();
  board.run_for(3 * kValues * kPeriod);
  EXPECT_EQ(values.size(), kValues);
  EXPECT_EQ(model.statistics[kStream].runs, 1u);
}

// Tests how sequences are encoded as program words.
constexpr u16 kThree[] = {0x1122, 0x3344, 0x5566};
struct Encoding {
  const char* name;
  HMXRegisterPortConfig port;
  std::vector<Item> sequence;
  std::vector<u32> words;
};
void PrintTo(const Encoding& encoding, std::ostream* out) { *out << encoding.name; }

class TwoWireEncoding : public testing::TestWithParam<Encoding> {};
TEST_P(TwoWireEncoding, MatchesTheFormatOfTheBus) {
  const auto& [name, configuration, sequence, expected] = GetParam();
  Sequencer none({}, {});
  I2CSCMController controller(none);
  HMXBusChannel channel{.channel = 0, .bus_address = 0x40};
  HMXRegisterPort port(controller, {&channel, 1}, configuration);
  channel.owner = &port;
  std::vector<u32> words(controller.programWordCount(channel, sequence));
  controller.encodeProgram(channel, sequence, words);
  EXPECT_EQ(words, expected);
}
const Item kWriteThree = write_bytes(std::as_bytes(std::span(kThree)));
INSTANTIATE_TEST_SUITE_P(
    Sequences, TwoWireEncoding,
    testing::Values(
        Encoding{"read", {}, {set_read_address(0x12), read_bytes(3)}, {0x180, 0x12, 0x181, 0x603}},
        Encoding{"two reads in a row", {}, {read_bytes(1), read_bytes(2)}, {0x181, 0x401, 0x602}},
        Encoding{"a read after a read of another register",
                 {},
                 {set_read_address(1), read_bytes(1), set_read_address(2), read_bytes(1)},
                 {0x180, 1, 0x181, 0x601, 0x180, 2, 0x181, 0x601}},
        Encoding{"address alone", {}, {set_write_address(0x12)}, {0x180, 0x212}},
        Encoding{"long address, little endian",
                 {.address_bytes = 2},
                 {set_write_address(0x1234)},
                 {0x180, 0x34, 0x212}},
        Encoding{"long address, big endian",
                 {.address_bytes = 2, .big_endian = true},
                 {set_write_address(0x1234)},
                 {0x180, 0x12, 0x234}},
        Encoding{"values, little endian",
                 {.value_bytes = 2},
                 {set_write_address(1), kWriteThree},
                 {0x180, 1, 0x22, 0x11, 0x44, 0x33, 0x66, 0x255}},
        Encoding{"values, big endian",
                 {.value_bytes = 2, .big_endian = true},
                 {set_write_address(1), kWriteThree},
                 {0x180, 1, 0x11, 0x22, 0x33, 0x44, 0x55, 0x266}},
        Encoding{"marked addresses",
                 {.write_bits = 0x40, .write_mask = 0x0F, .read_bits = 0x80},
                 {set_write_address(0x12), set_read_address(0x12)},
                 {0x180, 0x242, 0x180, 0x292}}));

class SpiTest : public testing::Test {
 protected:
  HMXBusChannel make(const HMXBusSetup& setup) {
    HMXBusChannel channel{.channel = 1, .bus_address = 4, .bus_setup = setup};
    controller.attachChannel(channel);
    return channel;
  }
  Sequencer none{{}, {}};
  SPISCMController controller{none};
};

TEST_F(SpiTest, EncodesBusTransfersAndDecodesReceivedWords) {
  HMXBusChannel channel = make({});
  HMXRegisterPort port(controller, {&channel, 1},
                       {.address_bytes = 2, .value_bytes = 2, .read_bits = 0x8000});
  channel.owner = &port;
  channel.state->transmit_unit = channel.state->receive_unit = 2;
  const Item sequence[] = {set_read_address(0x1E), read_bytes(2), set_write_address(0x20), kWriteThree,
                           read_bytes(4)};
  std::vector<u32> words(controller.programWordCount(channel, sequence));
  controller.encodeProgram(channel, sequence, words);
  EXPECT_EQ(words, (std::vector<u32>{0x801E, ~0u, 0x20, 0x1122, 0x3344, 0x5566, ~0u, ~0u}));

  const u32 received[] = {0, 0xA1A2, 0, 0, 0, 0, 0xB1B2, 0xC1C2};
  std::array<u16, 3> result;
  controller.decodeResults(channel, sequence, received, std::as_writable_bytes(std::span(result)));
  EXPECT_EQ(result, (std::array<u16, 3>{0xA1A2, 0xB1B2, 0xC1C2}));

  const Item fifo[] = {read_bytes(22)};
  const u32 entries[] = {0x10001, 2, 0xFFFF0003, 4, 5, 6, 7, 0x80008, 9, 10, 0x7000B};
  std::array<u16, 12> read{};
  controller.decodeResults(channel, fifo, entries, std::as_writable_bytes(std::span(read)));
  EXPECT_EQ(read, (std::array<u16, 12>{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 0}));
  delete channel.state;
}

TEST_F(SpiTest, RefusesUnsupportedClocksAndModes) {
  for (const auto& [setup, text] : {std::pair(HMXBusSetup{0, 0, 8, 0}, "Invalid spi frequency"),
                                    std::pair(HMXBusSetup{8'000'000, 4, 8, 0}, "Invalid spi mode")}) {
    HMXBusChannel channel = make(setup);
    try {
      controller.configureBus(channel, &setup);
      ADD_FAILURE() << "does not stop";
    } catch (const Stopped& stopped) {
      EXPECT_STREQ(stopped.what(), text);
    }
    delete channel.state;
  }
}

TEST(FailureCounts, StopAt255InsteadOfReturningToZero) {
  FailureCounts counts;
  for (const KSQ_status status : FailureCounts::kCountedStatuses) counts.count(status);
  counts.count(KSQ_ST_NO_KEY);
  EXPECT_EQ(counts.all(), 11);
  for (const KSQ_status status : FailureCounts::kCountedStatuses) EXPECT_EQ(counts.of(status), 1);
  for (int i = 0; i < 300; ++i) counts.count(KSQ_ST_BUSY);
  EXPECT_EQ(counts.of(KSQ_ST_BUSY), 255);
}
}  // namespace
