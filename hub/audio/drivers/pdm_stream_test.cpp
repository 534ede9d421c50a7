#include "hub/audio/drivers/pdm_stream.h"

#include <gtest/gtest.h>

#include "hub/audio/drivers/gpio.h"
#include "hub/native/audio_registers.h"

// Mode of each pin
static std::map<u32, u32> modes;
constinit Gpio audio_gpio;
IoStatus Gpio::setMode(u32 pin, u32 mode) const {
  modes[pin] = mode;
  return IoStatus::ok;
}

namespace {
using enum AudioRegisterWindow;
constexpr u32 kClock[] = {960'000}, kReferenceAndClock[] = {24'000'000, 960'000};
constexpr DecimatorFilter kFilter{.ratios = {4, 4, 4}, .sample_bits = 24, .burst = 4};

struct PdmMicrophoneStream : testing::Test {
  PdmMicrophoneStream() {
    registers.clear();
    registers[{microphone, 0x14}] = 1 << 16;  // one channel
  }
  ~PdmMicrophoneStream() override { EXPECT_EQ(stream.enableClk(false), IoStatus::ok); }
  PDMStream stream;
};

TEST_F(PdmMicrophoneStream, RequiresItsStepsInOrder) {
  u32 ratio = 0;
  EXPECT_EQ(stream.enableClk(true), IoStatus::not_permitted);
  EXPECT_TRUE(modes.empty());
  EXPECT_EQ(stream.configClk(ClockBlockId::xi0, kReferenceAndClock), IoStatus::bad_argument);
  EXPECT_EQ(stream.configClk(ClockBlockId::plla, kClock), IoStatus::bad_argument);
  ASSERT_EQ(stream.configClk(ClockBlockId::plla, kReferenceAndClock), IoStatus::ok);
  for (int i = 0; i < 2; ++i) ASSERT_EQ(stream.enableClk(true), IoStatus::ok);
  EXPECT_EQ(modes, (std::map<u32, u32>{{41, 0x08}, {42, 0x08}}));

  EXPECT_EQ(stream.getDecimatorRatio(ratio), IoStatus::bad_argument);
  EXPECT_EQ(stream.enableData(true), IoStatus::not_permitted);
  EXPECT_EQ(stream.configData(2, kFilter, {}), IoStatus::bad_argument) << "there is no second one";
  ASSERT_EQ(stream.configData(1, kFilter, {}), IoStatus::ok);
  EXPECT_EQ(stream.getDecimatorRatio(ratio), IoStatus::ok);
  EXPECT_EQ(ratio, 64u);
  EXPECT_EQ((registers[{microphone, 0x08}]), 8u << 8);
  EXPECT_EQ((registers[{decimator, 0x14}]) & 0x3FF, 63u);
}

TEST_F(PdmMicrophoneStream, RefusesInvalidFilters) {
  const auto refuses = [this](auto change) {
    DecimatorFilter filter = kFilter;
    change(filter);
    return stream.configData(1, filter, {}) == IoStatus::bad_argument;
  };
  EXPECT_FALSE(refuses([](auto&) {}));
  EXPECT_TRUE(refuses([](auto& filter) { filter.ratios[1] = 0; }));
  EXPECT_TRUE(refuses([](auto& filter) { filter.ratios[2] = 64; }));
  EXPECT_TRUE(refuses([](auto& filter) { filter.lengths[0] = 128; }));
  EXPECT_TRUE(refuses([](auto& filter) { filter.coefficient_count = 122; }));
  EXPECT_TRUE(refuses([](auto& filter) { filter.burst = 3; }));
  EXPECT_TRUE(refuses([](auto& filter) { filter.sample_bits = 0; }));
}

TEST_F(PdmMicrophoneStream, PowersOffEvenIfItsClockDividerDoesNotRespond) {
  constexpr u32 kDivider = 0x3'980C, kOn = 1 << 19;
  const auto is_on = [](u32 domain) { return (registers[{power_manager, domain}] & 0xF) != 0; };
  ASSERT_EQ(stream.configClk(ClockBlockId::xi0, kClock), IoStatus::ok);
  ASSERT_EQ(stream.enableClk(true), IoStatus::ok);
  EXPECT_TRUE(is_on(0x8'8040) && is_on(0x8'8088));
  stuck = kDivider;
  EXPECT_EQ(stream.enableClk(false), IoStatus::timed_out);
  EXPECT_FALSE(is_on(0x8'8040) || is_on(0x8'8088));
  EXPECT_EQ(modes, (std::map<u32, u32>{{41, 0x0B}, {42, 0x0B}}));
  stuck = 0;
  EXPECT_EQ(stream.enableClk(false), IoStatus::ok);
  EXPECT_FALSE((registers[{power_manager, kDivider}]) & kOn);
}
}  // namespace
