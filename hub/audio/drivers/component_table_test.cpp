#include "hub/audio/drivers/component_table.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/krov/core.h"
#include "hub/audio/drivers/krov/firmware.h"
#include "hub/audio/drivers/mca/fifo.h"
#include "hub/audio/drivers/mca/serial_unit.h"
#include "hub/native/audio_registers.h"
#include "hub/native/interrupt_line.h"

IoStatus krov::load(Bytes, u64) { return IoStatus::ok; }

namespace {
struct AudioComponents : testing::Test {
  static void SetUpTestSuite() {
    static RunLoop run_loop;
    ASSERT_EQ(start_components(run_loop), IoStatus::ok);
  }

  static Component& find(u32 id, u32 type) {
    Component* found = nullptr;
    EXPECT_EQ(Component::getComponent(id, type, found), IoStatus::ok) << std::hex << id << ' ' << type;
    return *found;
  }
};

TEST_F(AudioComponents, AreFoundByName) {
  EXPECT_TRUE(find('xi0 ', 'osc ').isEnabled());
  EXPECT_EQ(&find('mc1b', 'rser'), &mca::serial_units[3].receiver);
  EXPECT_EQ(&find('mc1b', 'tser'), &mca::serial_units[3].sender);
  EXPECT_EQ(&find('dtdp', 'lecp'), &krov::control_ports[4]) << "the last one";
}

// The control port is switched by a register in the firmware's memory, which is only accessible while the firmware
// runs.
TEST_F(AudioComponents, ControlPortRequiresARunningAudioProcessor) {
  constexpr u32 kPort = 0xF0'1000 + 8 * 98;
  Component& port = find('hpcp', 'lecp');
  EXPECT_EQ(port.enable(true), IoStatus::not_running);
  ASSERT_EQ(port.powerEnable(true), IoStatus::ok);
  EXPECT_TRUE(krov::core.isEnabled());
  EXPECT_EQ(krov::core.loadFirmware(std::array<std::byte, 4>{}), IoStatus::not_ready) << "no room for it";
  ASSERT_EQ(krov::core.setMaxHeapSize(100), IoStatus::ok);
  ASSERT_EQ(krov::core.loadFirmware(std::array<std::byte, 4>{}), IoStatus::ok);
  u32& word = registers[{AudioRegisterWindow::krov_memory, kPort}];
  word = 6;
  ASSERT_EQ(port.enable(true), IoStatus::ok);
  EXPECT_EQ(word, 7u);
  ASSERT_EQ(port.enable(false), IoStatus::ok);
  EXPECT_EQ(word, 6u);

  const std::array<u32, 3> words{1, 2, 3};
  const struct {
    u64 offset, size;
    IoStatus status;
  } writes[] = {{0x8, 8, IoStatus::ok},           {0x8, 6, IoStatus::bad_argument},
                {0x8, 0, IoStatus::bad_argument}, {0x0, 4, IoStatus::bad_argument},
                {0xFF'FFFC, 4, IoStatus::ok},     {0xFF'FFFC, 8, IoStatus::bad_argument}};
  for (const auto& [offset, size, status] : writes)
    EXPECT_EQ(krov::core.writeRegister(offset, bytes_of(words).first(size)), status) << offset << ' ' << size;
  std::array<u32, 3> read{};
  EXPECT_EQ(krov::core.readRegister(0x8, writable_bytes_of(read)), IoStatus::ok);
  EXPECT_EQ(read, (std::array<u32, 3>{1, 2, 0})) << "no more was written";

  ASSERT_EQ(port.powerEnable(false), IoStatus::ok);
  EXPECT_EQ(port.enable(true), IoStatus::not_running);
}

TEST_F(AudioComponents, ClockKeepsRunningForOtherUsers) {
  using enum ClockBlockId;
  Component& clock = find('mck0', 'clk ');
  const auto runs = [] {
    return registers[{AudioRegisterWindow::power_manager, clock_block_descriptor(mck0).offset}] >> 31;
  };
  ASSERT_EQ(clock.configure_and_enable(true, bytes_of(ClockBlockSetting{xi0, 24'000'000})), IoStatus::ok);
  EXPECT_EQ(clock.configure_and_enable(true, bytes_of(ClockBlockSetting{plla, 24'000'000})),
            IoStatus::bad_argument);
  ASSERT_EQ(enable(mck0, true), IoStatus::ok);
  EXPECT_EQ(clock.configure_and_enable(false, {}), IoStatus::ok);
  EXPECT_TRUE(clock.isConfigured() && runs());
  EXPECT_EQ(clock.configure_and_enable(false, {}), IoStatus::ok);
  EXPECT_FALSE(clock.isConfigSet() || runs());
}

TEST_F(AudioComponents, FifoWritesItsConfigurationToTheHardware) {
  ASSERT_EQ(find('ltf3', 'letf')
                .apply_or_clear_configuration(true, bytes_of(mca::FifoConfiguration{2, 16, 0, true})),
            IoStatus::ok);
  ASSERT_EQ(find('lrf3', 'lerf')
                .apply_or_clear_configuration(true, bytes_of(mca::FifoConfiguration{4, 0, 0, true})),
            IoStatus::ok);
  EXPECT_EQ(registers[std::pair(AudioRegisterWindow::krov_fifos, 0xC000u)], 1u << 31 | 2 << 13 | 1 << 5 | 16);
  EXPECT_EQ(find('ltf3', 'letf').reset(), IoStatus::ok);
  EXPECT_EQ(find('ltf3', 'letf').setConfig(bytes_of(u32{3})), IoStatus::bad_argument);
}
}  // namespace
