#include "hub/audio/drivers/component_table.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/component.h"
#include "hub/audio/drivers/krov/connects.h"
#include "hub/audio/drivers/krov/processor.h"
#include "hub/audio/drivers/mca/fifo.h"
#include "hub/native/audio_registers.h"
#include "hub/native/interrupt_line.h"

IoStatus krov::enable_power(bool) { return IoStatus::ok; }

namespace {
struct Components : testing::Test {
  static void SetUpTestSuite() { ASSERT_EQ(start_components(), IoStatus::ok); }

  static Component& find(u32 id, u32 type) {
    Component* found = nullptr;
    EXPECT_EQ(Component::getComponent(id, type, found), IoStatus::ok) << std::hex << id << ' ' << type;
    return *found;
  }
  static void set_up(Component& component, Bytes configuration) {
    ASSERT_EQ(component.setConfig(configuration), IoStatus::ok);
    ASSERT_EQ(component.configure(), IoStatus::ok);
  }
};

TEST_F(Components, AreFoundByName) {
  for (const auto& [id, type] : std::initializer_list<std::pair<u32, u32>>{{'krov', 'clk '},
                                                                           {'krov', 'pmgr'},
                                                                           {'dvm1', 'cdiv'},
                                                                           {'lrf9', 'lerf'},
                                                                           {'lt11', 'letf'},
                                                                           {'fi1b', 'rfif'},
                                                                           {'mc1b', 'rser'},
                                                                           {'lc5b', 'tser'},
                                                                           {'rm10', 'lmca'},
                                                                           {'tpc1', 'lpdm'}})
    EXPECT_EQ(find(id, type).id(), id);
  EXPECT_TRUE(find('xi0 ', 'osc ').isEnabled());
}

TEST_F(Components, AClockHasOtherUsers) {
  using enum Block;
  Component& clock = find('mck0', 'clk ');
  for (const ClockChoice& wrong : {ClockChoice{mck0, plla, 20'000'000}, {mck1, plla, 24'000'000}})
    EXPECT_EQ(clock.setConfig(bytes_of(wrong)), IoStatus::bad_argument);
  set_up(clock, bytes_of(ClockChoice{mck0, xi0, 24'000'000}));
  EXPECT_EQ(getSource(mck0), xi0);

  const auto runs = [] { return registers[{AudioWindow::power_manager, record_of(mck0).offset}] >> 31; };
  for (const bool on : {true, true, false}) EXPECT_EQ(clock.enable(on), IoStatus::ok);
  EXPECT_TRUE(clock.isEnabled());
  EXPECT_EQ(enable(mck0, true), IoStatus::ok);
  EXPECT_EQ(clock.enable(false), IoStatus::ok);
  EXPECT_FALSE(clock.isEnabled());
  EXPECT_TRUE(runs());
  EXPECT_EQ(enable(mck0, false), IoStatus::ok);
  EXPECT_FALSE(runs());
}

TEST_F(Components, AFifoTakesItsConfiguration) {
  set_up(find('ltf3', 'letf'), bytes_of(mca::FifoConfiguration{2, 16, 0, true}));
  set_up(find('lrf3', 'lerf'), bytes_of(mca::FifoConfiguration{4, 0, 0, true}));
  EXPECT_EQ(registers[std::pair(AudioWindow::krov_fifos, 0xC000u)], 1u << 31 | 2 << 13 | 1 << 5 | 16);
  EXPECT_EQ(find('ltf3', 'letf').reset(), IoStatus::ok);
}

TEST_F(Components, SerialUnitsAndConnectsNeedAConfiguration) {
  const mca::FrameGenerator frames{
      .generator = 'syn0', .source = 'ckg0', .flags = {1, 1}, .phases = {1, 249}};
  const mca::Stream stream{nullptr, nullptr, &frames, {}};
  const mca::SerialUnit unit{.unit = 'lc1a', .transmits = true, .pins = 1, .bits = 24, .channels = 3};
  const SerialUnitChoice choice{&stream, &unit};
  const krov::Connect connect{krov::Connect::serial, true, 1, 13, 0};
  EXPECT_EQ(find('lc1a', 'rser').setConfig(bytes_of(choice)), IoStatus::bad_argument);
  EXPECT_EQ(find('tmc0', 'lmca').setConfig(bytes_of(connect)), IoStatus::bad_argument);

  const struct {
    Component& component;
    Bytes configuration;
    AudioWindow window;
    u32 offset, enabled;
  } cases[] = {
      {find('lc1a', 'tser'), bytes_of(choice), AudioWindow::krov_serial, 0xB00, 1},
      {find('tmc1', 'lmca'), bytes_of(connect), AudioWindow::krov_wrapper, 0x37C, 1 << 17},
  };
  for (const auto& [component, configuration, window, offset, enabled] : cases) {
    EXPECT_EQ(component.enable(true), IoStatus::unsupported);
    set_up(component, configuration);
    EXPECT_EQ(component.enable(true), IoStatus::ok);
    EXPECT_EQ((registers[{window, offset}]), enabled);
    EXPECT_EQ(component.enable(false), IoStatus::ok);
    EXPECT_EQ((registers[{window, offset}]), 0u);
  }
}
}  // namespace
