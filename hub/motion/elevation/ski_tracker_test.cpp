#include "hub/motion/elevation/ski_tracker.h"

#include <gtest/gtest.h>

namespace {
using Tracker = QVRSkiElevationRateTracker;

struct SkiTracker : testing::Test {
  // Moves the wearer vertically at `rate` centimetres a second. Returns the tracker's first finding within the given
  // time.
  Tracker::Result ride(u32 seconds, s32 rate) {
    for (const u64 end = now + seconds * u64{1'000'000}; now < end; now += 2'560'000) {
      const s32 change = rate * 256 / 100;
      (change > 0 ? elevation.ascended : elevation.descended) += static_cast<u32>(std::abs(change));
      if (const auto finding = tracker.update(elevation, now)) return finding;
    }
    return Tracker::kNoResult;
  }
  u64 now = 1'000'000;
  ElevationRecord elevation{};
  Tracker tracker;
};

TEST_F(SkiTracker, DetectsWhenALiftEndsAndADescentBegins) {
  tracker.command(Tracker::kAscent);
  EXPECT_EQ(ride(120, 100), Tracker::kNoResult);
  EXPECT_EQ(ride(60, 0), Tracker::kAscentEnded);
  EXPECT_FALSE(tracker.is_on());

  tracker.command(Tracker::kWait);
  EXPECT_EQ(ride(120, 10), Tracker::kNoResult);
  EXPECT_EQ(ride(60, 100), Tracker::kNoResult);  // a ride in a lift is not reported in this mode
  EXPECT_EQ(ride(30, -200), Tracker::kDescent);
  EXPECT_FALSE(tracker.is_on());

  tracker.command(Tracker::kWait);
  EXPECT_EQ(ride(30, -200), Tracker::kNoResult) << "the speeds before the command do not count";
}

TEST_F(SkiTracker, ReportsNothingInTheFirstSeconds) {
  tracker.command(Tracker::kWait);
  EXPECT_EQ(ride(45, -200), Tracker::kNoResult);
  tracker.command(Tracker::kStop);
  EXPECT_EQ(ride(300, -200), Tracker::kNoResult);
}
}  // namespace
