#include "hub/motion/activity/aggregate.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "common/durations.h"
#include "hub/motion/native/wearer.h"

namespace {
using soc::WatchPlacement, soc::Wrist;

struct Life : ActivityListener {
  explicit Life(std::vector<Wrist::MovementPhase> phases, u32 seed = 7, WatchPlacement worn = {})
      : wearer(std::move(phases), seed, worn) {}

  void simulate(double seconds) {
    wearer.simulate(seconds, [&](const Wearer::Sample& sample) {
      activity.add_magnetometer(sample.field);
      activity.add(sample.acceleration, sample.time);
    });
  }
  void on_activity_changed(const ActivityResult& result) override {
    codes.push_back(result.state.activityCode);
  }
  void on_steps(const StepRecord& record) override { steps.push_back(record); }
  void on_workout_detected() override { ++sessions; }

  Wearer wearer;
  SpectrumConsumers consumers;
  std::unique_ptr<QVRActivityAggregate> owner = std::make_unique<QVRActivityAggregate>(*this, consumers);
  QVRActivityAggregate& activity = *owner;
  std::vector<u32> codes;
  std::vector<StepRecord> steps;
  int sessions = 0;
};

struct Case {
  const char* name;
  Wrist::Movement posture;
  Wrist::MovementPhase phase;
  u32 code;
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class Activities : public testing::TestWithParam<Case> {};

// The simulated wearers here differ from those that the model was trained with.
TEST_P(Activities, AreRecognisedAndTheirStepsCounted) {
  const auto& [name, posture, phase, code] = GetParam();
  Life life({{posture, 1}, phase, {Wrist::still, 10}});
  life.simulate(1 + phase.seconds);
  EXPECT_EQ(life.codes.back(), code);
  life.simulate(8);
  const double taken = life.wearer.wrist.step_count(100);
  EXPECT_NEAR(life.activity.stepCount(), taken, 0.05 * taken);
}
INSTANTIATE_TEST_SUITE_P(
    , Activities,
    testing::Values(
        Case{"resting", Wrist::raised, {Wrist::still, 40}, kResting},
        Case{"at a desk", Wrist::raised, {Wrist::fidgeting, 40}, kMoving},
        Case{"walking", Wrist::lowered, {Wrist::walking, 80}, kWalking},
        Case{"strolling", Wrist::lowered, {Wrist::walking, 80, 0.9, 0.8}, kWalking},
        Case{"marching", Wrist::lowered, {Wrist::walking, 80, 1.1, 1.2}, kWalking},
        Case{"going upstairs", Wrist::lowered, {Wrist::climbing_stairs, 60, 1.02, 1.1}, kWalking},
        Case{"going downstairs", Wrist::lowered, {Wrist::descending_stairs, 60, 1.02, 0.9}, kWalking},
        Case{"running", Wrist::lowered, {Wrist::running, 80, 1.03, 1.05}, kRunning},
        Case{"cycling", Wrist::forward, {Wrist::cycling, 60, 1.05, 1.1}, kCycling},
        Case{"cycling on a smooth road", Wrist::forward, {Wrist::cycling, 60, 0.91, 0.7}, kCycling}),
    [](const auto& info) {
      std::string name = info.param.name;
      std::ranges::replace(name, ' ', '_');
      return name;
    });

// Cycling is recognised by the tilt of the forearm, whose sign depends on the arm and on the side of the crown.
TEST(Cycling, IsRecognisedHoweverTheWatchIsWorn) {
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const auto crown : {WatchPlacement::left, WatchPlacement::right}) {
      Life life({{Wrist::forward, 1}, {Wrist::cycling, 60, 0.95, 0.8}}, 7, {arm, crown});
      life.activity.set_orientation({arm, crown});
      life.simulate(60);
      EXPECT_EQ(life.codes.back(), kCycling) << "arm " << arm << ", crown " << crown;
    }
}

TEST(Workouts, TypeDeterminesWhetherStepsAreCounted) {
  constexpr u32 kRowing = 12, kWithBreaks = 17;
  const std::vector<Wrist::MovementPhase> breaks = {
      {Wrist::lowered, 1},  {Wrist::still, 10}, {Wrist::walking, 10}, {Wrist::still, 10},
      {Wrist::running, 10}, {Wrist::still, 10}, {Wrist::walking, 10}, {Wrist::still, 10}};
  const struct {
    u32 workout;
    std::vector<Wrist::MovementPhase> phases;
    bool has_steps;
  } cases[] = {{kRowing, {{Wrist::lowered, 1}, {Wrist::walking, 60}}, false}, {kWithBreaks, breaks, true}};
  for (const auto& [workout, phases, has_steps] : cases) {
    Life life(phases);
    life.activity.override_workout(workout);
    life.simulate(70);
    EXPECT_NEAR(life.activity.stepCount(), has_steps * life.wearer.wrist.step_count(100), 3) << workout;
    EXPECT_EQ(life.activity.last_record().sessionCode, 0u);
  }
}

TEST(Workouts, InAWheelchairCountPushStrokes) {
  for (const double pace : {0.5, 0.6, 0.8}) {
    Life life({{Wrist::lowered, 1}, {Wrist::exercising, 60, pace}, {Wrist::still, 10}});
    life.activity.set_alternate_profile(1);
    life.simulate(70);
    const double strokes = 60 * 1.7 * pace;
    EXPECT_NEAR(life.activity.stepCount(), strokes, 0.06 * strokes) << pace;
  }
}

TEST(Workouts, InAWheelchairCountPushStrokesOnBothArmsAndWithTheCrownOnEitherSide) {
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const auto crown : {WatchPlacement::left, WatchPlacement::right}) {
      Life life({{Wrist::lowered, 1}, {Wrist::exercising, 60, 0.6}}, 7, {arm, crown});
      life.activity.set_orientation({arm, crown});
      life.activity.set_alternate_profile(1);
      life.simulate(60);
      EXPECT_NEAR(life.activity.stepCount(), 60, 5) << "arm " << arm << ", crown " << crown;
    }
}

TEST(Workouts, OnFootCountStepsEvenIfTheWearerAlsoUsesAWheelchair) {
  constexpr u32 kOnFoot = 15;
  Life life({{Wrist::lowered, 1}, {Wrist::climbing_stairs, 60, 0.9, 0.8}, {Wrist::still, 10}});
  life.activity.set_alternate_profile(1);
  life.activity.override_workout(kOnFoot);
  life.simulate(70);
  EXPECT_NEAR(life.activity.stepCount(), life.wearer.wrist.step_count(100), 3);
}

// The step counter must not begin with samples from before the wheelchair was used.
TEST(Workouts, StepsCountImmediatelyAfterAWheelchairWasUsed) {
  Life life({{Wrist::lowered, 1},
             {Wrist::walking, 10},
             {Wrist::still, 10},
             {Wrist::exercising, 10},
             {Wrist::running, 20}},
            3);
  life.simulate(22);
  life.activity.set_alternate_profile(1);
  life.simulate(11.6);
  life.activity.set_alternate_profile(0);
  const s32 strokes = life.activity.stepCount();
  const u32 before = life.wearer.wrist.step_count(33.6);
  life.simulate(11.4);
  EXPECT_NEAR(life.activity.stepCount() - strokes, life.wearer.wrist.step_count(45) - before, 3);
}

TEST(Workouts, SteppingTimeExcludesTimeInAWheelchair) {
  Life life({{Wrist::lowered, 1}, {Wrist::exercising, 60, 0.6}, {Wrist::lowered, 1}, {Wrist::walking, 20}});
  life.activity.set_alternate_profile(1);
  life.simulate(58);
  life.activity.set_alternate_profile(0);
  life.simulate(24);
  EXPECT_LT(life.steps.back().totalSteppingSeconds, 82);
}

TEST(Workouts, AreDetectedWithoutTheHost) {
  Life life({{Wrist::lowered, 1}, {Wrist::running, 60}});
  life.simulate(60);
  EXPECT_EQ(life.sessions, 1);
  EXPECT_EQ(life.activity.last_record().sessionCode, kRunning);
  EXPECT_LT(life.activity.last_record().sessionStart, 15'000'000u);
}

TEST(Workouts, AreNotDetectedAgainWhenTheHostEndsThem) {
  constexpr u32 kAnyWorkout = 52;
  const struct {
    Wrist::Movement posture;
    Wrist::MovementPhase phase;
  } cases[] = {{Wrist::lowered, {Wrist::walking, 500}},
               {Wrist::lowered, {Wrist::running, 60}},
               {Wrist::forward, {Wrist::cycling, 60}}};
  for (const auto& [posture, phase] : cases) {
    Life life({{posture, 1}, phase, {Wrist::still, 20}});
    life.activity.override_workout(kAnyWorkout);
    life.simulate(1 + phase.seconds);
    life.activity.override_workout(kNoWorkout);
    life.simulate(20);
    EXPECT_EQ(life.sessions, 0) << phase.movement;
  }
}

// During the workout, the accelerometer is suspended for an hour.
TEST(Workouts, StartTimeIsAfterTheLastGapInSensorData) {
  Life life({{Wrist::lowered, 1}, {Wrist::running, 4000}});
  life.simulate(26);
  life.wearer.time += kHour;
  life.simulate(50);
  EXPECT_EQ(life.sessions, 1);
  EXPECT_GT(life.activity.last_record().sessionStart, kHour);
}

TEST(Steps, AreCountedInACalmWalkAfterARun) {
  Life life({{Wrist::lowered, 1},
             {Wrist::running, 60, 1.03, 1.2},
             {Wrist::walking, 30, 0.9, 0.6},
             {Wrist::still, 15}});
  life.simulate(61);
  const u32 run = life.activity.stepCount();
  const double steps_run = life.wearer.wrist.step_count(61);
  life.simulate(45);
  const double walked = life.wearer.wrist.step_count(106) - steps_run;
  EXPECT_NEAR(life.activity.stepCount() - run, walked, 0.15 * walked);
}

TEST(Steps, AreCountedOnceAtAnyPace) {
  for (const Wrist::Movement movement :
       {Wrist::walking, Wrist::climbing_stairs, Wrist::descending_stairs, Wrist::running}) {
    for (const double pace : {0.7, 0.75, 0.8, 1.0, 1.2}) {
      Life life({{Wrist::lowered, 1}, {movement, 60, pace}, {Wrist::still, 10}});
      life.simulate(70);
      const double taken = life.wearer.wrist.step_count(70);
      EXPECT_NEAR(life.activity.stepCount(), taken, 0.05 * taken)
          << movement << " at " << taken / 60 << " a second";
    }
  }
}

// The slower the climb, the more a single step looks like two.
TEST(Steps, AreCountedOnceOnStairsWithHeavySteps) {
  for (const auto& [movement, usual] :
       {std::pair(Wrist::climbing_stairs, 1.6), {Wrist::descending_stairs, 1.8}}) {
    for (const double strength : {1.0, 1.15, 1.3}) {
      Life life({{Wrist::lowered, 1}, {movement, 60, 1.25 / usual, strength}, {Wrist::still, 10}});
      life.simulate(70);
      EXPECT_NEAR(life.activity.stepCount(), 75, 4) << movement << " " << strength;
    }
  }
}

TEST(Steps, AreReportedWithTheirDistance) {
  Life life({{Wrist::lowered, 1}, {Wrist::walking, 60}, {Wrist::still, 15}});
  life.activity.step_detector.set_user_height(175);
  life.simulate(75);
  u32 steps = 0;
  for (const StepRecord& record : life.steps) steps += record.new_steps;
  EXPECT_EQ(steps, life.steps.back().totalSteps);
  EXPECT_NEAR(life.steps.back().totalSteppingSeconds, 60, 4) << "and none while nobody walks";
  EXPECT_NEAR(life.steps[15].strideAverage, 90, 10);
  EXPECT_NEAR(life.steps[15].calibratedCadence, 1.9, 0.1);
}

TEST(Steps, HaveAUsualLengthUntilTheWearersHeightIsKnown) {
  Life life({{Wrist::lowered, 1}, {Wrist::walking, 60}});
  life.simulate(60);
  EXPECT_NEAR(life.steps[15].strideAverage, 90, 10);
  EXPECT_GT(life.steps[15].calibratedPace, 0);
}

TEST(Steps, HaveTheSameLengthHoweverTheWatchIsWorn) {
  constexpr double kThumbUp = -2.5;  // the display is tilted away from the wearer's face
  std::vector<float> paces;
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const auto crown : {WatchPlacement::left, WatchPlacement::right}) {
      Life life({{Wrist::raised, 1, 1, kThumbUp}, {Wrist::walking, 40}, {Wrist::walking, 60, 1, 0.3}}, 7,
                {arm, crown});
      life.activity.set_orientation({arm, crown});
      life.simulate(100);
      paces.push_back(life.steps.back().calibratedPace);
    }
  for (const float pace : paces) EXPECT_NEAR(pace, paces[0], 0.003);
}

TEST(Activity, HostCanReplaceTheMeasuredActivityByASimulatedOne) {
  Life life({{Wrist::lowered, 1}});
  life.activity.simulate_activity(true, kCycling);
  life.simulate(1);
  EXPECT_EQ(life.codes, (std::vector<u32>{kCycling}));
  life.activity.simulate_activity(false, 0);
  life.simulate(1);
  EXPECT_TRUE(life.codes.back() & kNotMoving) << life.codes.back();
}

TEST(Activity, IsReportedAsFastTravelAtTheSpeedOfACar) {
  Life life({{Wrist::raised, 1}});
  life.simulate(6);
  life.activity.classifier.add_speed(25, life.wearer.time);
  life.simulate(3);
  EXPECT_EQ(life.codes.back(), kRidingInVehicle);
  EXPECT_TRUE(life.activity.last_record().fastTravel);
  life.simulate(15);
  EXPECT_NE(life.codes.back(), kRidingInVehicle);
}
}  // namespace
