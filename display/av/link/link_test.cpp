/*
 * Checks the rate calculations and the field comparison of links against fixed numbers. The tests
 * start from a progressive 1920x1080 timing whose rates come from `computeTimingRates` itself, so
 * that its clock, totals and rates agree. They then change a few values and check what the
 * functions make of them.
 */
#include <gtest/gtest.h>

#include "display/av/link/link_fields.h"
#include "display/av/link/rates.h"

namespace {
constexpr u32 kHertz = 1 << 16;

VideoLinkData full_hd() {
  VideoLinkData link{};
  link.timing.axes = {TimingAxis{.total = 2200, .active = 1920}, TimingAxis{.total = 1125, .active = 1080}};
  link.timing.pixel_clock = 148'500'000;
  link.colour.depth = 8;
  PYXAV::computeTimingRates(link.timing);
  return link;
}

TEST(AVLink, CalculatesRatesFromTheClockAndViceVersa) {
  VideoLinkData link = full_hd();
  // 148,500,000 / 2200 gives 67,500 lines per second, and 67,500 / 1125 gives 60 frames.
  EXPECT_EQ(link.timing.axes[0].rate, 67.5 * kHertz);
  EXPECT_EQ(link.timing.axes[1].rate, 60 * kHertz);
  link.timing.pixel_clock = 0;
  EXPECT_EQ(PYXAV::pixelRate(link.timing), 148'500'000u);
  link.timing.axes = {TimingAxis{.total = 9000}, TimingAxis{.total = 4400, .rate = 120 * kHertz}};
  EXPECT_EQ(PYXAV::pixelRate(link.timing), ~0u) << "the clock of 4752 MHz needs more than 32 bits";

  link = full_hd();
  // The vertical total counts a whole frame, so the same clock gives 60 frames but 120 fields per
  // second.
  link.timing.flags = TimingRecord::kInterlaced;
  PYXAV::computeTimingRates(link.timing);
  EXPECT_EQ(link.timing.axes[1].rate, 120 * kHertz);
}

TEST(AVLink, TransmissionRateDependsOnColourDepthAndEncoding) {
  // Rates scale with the bits per pixel divided by 24: a depth of 10 with encoding 0 needs 30
  // bits, so 148,500,000 * 30 / 24 = 185,625,000.
  const struct {
    u32 depth, encoding;
    u64 rate;
  } cases[] = {{8, 0, 148'500'000},
               {10, 0, 185'625'000},
               {8, 1, 74'250'000},
               {12, 2, 148'500'000},
               {8, 5, 148'500'000}};
  for (const auto& [depth, encoding, rate] : cases) {
    VideoLinkData link = full_hd();
    link.colour = {.depth = depth, .encoding = encoding};
    EXPECT_EQ(PYXAV::linkCharacterRate(link), rate) << depth << ' ' << encoding;
  }
}

TEST(AVLink, ReportsFieldsThatDifferBetweenTwoLinks) {
  const VideoLinkData link = full_hd();
  const auto changes_of = [&](auto change) {
    VideoLinkData changed = link;
    change(changed);
    return PYXAV::compareVideoLinkData(link, changed);
  };
  EXPECT_EQ(changes_of([](auto&) {}), 0u);
  EXPECT_EQ(changes_of([](auto& it) { it.compression[127] = 1; }), 0x400u);
  EXPECT_EQ(changes_of([](auto& it) { it.mode = 3, it.flags = VideoLinkData::kVariableRefreshRate; }),
            field_bit(kLinkModeField) | field_bit(kHasVariableRefreshRateField));
  // Fields of an axis are numbered from its total: 13 + 1 = 14 and 21 + 7 = 28.
  EXPECT_EQ(
      changes_of([](auto& it) { it.timing.axes[0].active = 1, it.timing.axes[1].pixel_repetition = 1; }),
      field_bit(14) | field_bit(28));
  // The id 0x1000 has no bits within `kLinkId` (0xFFF), so it counts as equal to 0.
  EXPECT_EQ(changes_of([](auto& it) { it.timing.flags = TimingRecord::kInterlaced, it.id = 0x1000; }),
            field_bit(kIsInterlacedField));
}
}  // namespace
