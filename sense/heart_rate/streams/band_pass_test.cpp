#include "sense/heart_rate/streams/band_pass.h"

#include <gtest/gtest.h>

#include <memory>

#include "sense/heart_rate/native/pulse.h"

namespace {
// Returns how often the pulse rises through its mean during the given time.
u32 beats(u32 rate, float strength, u32 seconds, float beats_per_minute) {
  SimulatedPulse pulse;
  pulse.beats_per_minute = beats_per_minute;
  const auto stream = std::make_unique<BandPassStream>(rate);
  BandPassBlock block;
  u32 rises = 0, blocks = 0;
  s32 last = 0;
  for (u32 i = 0; i < (seconds + 5) * rate; ++i) {
    const float light = strength * pulse.reflected_light_share_after(1. / rate);
    if (!stream->add({{light, 2 * light}, {1, 2, static_cast<s32>(i)}}, i, 0x80000, &block)) continue;
    EXPECT_EQ(block.count, 32);
    EXPECT_EQ((+block.rows[0].flags & BandPassBlock::kFirstSampleRow) != 0, blocks == 0);
    EXPECT_EQ(+block.rows[31].flags, 0x80000u);
    EXPECT_EQ(+block.rows[31].motion[2], static_cast<s32>(i));
    if (++blocks <= 5) continue;
    for (const auto& row : block.rows) {
      rises += last < 0 && row.pulse >= 0;
      last = row.pulse;
      EXPECT_LT(std::abs(+row.pulse), 4 << 20);
    }
  }
  return rises;
}
}  // namespace

TEST(BandPassStream, ExtractsThePulseAtAllRatesAndIntensities) {
  for (const u32 rate : {64, 128, 256})
    for (const float strength : {10.f, 1000.f})
      for (const float beats_per_minute : {60.f, 120.f}) {
        EXPECT_NEAR(beats(rate, strength, 30, beats_per_minute), beats_per_minute / 2, 1.01)
            << rate << ' ' << strength;
      }
}

TEST(BandPassStream, NormalisesThePulseByItsFirstThreeValues) {
  SimulatedPulse pulse;
  const auto stream = std::make_unique<BandPassStream>(64);
  BandPassBlock block;
  for (bool is_complete = false; !is_complete;) {
    const float light = 1000 * pulse.reflected_light_share_after(1. / 64);
    is_complete = stream->add({{light, 2 * light}, {}}, 0, 0, &block);
  }
  EXPECT_NEAR(std::abs(+block.rows[2].pulse), 1 << 20, 1000);
}
