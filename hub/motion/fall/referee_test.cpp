#include "hub/motion/fall/referee.h"

#include <gtest/gtest.h>

#include "common/durations.h"
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/fall/native/host.h"

namespace {
constexpr u64 kImpact = 100 * kSecond;
constexpr u8 kRun = 52;

struct FallReferee : testing::Test {
  using Referee = QVRHMXFallAlertStateMachineReferee;

  void fall() {
    FallImpactRecord impact;
    for (AxisRange& range : impact.fast) range = {-60, 60};
    impact.impactTimestamp = kImpact;
    impact.isFall = impact.simulatedEvent = 1;
    FallImpactRecord copy = impact;
    referee.general.processImpact(impact);
    referee.cycling.processImpact(copy);
  }

  RecordingFallHost host;
  FallSettings settings;
  FallReporter reporter{host};
  ImpactHistory history;
  Referee referee{settings, reporter, history};
};

TEST_F(FallReferee, RecentCyclingDecidesWhichFallDetectorsMaySendAlerts) {
  struct {
    std::vector<std::pair<int, u8>> transitions;  // seconds since the impact, and Referee::Transition
    bool general, cycling;
  } const cases[] = {
      {{}, true, false},
      {{{-20, Referee::kStarted}}, false, true},
      {{{-20, Referee::kStarted}, {-2, Referee::kPaused}}, true, true},
      {{{-20, Referee::kStarted}, {-5, Referee::kPaused}, {4, Referee::kResumed}}, true, true},
      {{{-20, Referee::kStarted}, {-5, Referee::kPaused}, {12, Referee::kResumed}}, true, false},
      {{{-20, Referee::kStarted}, {5, Referee::kEnded}}, false, true},
  };
  for (const auto& [transitions, general, cycling] : cases) {
    Referee fresh_referee(settings, reporter, history);
    fresh_referee.set_workout(kCyclingWorkout);
    for (const auto& [after, transition] : transitions)
      fresh_referee.recordTransition(kImpact + after * kSecond, transition);
    FallImpactRecord impact;
    impact.impactTimestamp = kImpact;
    impact.isFall = impact.simulatedEvent = 1;
    for (AxisRange& range : impact.fast) range = {-60, 60};
    fresh_referee.general.processImpact(impact);
    EXPECT_EQ(fresh_referee.sendFallAlert(fresh_referee.general), general);
    fresh_referee.cycling.processImpact(impact);
    EXPECT_EQ(fresh_referee.sendFallAlert(fresh_referee.cycling), cycling);
    EXPECT_EQ(fresh_referee.general.is_idle(), general && cycling) << "superseded";
  }
}

TEST_F(FallReferee, EndOfWorkoutDoesNotAbortTheEvaluationOfAFall) {
  fall();
  EXPECT_EQ(host.last_alert_reasons(), kStateMachineOff);
  EXPECT_TRUE(referee.cycling.is_idle());
  EXPECT_TRUE(referee.sendFallAlert(referee.general));
  EXPECT_FALSE(referee.sendFallAlert(referee.cycling));

  referee.set_workout(kCyclingWorkout);
  fall();
  EXPECT_EQ(host.last_alert_reasons(), kStateMachineOff | kAlreadyMonitoring);
  EXPECT_EQ(referee.cycling.state(), FallAlertStateMachine::kEvaluating);
  referee.set_workout(kRun);
  EXPECT_TRUE(referee.cycling.is_enabled());
  referee.cycling.leave_impact_to_other_machine();
  referee.cycling.onAccelSample(kImpact, {});
  EXPECT_FALSE(referee.cycling.is_enabled());
  EXPECT_EQ(referee.operatingMode, kOtherWorkout);
}

TEST_F(FallReferee, CyclingFallDetectionStaysEnabledInANewCyclingWorkout) {
  referee.set_workout(kCyclingWorkout);
  fall();
  referee.set_workout(kNoWorkout);
  referee.set_workout(kCyclingWorkout);
  referee.cycling.leave_impact_to_other_machine();
  referee.cycling.onAccelSample(kImpact, {});
  EXPECT_TRUE(referee.cycling.is_enabled());
}

TEST_F(FallReferee, RidingBeforeTheFallDoesNotSuppressTheAlert) {
  referee.set_workout(kCyclingWorkout);
  for (u32 i = 0; i < 9; ++i) referee.add_ride(128, 400);
  fall();
  EXPECT_FALSE(referee.cyclingVeto(referee.cycling, 0));
}

TEST_F(FallReferee, SuppressesTheAlertIfTheWearerContinuesRiding) {
  fall();
  referee.add_ride(0, 45);
  EXPECT_TRUE(referee.cyclingVeto(referee.cycling, 0));
  EXPECT_EQ(host.last_alert_reasons() & kContinuedRiding, kContinuedRiding);
  for (u32 i = 0; i < 8; ++i) {
    EXPECT_FALSE(i && referee.cyclingVeto(referee.cycling, 0));
    referee.add_ride(128, 44.9f);
  }
  EXPECT_TRUE(referee.cyclingVeto(referee.cycling, 0));
  EXPECT_FALSE(referee.cyclingVeto(referee.general, 0));
}
}  // namespace
