#include "hub/audio/drivers/clocks.h"

#include <gtest/gtest.h>

#include "hub/native/audio_registers.h"

namespace {
using enum Block;
constexpr u32 kPowered = 15, kClocked = 4;

u32 level(Block domain) { return registers[{AudioWindow::power_manager, record_of(domain).offset}] & 0xF; }

TEST(Clocks, ADomainsClockRunsWithoutPower) {
  ASSERT_EQ(clockEnable(krov, true), IoStatus::ok);
  EXPECT_EQ(level(krov), kClocked);
  EXPECT_EQ(level(ashm), kPowered) << "its parent";
  ASSERT_EQ(enable(krov, true), IoStatus::ok);
  EXPECT_EQ(level(krov), kPowered);
  ASSERT_EQ(enable(krov, false), IoStatus::ok);
  EXPECT_EQ(level(krov), kClocked);

  ASSERT_EQ(enable(krov, true), IoStatus::ok);
  ASSERT_EQ(clockEnable(krov, false), IoStatus::ok);
  EXPECT_EQ(level(krov), kPowered);
  EXPECT_TRUE(isClockOn(krov));
  ASSERT_EQ(enable(krov, false), IoStatus::ok);
  for (const Block domain : {krov, ashm, afab}) EXPECT_EQ(level(domain), 0u);
  EXPECT_EQ(clockEnable(krov, false), IoStatus::underrun);
}

TEST(Clocks, ADomainHasPowerWhileItIsReset) {
  ASSERT_EQ(reset(mca1), IoStatus::ok);
  for (const Block domain : {mca1, ashm, afab}) EXPECT_EQ(level(domain), 0u);
  ASSERT_EQ(enable(mca1, true), IoStatus::ok);
  ASSERT_EQ(reset(mca1), IoStatus::ok);
  EXPECT_EQ(registers[std::pair(AudioWindow::power_manager, record_of(mca1).offset)], 0xFFu);
  ASSERT_EQ(enable(mca1, false), IoStatus::ok);
  stuck = record_of(mca1).offset;
  EXPECT_EQ(reset(mca1), IoStatus::timed_out);
  stuck = 0;
  for (const Block domain : {mca1, ashm, afab}) EXPECT_EQ(level(domain), 0u);
}

TEST(Clocks, RunAsFastAsTheirTableSays) {
  const struct {
    ClockChoice choice;
    IoStatus status;
    u32 frequency = 0;
  } cases[] = {
      {{mck0, plla, 24'000'000}, IoStatus::ok, 24'000'000}, {{mck0, plla, 20'000'000}, IoStatus::not_found},
      {{mck0, pllf, 12'000'000}, IoStatus::ok, 12'000'000}, {{pre0, xi0}, IoStatus::ok, 24'000'000},
      {{dvn0, pre0, 960'000}, IoStatus::ok, 960'000},       {{dvn0, pre0, 1}, IoStatus::unsupported},
      {{dvn0, pre0, 100'000'000}, IoStatus::unsupported},
  };
  for (const auto& [choice, status, frequency] : cases) {
    EXPECT_EQ(configure(choice), status) << choice.frequency;
    if (status != IoStatus::ok) continue;
    EXPECT_EQ(getFrequency(choice.clock), frequency);
    EXPECT_EQ(getSource(choice.clock), choice.source);
  }
  EXPECT_EQ(getSource(xi0), none);
}
}  // namespace
