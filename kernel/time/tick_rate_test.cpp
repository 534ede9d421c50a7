#include "kernel/time/tick_rate.h"

#include <gtest/gtest.h>

TEST(TickRate, RoundsDownUnlessRoundingUpIsRequested) {
  struct Case {
    u32 frequency;
    u64 ticks, microseconds, microseconds_up;
  };
  for (const Case& c :
       {Case{24'000'000, 0, 0, 0},
        {24'000'000, 23, 0, 1},
        {24'000'000, 24, 1, 1},
        {24'000'000, 25, 1, 2},
        {24'000'000, 24'000'000ull * 86'400 * 36'500 - 1, 86'400'000'000ull * 36'500 - 1,
         86'400'000'000ull * 36'500},  // a century
        {1'000'000, 77, 77, 77},
        {24'500'000, 49, 2, 2},
        {24'500'000, 50, 2, 3},
        {24'500'000, 24'500'000ull * 86'400 * 36'500, 86'400'000'000ull * 36'500, 86'400'000'000ull * 36'500},
        {32'768, 1, 30, 31},
        {32'768, 32'768, 1'000'000, 1'000'000}}) {
    const TickRate rate(c.frequency);
    EXPECT_EQ(rate.to_microseconds(c.ticks), c.microseconds) << c.frequency << " Hz, " << c.ticks;
    EXPECT_EQ(rate.to_microseconds_rounded_up(c.ticks), c.microseconds_up)
        << c.frequency << " Hz, " << c.ticks;
  }

  EXPECT_EQ(TickRate(24'000'000).to_ticks(3), 72u);
  EXPECT_EQ(TickRate(24'500'000).to_ticks(1), 24u);
  EXPECT_EQ(TickRate(24'500'000).to_ticks_rounded_up(1), 25u);
  EXPECT_EQ(TickRate(24'500'000).to_ticks_rounded_up(2), 49u);
  EXPECT_EQ(TickRate(32'768).to_ticks_rounded_up(30), 1u);
}

TEST(TickRate, ReturnsZeroTicksPerMicrosecondIfNotAWholeNumber) {
  EXPECT_EQ(TickRate(24'000'000).ticks_per_microsecond(), 24u);
  EXPECT_EQ(TickRate(24'500'000).ticks_per_microsecond(), 0u);
  EXPECT_EQ(TickRate().to_microseconds(1000), 0u) << "before the clock has started";
}
