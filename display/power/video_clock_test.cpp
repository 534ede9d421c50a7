#include "display/power/video_clock.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {
TEST(VideoClock, PllFrequencyDeviatesByAtMost2Ppm) {
  for (const u32 frequency :
       {11'875'000u, 25'175'000u, 74'250'000u, 74'175'824u, 148'500'000u, 533'250'000u}) {
    const PllSetting pll = find_pll_setting(frequency);
    ASSERT_NE(pll.frequency, 0u) << frequency;
    const double oscillator =
        24e6 * (pll.multiplier + double(pll.fraction.numerator) / pll.fraction.denominator);
    const double clock = oscillator / (pll.post_divider + 1) / pll.pre_factor;
    EXPECT_NEAR(clock / frequency, 1, 2e-6) << frequency;
    EXPECT_GE(oscillator, 1.19e9) << frequency;
  }
  EXPECT_EQ(find_pll_setting(0).frequency, 0u);
  EXPECT_EQ(find_pll_setting(1'000'000).frequency, 0u);  // out of range
}

TEST(VideoClock, PllPresetsAreSortedByFrequency) {
  ASSERT_EQ(pll_presets.size(), 359u);
  EXPECT_EQ(pll_presets.front().frequency, 11'875'000u);
  EXPECT_EQ(pll_presets[357].frequency, 718'655'000u);
  EXPECT_EQ(pll_presets.back().frequency, 0u);
  EXPECT_TRUE(std::ranges::is_sorted(pll_presets.first(358), {}, &PllSetting::frequency));
}

TEST(VideoClock, SelectsTheClockSourceForThePipeAndFrequency) {
  constexpr PllSetting kPreset{.frequency = 74'250'000, .multiplier = 99, .pre_factor = 1};
  constexpr VideoClockEntry kEntries[] = {
      {.pipe = 0, .frequency = 24'000'000, .source = 7, .divider = 2},
      {.pipe = 1, .frequency = 24'000'000, .source = 5, .flags = VideoClockEntry::kExactOnly},
      {.pipe = 2, .frequency = 24'000'000, .source = 3, .flags = VideoClockEntry::kAllowComputedPll},
      {.pipe = 4, .frequency = 24'000'000, .source = 3, .flags = VideoClockEntry::kAllowComputedPll},
      {.pipe = 4, .frequency = 74'250'000, .source = 1, .divider = 4},
      {.pipe = 4, .frequency = 12'000'000, .source = 6, .flags = VideoClockEntry::kExactOnly}};
  const VideoClocks clocks{kEntries, {&kPreset, 1}};
  const struct {
    u16 pipe;
    u32 wanted;
    IoStatus status;
    u32 frequency;
    u16 source;
  } cases[] = {
      {0, 24'000'000, IoStatus::ok, 24'000'000, 7},
      {0, 25'000'000, IoStatus::ok, 24'000'000, 7},  // 24 MHz is the only clock of this pipe
      {1, 25'000'000, IoStatus::error, 0, 0},
      {2, 74'250'000, IoStatus::ok, 74'250'000, 3},
      {2, 1'000'000, IoStatus::error, 0, 0},
      {3, 24'000'000, IoStatus::error, 0, 0},
      // The pipe's second entry in kEntries provides this frequency without a PLL.
      {4, 74'250'000, IoStatus::ok, 74'250'000, 1},
      // No PLL setting exists for 1 MHz. The pipe's last entry is only allowed for requests of exactly 12 MHz. So the
      // pipe's second entry is used, although its frequency differs.
      {4, 1'000'000, IoStatus::ok, 74'250'000, 1},
  };
  for (const auto& [pipe, wanted, status, frequency, source] : cases) {
    VideoClockEntry chosen{};
    EXPECT_EQ(choose_video_clock(clocks, pipe, wanted, &chosen), status) << pipe << ' ' << wanted;
    if (status == IoStatus::ok) {
      EXPECT_EQ(chosen.frequency, frequency) << pipe << ' ' << wanted;
      EXPECT_EQ(chosen.source, source) << pipe << ' ' << wanted;
    }
  }
  VideoClockEntry chosen{};
  EXPECT_EQ(choose_video_clock({}, 0, 24'000'000, &chosen), IoStatus::error);
}
}  // namespace
