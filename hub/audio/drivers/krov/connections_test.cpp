#include "hub/audio/drivers/krov/connections.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/clocks.h"
#include "hub/audio/drivers/krov/composite.h"
#include "hub/native/audio_registers.h"
#include "hub/native/interrupt_line.h"

namespace {
using krov::FifoConnection, krov::FifoEvents, krov::FrameSource;

u32& wrapper(u32 offset) { return registers[{AudioRegisterWindow::krov_wrapper, offset}]; }
u32 krov_power() {
  return registers[{AudioRegisterWindow::power_manager, clock_block_descriptor(ClockBlockId::krov).offset}] &
         0xF;
}

TEST(KrovConnections, SelectTheFrameSourceOfEachFifo) {
  const struct {
    FifoConnection& connection;
    FrameSource source;
    u32 expected;
  } cases[] = {
      {krov::serial_receivers[3], {5, 1}, 3}, {krov::serial_senders[2], {12, 0}, 20},
      {krov::pdm_receivers[5], {14, 1}, 17},  {krov::pdm_receivers[4], {15, 0, 1}, 31},
      {krov::pdm_senders[1], {16, 2}, 33},
  };
  for (const auto& [connection, source, expected] : cases) {
    ASSERT_EQ(connection.setConfig(bytes_of(source)), IoStatus::ok);
    EXPECT_EQ(connection.configure(), IoStatus::not_running) << "it has no power";
    ASSERT_EQ(connection.powerEnable(true), IoStatus::ok);
    EXPECT_EQ(connection.enable(true), IoStatus::unsupported) << "nor frames";
    EXPECT_EQ(connection.primeFIFO(), IoStatus::not_running);
    ASSERT_EQ(connection.configure(), IoStatus::ok);
    ASSERT_EQ(connection.enable(true), IoStatus::ok);
    EXPECT_EQ(wrapper(0x120 + 4 * source.frame_generator), expected);
  }
  EXPECT_EQ(wrapper(0x37C), 1u << 3 | 1 << 18);
  EXPECT_EQ(wrapper(0x380), 1u << 2 | 1 << 16);
  EXPECT_EQ(krov_power(), 15u);
  EXPECT_EQ(line_users, 5);
  EXPECT_EQ(wrapper(0x2D4 + 4 * 3), 0xCu) << "both of its events are heard";

  wrapper(0x308 + 4 * 5) = 2;
  EXPECT_EQ(krov::pdm_receivers[5].consume(FifoEvents::all_events), FifoEvents::underflow);
  wrapper(0x2A4 + 4 * 3) = 4;
  EXPECT_EQ(krov::serial_receivers[3].consume(FifoEvents::all_events), FifoEvents::overflow);

  ASSERT_EQ(krov::pdm_receivers[5].enable(false), IoStatus::ok);
  EXPECT_EQ(wrapper(0x380), 1u << 2 | 1 << 16) << "its neighbour goes on";
  ASSERT_EQ(krov::pdm_receivers[5].enable(true), IoStatus::ok);
  for (const auto& configuration : cases) {
    EXPECT_EQ(configuration.connection.enable(false), IoStatus::ok);
    EXPECT_EQ(configuration.connection.clearConfig(), IoStatus::ok);
    EXPECT_EQ(configuration.connection.powerEnable(false), IoStatus::ok);
  }
  EXPECT_EQ(wrapper(0x37C) | wrapper(0x380) | wrapper(0x2D4 + 4 * 3), 0u);
  EXPECT_EQ(krov_power(), 0u);
  EXPECT_EQ(line_users, 0);
}

TEST(KrovConnections, RefuseInvalidFrameSources) {
  for (const FrameSource& wrong : {FrameSource{0, 2}, {20, 0}})
    EXPECT_EQ(krov::serial_senders[0].setConfig(bytes_of(wrong)), IoStatus::bad_argument);
  EXPECT_EQ(krov::pdm_receivers[0].setConfig(bytes_of(FrameSource{0, 4})), IoStatus::bad_argument);
}

// This chip has no pulse generator, but other chips may have one.
TEST(KrovConnections, CanTakeFramesFromAPulseGenerator) {
  struct Generator final : ConfiguredComponent<std::array<u8, 3>> {
    Generator() : ConfiguredComponent('mux0', 'lfmx') {}
    const std::array<u8, 3>& settings() const { return settings_; }
  };
  constexpr u32 kWidth = 0xF0'00F4 + 4 * 3;
  static Generator generator;
  FifoConnection& connection = krov::pdm_receivers[3];
  const FrameSource pulses{.frame_generator = 2,
                           .mode = 3,
                           .starts_high = 1,
                           .pulse_width = 0x102,
                           .pulse_generator = 'mux0',
                           .pulse_setting = 7};
  EXPECT_EQ(connection.setConfig(bytes_of(pulses)), IoStatus::bad_argument);
  ASSERT_EQ(generator.init(), IoStatus::ok);
  ASSERT_EQ(connection.powerEnable(true), IoStatus::ok);
  ASSERT_EQ(connection.apply_or_clear_configuration(true, bytes_of(pulses)), IoStatus::ok);
  EXPECT_EQ(wrapper(0x120 + 4 * 2), 37u);
  EXPECT_EQ(wrapper(0x004), 1u << 24 | 1 << 15);
  EXPECT_EQ((registers[{AudioRegisterWindow::krov_memory, kWidth}]), 0x41u);
  EXPECT_EQ(generator.settings(), (std::array<u8, 3>{7, 2, 1}));
  EXPECT_TRUE(generator.isEnabled());
  ASSERT_EQ(connection.enable(true), IoStatus::ok);
  ASSERT_EQ(connection.enable(false), IoStatus::ok);
  EXPECT_FALSE(generator.isEnabled() || generator.isConfigSet());
  EXPECT_EQ((registers[{AudioRegisterWindow::krov_memory, kWidth}]), 0u);
  EXPECT_EQ(connection.clearConfig(), IoStatus::ok);
  EXPECT_EQ(connection.powerEnable(false), IoStatus::ok);
}

TEST(KrovConnections, CanBeEnabledAsAGroup) {
  constexpr u32 kConnects = 14;
  krov::CompositeConnection& composite = krov::composite;
  std::array<FrameSource, kConnects> sources{};
  const auto sources_of = [&](u64 count) {
    return krov::CompositeConnectionConfiguration{sources.data(), count};
  };
  EXPECT_EQ(composite.setConfig(bytes_of(sources_of(kConnects - 1))), IoStatus::bad_argument);
  EXPECT_EQ(composite.setConfig(bytes_of(u64{0})), IoStatus::bad_argument);
  ASSERT_EQ(composite.setConfig(bytes_of(krov::kAmplifierFifoConnectionConfig)), IoStatus::ok);
  EXPECT_EQ(composite.configure(), IoStatus::not_running);
  ASSERT_EQ(composite.powerEnable(true), IoStatus::ok);
  ASSERT_EQ(composite.configure(), IoStatus::ok);
  EXPECT_EQ(wrapper(0x120 + 4 * 11), 11u);
  EXPECT_EQ(wrapper(0x120 + 4 * 13), 19u);
  EXPECT_FALSE(composite.isConfigMatch(bytes_of(sources_of(kConnects))));
  std::copy_n(krov::kAmplifierFifoConnectionConfig.sources, kConnects, sources.begin());
  EXPECT_TRUE(composite.isConfigMatch(bytes_of(sources_of(kConnects)))) << "whereever they stand";

  ASSERT_EQ(krov::serial_senders[1].deConfigure(), IoStatus::ok);
  EXPECT_EQ(composite.enable(true), IoStatus::unsupported);
  EXPECT_EQ(wrapper(0x37C), 0u);
  EXPECT_EQ(line_users, 0);
  ASSERT_EQ(krov::serial_senders[1].configure(), IoStatus::ok);
  ASSERT_EQ(composite.enable(true), IoStatus::ok);
  EXPECT_EQ(wrapper(0x37C), 0x3'0FFFu);
  EXPECT_EQ(composite.primeFIFO(), IoStatus::ok);
  EXPECT_EQ(composite.enable(false), IoStatus::ok);
  EXPECT_EQ(composite.clearConfig(), IoStatus::ok);
  EXPECT_EQ(composite.powerEnable(false), IoStatus::ok);
  EXPECT_EQ(krov_power(), 0u);
}
}  // namespace
