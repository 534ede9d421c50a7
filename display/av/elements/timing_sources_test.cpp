/*
 * Checks how display timings are made from television mode codes, standard lists and formulas,
 * descriptor bytes, and existing timings with a changed width. Each of these tests builds timings
 * through static functions of the timing class and compares sizes, pixel clocks and refresh rates
 * with known values. Axis 0 is horizontal and axis 1 vertical, so the sync rate of axis 1 is the
 * refresh rate. The last test stores a timing in an element array and compares other timings with
 * it.
 */
#include <gtest/gtest.h>

#include "display/av/elements/element_array.h"
#include "display/av/elements/timing.h"

namespace {
using Timing = PYXAVVideoTimingElement;
// Sync rates are fixed-point numbers with 16 fractional bits, so 60 Hz is 60 * 65536 = 3,932,160.
constexpr u32 kHertz = 1 << 16;

// The flag chooses between a whole rate and that rate divided by 1.001. For code 16, 148,500,000 /
// 1.001 is 148,351,648 Hz, and 60 Hz becomes 59.94 Hz. Code 6 gets 27 MHz * 1.001 = 27.027 MHz to
// reach a full 60 Hz. Code 122 runs at 25 Hz, which has no fractional variant, so its clock stays
// the same without the flag.
TEST(TimingSources, TelevisionTimingsUseFractionalRatesByDefault) {
  const struct {
    u32 code;
    bool has_integer_rate;
    u32 width, height, clock;
    double rate;
  } cases[] = {{16, false, 1920, 1080, 148'351'648, 59.94}, {16, true, 1920, 1080, 148'500'000, 60},
               {5, false, 1920, 1080, 74'175'824, 59.94},   {2, false, 720, 480, 27'000'000, 59.94},
               {6, true, 720, 480, 27'027'000, 60},         {31, true, 1920, 1080, 148'500'000, 50},
               {97, true, 3840, 2160, 594'000'000, 60},     {122, false, 5120, 2160, 396'000'000, 25}};
  for (const auto& each : cases) {
    const auto timing = Timing::initWithCEAShortID(each.code, each.has_integer_rate);
    ASSERT_TRUE(timing) << each.code;
    EXPECT_EQ(timing->active(0), each.width) << each.code;
    EXPECT_EQ(timing->active(1), each.height) << each.code;
    EXPECT_EQ(timing->pixelClock(), each.clock) << each.code;
    EXPECT_NEAR(timing->preciseSyncRate(1) / double(kHertz), each.rate, 0.001) << each.code;
    EXPECT_TRUE(timing->isCEATiming());
  }
  for (const u32 code : {0, 127, 255}) EXPECT_FALSE(Timing::initWithCEAShortID(code, false)) << code;
  // Code 1 does give a timing, but it is the computer mode 640 x 480 and doesn't count as a
  // television timing.
  EXPECT_FALSE(Timing::initWithCEAShortID(1, false)->isCEATiming());
}

// The standard decides what happens to a mode that isn't listed: 832 x 624 at 75 Hz gives null
// with `dmt`, but is computed with `gtf`, although both rows ask for an established timing.
TEST(TimingSources, UsesOnlyFormulasThatTheDisplaySupports) {
  using Source = Timing::Source;
  using Standard = Timing::Standard;
  const struct {
    const char* what;
    u32 width, height, rate;
    Source source;
    Standard standard;
    Blanking blanking;
    u32 clock;  // expected clock in Hz; 0: there is no such timing
  } cases[] = {
      {"listed", 1920, 1080, 60, Source::established, Standard::dmt, Blanking::any, 148'500'000},
      {"of no such kind", 1920, 1080, 60, Source::established, Standard::dmt, Blanking::nonstandard, 0},
      {"reduced", 1280, 768, 60, Source::standard_code, Standard::dmt, Blanking::reduced, 68'250'000},
      {"not listed", 832, 624, 75, Source::established, Standard::dmt, Blanking::any, 0},
      {"computed for old monitors", 1600, 1200, 60, Source::formula, Standard::gtf, Blanking::any,
       160'960'000},
      {"computed instead", 832, 624, 75, Source::established, Standard::gtf, Blanking::any, 53'203'000},
      {"computed", 1920, 1080, 60, Source::formula, Standard::cvt, Blanking::normal, 173'000'000},
      {"computed and reduced", 2560, 1440, 60, Source::formula, Standard::cvt, Blanking::reduced,
       241'500'000},
      {"reduced further", 4096, 2160, 60, Source::formula, Standard::cvt, Blanking::reduced_v2, 556'744'000},
      {"no formula", 1920, 1080, 60, Source::formula, Standard::none, Blanking::any, 0},
  };
  for (const auto& each : cases) {
    const auto timing = Timing::initWithFormula(each.width, each.height, each.rate * kHertz, each.source,
                                                each.standard, each.blanking);
    ASSERT_EQ(static_cast<bool>(timing), each.clock != 0) << each.what;
    // The tolerance of 10 kHz allows for rounded clocks. If there is no timing, this compares 0
    // with 0.
    EXPECT_NEAR(timing ? timing->pixelClock() : 0, each.clock, 10'000) << each.what;
  }
}

// 1920 x 1080 at 60 Hz, the usual descriptor of monitors
constexpr std::array<u8, 18> kFullHd = {0x02, 0x3A, 0x80, 0x18, 0x71, 0x38, 0x2D, 0x40, 0x58,
                                        0x2C, 0x45, 0x00, 0,    0,    0,    0,    0,    0x1E};

// The parts of each axis add up to its total: 1920 + 88 + 44 + 148 = 2200 pixels and 1080 + 4 + 5
// + 36 = 1125 lines. The refresh rate follows from the totals: 148,500,000 / (2200 * 1125) = 60
// Hz.
TEST(TimingSources, ParsesDescriptors) {
  const auto timing = Timing::initWithDetailedTiming(kFullHd, 1);
  ASSERT_TRUE(timing);
  EXPECT_EQ(timing->pixelClock(), 148'500'000u);
  EXPECT_EQ(timing->preciseSyncRate(1), 60 * kHertz);
  const TimingAxis &across = timing->axis(0), &down = timing->axis(1);
  EXPECT_EQ((std::array{across.total, across.active, across.front_porch, across.sync_width, across.back_porch,
                        across.polarity}),
            (std::array{2200u, 1920u, 88u, 44u, 148u, 1u}));
  EXPECT_EQ((std::array{down.total, down.active, down.front_porch, down.sync_width, down.back_porch,
                        down.polarity}),
            (std::array{1125u, 1080u, 4u, 5u, 36u, 1u}));
  EXPECT_EQ(timing->aspectRatio(), 15u);

  auto broken = kFullHd;
  // A blanking of 100 pixels can't hold the front porch and sync of 88 + 44 = 132 pixels.
  broken[3] = 100;
  broken[4] = 0x70;  // the blanking is shorter than porches and sync
  EXPECT_FALSE(Timing::initWithDetailedTiming(broken, 1));
  EXPECT_FALSE(Timing::initWithDetailedTiming(std::array<u8, 18>{}, 1));
}

TEST(TimingSources, ReducingTheWidthPreservesTheRefreshRate) {
  const auto source = Timing::initWithDetailedTiming(kFullHd, 1);
  source->setPreferred(true, 7);
  source->setScore(0x10);
  TimingAxis narrow = source->axis(0);
  narrow.total = 1100;
  narrow.active = 960;
  // A clock of 0 asks for the clock that keeps the refresh rate: 1100 * 1125 * 60 = 74,250,000 Hz.
  const auto same_rate = Timing::initDownstream(*source, narrow, 0);
  EXPECT_EQ(same_rate->pixelClock(), 74'250'000u);
  EXPECT_EQ(same_rate->preciseSyncRate(1), 60 * kHertz);
  EXPECT_TRUE(same_rate->isPreferred());
  // The score includes the visible pixels per second, in millions: 124 for `source`, 62 for the narrow timing.
  EXPECT_EQ(same_rate->score(), source->score() - 62);
  // A given clock is used as it is, so the rate changes instead: 148,500,000 / (1100 * 1125) = 120
  // Hz.
  EXPECT_EQ(Timing::initDownstream(*source, narrow, 148'500'000)->axis(1).rate, 120 * kHertz);
  const auto television = Timing::initWithCEAShortID(16, true);
  // The converted timing still counts as a television timing, so it keeps its limited colour range.
  EXPECT_TRUE(Timing::initDownstream(*television, narrow, 0)->isCEATiming());
}

TEST(TimingSources, DetectsIfAPreferredTimingHasAGivenRefreshRate) {
  const auto preferred = make<PYXAVElementArray>();
  preferred->setObject(ZLKNumber::withNumber(1));  // ignored, because it is not a timing
  preferred->setObject(Timing::initWithCEAShortID(16, true));
  // Without whole rates, code 97 runs at 59.94 Hz. It must still match the preferred 60 Hz, while
  // the 50 Hz of code 17 must not.
  const auto uhd = Timing::initWithCEAShortID(97, false), pal = Timing::initWithCEAShortID(17, false);
  EXPECT_TRUE(preferred->hasSameRefreshRate(*uhd));
  EXPECT_TRUE(preferred->hasSameAspectRatio(*uhd));
  EXPECT_FALSE(preferred->hasSameActiveSize(*uhd));
  EXPECT_FALSE(preferred->hasSameResolutionClass(*uhd));
  // This can't refer to the refresh rate, because 60 Hz is above 59.94 Hz. The pixel clocks fit:
  // 148.5 MHz is below the 593.4 MHz of code 97, but above the 27 MHz of code 17.
  EXPECT_TRUE(preferred->hasSlowerElement(*uhd));
  EXPECT_FALSE(preferred->hasSameRefreshRate(*pal));
  EXPECT_FALSE(preferred->hasSlowerElement(*pal));
}
}  // namespace
