#include "hub/audio/drivers/clocks.h"

#include <gtest/gtest.h>

#include "hub/native/audio_registers.h"

namespace {
using enum ClockBlockId;
constexpr u32 kPowered = 15, kClocked = 4;

u32 level(ClockBlockId domain) {
  return registers[{AudioRegisterWindow::power_manager, clock_block_descriptor(domain).offset}] & 0xF;
}

TEST(Clocks, EnablingADomainsClockDoesNotPowerTheDomain) {
  ClockBlock& domain = clock_block(krov);
  ASSERT_EQ(domain.clockEnable(true), IoStatus::ok);
  EXPECT_EQ(level(krov), kClocked);
  EXPECT_EQ(level(ashm), kPowered) << "its parent";
  ASSERT_EQ(enable(krov, true), IoStatus::ok);
  EXPECT_EQ(level(krov), kPowered);
  ASSERT_EQ(enable(krov, false), IoStatus::ok);
  EXPECT_EQ(level(krov), kClocked);

  ASSERT_EQ(enable(krov, true), IoStatus::ok);
  ASSERT_EQ(domain.clockEnable(false), IoStatus::ok);
  EXPECT_EQ(level(krov), kPowered);
  EXPECT_TRUE(domain.isClockOn());
  ASSERT_EQ(enable(krov, false), IoStatus::ok);
  for (const ClockBlockId off : {krov, ashm, afab}) EXPECT_EQ(level(off), 0u);
  EXPECT_EQ(domain.clockEnable(false), IoStatus::underrun);
}

TEST(Clocks, PowerDomainIsOnDuringItsReset) {
  ASSERT_EQ(clock_block(mca1).reset(), IoStatus::ok);
  for (const ClockBlockId domain : {mca1, ashm, afab}) EXPECT_EQ(level(domain), 0u);
  ASSERT_EQ(enable(mca1, true), IoStatus::ok);
  ASSERT_EQ(clock_block(mca1).reset(), IoStatus::ok);
  EXPECT_EQ(registers[std::pair(AudioRegisterWindow::power_manager, clock_block_descriptor(mca1).offset)],
            0xFFu);
  ASSERT_EQ(enable(mca1, false), IoStatus::ok);
  stuck = clock_block_descriptor(mca1).offset;
  EXPECT_EQ(clock_block(mca1).reset(), IoStatus::timed_out);
  stuck = 0;
  for (const ClockBlockId domain : {mca1, ashm, afab}) EXPECT_EQ(level(domain), 0u);
}

TEST(Clocks, AcceptOnlyAchievableFrequencies) {
  constexpr IoStatus kWrong = IoStatus::bad_argument;
  const struct {
    ClockSetup setup;
    IoStatus status;
    u32 frequency = 0;
  } cases[] = {
      {{mck0, plla, 24'000'000}, IoStatus::ok, 24'000'000},
      {{mck0, plla, 20'000'000}, kWrong},
      {{mck0, plla}, kWrong},
      {{mck0, pllf, 12'000'000}, IoStatus::ok, 12'000'000},
      {{pre0, xi0}, IoStatus::ok, 24'000'000},
      {{dvn0, pre0, 960'000}, IoStatus::ok, 960'000},
      {{dvn0, pre0, 1}, kWrong},
      {{dvn0, pre0, 30'000'000}, kWrong},
      {{dvn0, xi0, 960'000}, kWrong},
  };
  for (const auto& [setup, status, frequency] : cases) {
    EXPECT_EQ(configure(setup), status) << setup.setting.frequency;
    if (status != IoStatus::ok) continue;
    u32 now = 0;
    ClockBlockId source = none;
    EXPECT_EQ(clock_block(setup.clock).getFrequency(now), IoStatus::ok);
    EXPECT_EQ(now, frequency);
    EXPECT_EQ(clock_block(setup.clock).getSource(source), IoStatus::ok);
    EXPECT_EQ(source, setup.setting.source);
  }
  ClockBlockId source = none;
  EXPECT_EQ(clock_block(xi0).getSource(source), IoStatus::no_device);
  u32 stopped = 0;
  EXPECT_EQ(clock_block(dvm1).getFrequency(stopped), IoStatus::unsupported);
}
}  // namespace
