/*
 * Starts from a record that passes all checks of the detector and changes a few fields in each
 * test, so that the outcome can be traced to them. The recording host collects what the detector
 * and the reporter send, and the tests read reasons, alarms and impact reports from it.
 */
#include "hub/motion/fall/detector.h"

#include <gtest/gtest.h>

#include "hub/motion/fall/native/host.h"

namespace {
struct FallDetector : testing::Test {
  // Returns the record of a hard fall that meets all criteria.
  static FallImpactRecord fall() {
    // The fields that describe the regularity of the jolts keep their defaults, with which the
    // jolts count as irregular.
    FallImpactRecord impact;
    for (AxisRange& range : impact.fast) range = {-30, 10};
    impact.peakJerk = 30'000;
    impact.stop = -20;
    impact.fast_stop = -25;
    impact.unrest = 200;
    impact.turning = 4'000;
    impact.axis_tilt = 80;
    // These tilts select the first kind, and the angles 50 and 90 below give it prior odds of
    // 7.9282.
    impact.tilt_before = -60;
    impact.tilt_after = 10;
    impact.max_before = 50;
    impact.max_after = 90;
    impact.down_spread = impact.arm_spread = 1;
    impact.fastest_turn = 60;
    impact.operatingMode = kOnFoot;
    return impact;
  }

  // The order of these members matters: the reporter is built from the host, and the detector from
  // the settings and the reporter.
  RecordingFallHost host;
  FallSettings settings;
  FallReporter reporter{host};
  QVRHMXFallDetector detector{settings, reporter};
};

TEST_F(FallDetector, CalculatesFallLikelihoodFromTheRotationOfTheArm) {
  // Some rows sit on a limit: with tilts of 10 and -60, a `max_before` of 100 still gives 3.8264,
  // while 110 already gives 0.01.
  struct {
    float before, after, max_before, max_after;
    u8 kind;
    float prior;
  } const cases[] = {
      {-60, 10, 50, 90, 1, 7.9282f}, {-60, 10, 130, 90, 1, 0.05f}, {10, -60, 100, 30, 2, 3.8264f},
      {10, -60, 110, 30, 2, 0.01f},  {0, 0, 20, 30, 3, 0.838f},    {0, 0, 5, 5, 3, 0.01f},
      {0, 0, 70, 30, 3, 14.4647f},
  };
  for (const auto& [before, after, max_before, max_after, kind, prior] : cases) {
    FallImpactRecord impact = fall();
    impact.tilt_before = before;
    impact.tilt_after = after;
    impact.max_before = max_before;
    impact.max_after = max_after;
    detector.detect(impact);
    EXPECT_EQ(impact.orientationClass, kind);
    // The expected score comes from fall_likelihood() itself, so this checks the choice of kind
    // and prior, not the ratios.
    EXPECT_FLOAT_EQ(impact.score, fall_likelihood(static_cast<FallKind>(kind - 1), prior, impact));
  }
}

TEST_F(FallDetector, ReportsWhyAnImpactWasNoFall) {
  using Impact = FallImpactRecord;
  struct {
    void (*change)(Impact& impact);
    u64 reason;
  } const cases[] = {
      {[](Impact&) {}, kNoReason},
      {[](Impact& impact) {
         // An angle of 130 cuts the prior odds to 0.05. The unrest stays above 100, so that the
         // ground check still passes and only the classification fails.
         impact.max_before = 130;
         impact.peakJerk = 2'000;
         impact.unrest = 110;
       },
       kNotClassified},
      {[](Impact& impact) { impact.turning = 1'000; }, kNotOnGround},
      {[](Impact& impact) { impact.axis_tilt = 17; }, kNotOnGround},
      {[](Impact& impact) {
         // Both values must exceed their limits, 171 and 140, or the jolts would count as
         // irregular.
         impact.spread = 200;
         impact.jolts = 150;
       },
       kRegularJolts},
      {[](Impact& impact) {
         impact.operatingMode = kCyclingMode;
         // The same tilt fails on foot, where the limit is 20, but cycling lowers it to 15.
         impact.axis_tilt = 17;
       },
       kNoReason},
      {[](Impact& impact) {
         impact.operatingMode = kCyclingMode;
         impact.fastest_turn = 20;
       },
       kNotFromBicycle},
  };
  for (const auto& [change, reason] : cases) {
    FallImpactRecord impact = fall();
    change(impact);
    // A fall sends no reason, so one left over from an earlier case could be mistaken for its
    // result.
    host.reports.clear();
    detector.detect(impact);
    EXPECT_EQ(impact.isFall, reason == kNoReason);
    EXPECT_EQ(host.last_alert_reasons(), reason);
  }
}

TEST_F(FallDetector, DetectsNearFalls) {
  FallImpactRecord impact = fall();
  // For the first kind, near falls weight the y and z peaks with 0.1 and the jerk with 0.2. Low
  // values there thus prevent a fall, but not a near fall.
  impact.fast[1] = impact.fast[2] = {-5, 2};
  impact.fast[0] = {-60, 10};
  impact.peakJerk = 5'000;
  impact.unrest = 110;
  detector.detect(impact);
  EXPECT_FALSE(impact.isFall);
  EXPECT_TRUE(impact.isNearFall);
  EXPECT_EQ(host.last_alert_reasons(), kNotClassified);
  reporter.sendImpact(impact, true, settings.impactReportMinimum);
  EXPECT_EQ(host.all<MotionAlarmReport>().at(0).trigger, kNearFallAlarm);
  EXPECT_EQ(host.wakes, 1u);
  // Sending the same record again raises its update index to 1 but must not raise a second alarm.
  reporter.sendImpact(impact, false, settings.impactReportMinimum);
  EXPECT_EQ(host.all<ImpactReport>().at(1).impact.updateIndex, 1);
  EXPECT_EQ(host.all<MotionAlarmReport>().size(), 1u);
}

TEST_F(FallDetector, OmitsReportsOfWeakImpacts) {
  FallImpactRecord impact;
  impact.fast[0] = {-15.9f, 0};
  impact.fast[1] = impact.fast[2] = {0, 0};
  reporter.sendImpact(impact, true, settings.impactReportMinimum);
  EXPECT_TRUE(host.reports.empty());
  // A simulated event is reported even though its peak is too weak.
  impact.simulatedEvent = 2;
  reporter.sendImpact(impact, true, settings.impactReportMinimum);
  EXPECT_EQ(host.all<ImpactReport>().size(), 1u);
}
}  // namespace
