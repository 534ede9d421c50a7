#include "hub/motion/gesture/detector.h"

#include <gtest/gtest.h>

#include <memory>

#include "hub/motion/native/wearer.h"

namespace {
using soc::WatchPlacement, soc::Wrist;
using enum GestureState;
using States = std::vector<GestureState>;

struct Life {
  explicit Life(std::vector<Wrist::MovementPhase> phases, WatchPlacement worn = {})
      : wearer(std::move(phases), 1, worn) {
    detector->setMode(kWristRaises);
  }

  States simulate(double seconds) {
    States states;
    wearer.simulate(seconds, [&](const Wearer::Sample& sample) {
      if (detector->selected_mode() == kWristRaisesByGyroscope || detector->is_session_active())
        detector->add_rotation(sample.rotation, sample.time);
      if (detector->add(sample.acceleration, sample.time)) states.push_back(detector->state());
    });
    return states;
  }

  Wearer wearer;
  std::unique_ptr<QVRGestureDetector> detector = std::make_unique<QVRGestureDetector>();
};

TEST(Gestures, AreDetectedAtAnySpeed) {
  const struct {
    const char* name;
    std::vector<Wrist::MovementPhase> before;
    double seconds;
    GestureType type;
  } cases[] = {
      {"slowly", {{Wrist::lowered, 1}, {Wrist::still, 3}}, 1.2, GestureType::large_wrist_raise},
      {"quickly", {{Wrist::lowered, 1}, {Wrist::still, 3}}, 0.5, GestureType::large_wrist_raise},
      {"in a walk", {{Wrist::lowered, 1}, {Wrist::walking, 10}}, 0.8, GestureType::medium_raise},
  };
  for (const auto& [name, before, seconds, type] : cases) {
    std::vector<Wrist::MovementPhase> phases = before;
    phases.insert(phases.end(),
                  {{Wrist::raised, seconds}, {Wrist::still, 4}, {Wrist::lowered, 0.8}, {Wrist::still, 3}});
    Life life(phases);
    double start = 0;
    for (const auto& phase : before) start += phase.seconds;
    EXPECT_EQ(life.simulate(start), States()) << name;
    EXPECT_EQ(life.simulate(seconds + 1), (States{raised, held})) << name;
    EXPECT_EQ(life.detector->type(), type) << name;
    EXPECT_EQ(life.simulate(2.9), States()) << name;
    EXPECT_EQ(life.simulate(3), (States{lowered})) << name;
  }
}

TEST(Gestures, AreDetectedOnBothArmsHoweverFarTheDisplayIsTilted) {
  constexpr double kDefaultTilt = 17.2;
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const double tilt : {5, 15, 25, 35, 45, 55}) {
      Life life({{Wrist::lowered, 1},
                 {Wrist::still, 3},
                 {Wrist::raised, 0.8, 1, tilt / kDefaultTilt},
                 {Wrist::still, 3},
                 {Wrist::lowered, 0.8},
                 {Wrist::still, 3}},
                {.arm = arm});
      EXPECT_EQ(life.simulate(5.8), (States{raised, held})) << tilt << " degrees, arm " << arm;
      EXPECT_EQ(life.simulate(5), (States{lowered})) << tilt << " degrees, arm " << arm;
    }
}

TEST(Gestures, AreNotDetectedInOtherMovements) {
  const struct {
    Wrist::Movement posture;
    std::vector<Wrist::Movement> movements;
  } cases[] = {{Wrist::lowered,
                {Wrist::still, Wrist::fidgeting, Wrist::walking, Wrist::running, Wrist::climbing_stairs}},
               {Wrist::forward, {Wrist::still, Wrist::fidgeting, Wrist::cycling, Wrist::exercising}},
               {Wrist::raised, {Wrist::still, Wrist::fidgeting}}};
  for (const auto& [posture, movements] : cases)
    for (const auto movement : movements) {
      Life life({{posture, 2}, {Wrist::still, 2}, {movement, 30}});
      life.simulate(4);
      EXPECT_EQ(life.simulate(30), States()) << posture << " and " << movement;
    }
}

TEST(Gestures, AreDetectedWithTheGyroscopeWhileTheWearerRuns) {
  Life life({{Wrist::lowered, 1}, {Wrist::running, 15}, {Wrist::raised, 0.6}, {Wrist::still, 5}});
  life.detector->activity = {0x40, true};
  life.simulate(16);
  EXPECT_EQ(life.detector->selected_mode(), kWristRaisesByGyroscope);
  EXPECT_EQ(life.simulate(2), (States{raised, held}));
  EXPECT_EQ(life.detector->type(), GestureType::wrist_raise_by_gyroscope);
  life.detector->activity.code = 4;
  life.simulate(0.01);
  EXPECT_EQ(life.detector->selected_mode(), kWristRaises);
}

// A runner stops and looks at the watch. The activity changes a few seconds after the run, possibly during the raise.
TEST(Gestures, AreDetectedIfTheActivityChangesDuringTheRaise) {
  for (const double begun : {0.4, 0.5, 0.6}) {
    Life life({{Wrist::lowered, 1},
               {Wrist::running, 10},
               {Wrist::still, 3},
               {Wrist::raised, 0.8},
               {Wrist::still, 5}});
    life.detector->activity = {0x40, true};
    life.simulate(14 + begun);
    life.detector->activity.code = 4;
    EXPECT_EQ(life.simulate(2), (States{raised, held})) << begun << " s after its start";
    EXPECT_EQ(life.detector->selected_mode(), kWristRaises);
  }
}

TEST(Gestures, EndWhenARunnerLowersTheArm) {
  constexpr u32 kRuns = 0x40, kStands = 4;
  constexpr double kDefaultTilt = 17.2;
  const struct {
    const char* name;
    u32 before, while_up;  // activities
  } cases[] = {{"runs on", kRuns, kRuns}, {"stops", kRuns, kStands}, {"starts", kStands, kRuns}};
  for (const auto& [name, before, while_up] : cases)
    for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
      for (const double tilt : {15, 35, 55}) {
        SCOPED_TRACE(testing::Message() << name << ", arm " << arm << ", " << tilt << " degrees");
        Life life({{Wrist::lowered, 1},
                   {before == kRuns ? Wrist::running : Wrist::still, 6},
                   {Wrist::raised, 0.6, 1, tilt / kDefaultTilt},
                   {Wrist::still, 1.5},
                   {while_up == kRuns ? Wrist::running : Wrist::still, 3.5, 1, 0.3},
                   {Wrist::lowered, 0.6},
                   {while_up == kRuns ? Wrist::running : Wrist::still, 3}},
                  {.arm = arm});
        life.detector->activity = {before, true};
        life.simulate(7);
        EXPECT_EQ(life.simulate(2.1), (States{raised, held}));
        life.detector->activity.code = while_up;
        EXPECT_EQ(life.simulate(3.5), States());
        EXPECT_EQ(life.simulate(3), (States{lowered}));
      }
}

// A host whose driver restarts sends its settings again.
TEST(Gestures, ContinueIfTheHostRepeatsTheMode) {
  Life life({{Wrist::lowered, 1},
             {Wrist::running, 6},
             {Wrist::raised, 0.6},
             {Wrist::still, 5},
             {Wrist::lowered, 0.6},
             {Wrist::still, 3}});
  life.detector->activity = {0x40, true};
  life.simulate(7);
  EXPECT_EQ(life.simulate(2), (States{raised, held}));
  life.detector->setMode(kWristRaises);
  EXPECT_EQ(life.simulate(5), (States{lowered}));
}

TEST(Gestures, AreDetectedDuringAWorkout) {
  for (const Wrist::Movement before : {Wrist::still, Wrist::running}) {
    Life life({{Wrist::lowered, 1},
               {before, 3},
               {Wrist::raised, 0.5},
               {Wrist::still, 4},
               {Wrist::lowered, 0.8},
               {Wrist::still, 3}});
    life.detector->set_in_workout_with_wrist_turns(true);
    life.simulate(4);
    EXPECT_EQ(life.simulate(4.5), (States{raised, held})) << "after movement " << before;
    EXPECT_EQ(life.simulate(3), (States{lowered})) << "after movement " << before;
  }
}

TEST(Gestures, AreDetectedAsUsualAfterAWorkout) {
  Life life({{Wrist::lowered, 1}, {Wrist::still, 3}, {Wrist::raised, 0.8}, {Wrist::still, 5}});
  life.detector->set_in_workout_with_wrist_turns(true);
  life.simulate(2);
  life.detector->set_in_workout_with_wrist_turns(false);
  life.simulate(2);
  EXPECT_EQ(life.simulate(1.8), (States{raised, held}));
  EXPECT_EQ(life.detector->type(), GestureType::large_wrist_raise);
}

TEST(Gestures, BurstModeDetectsAnyMotionAfterTheWearerWasStill) {
  Life life({{Wrist::lowered, 1}, {Wrist::still, 4}, {Wrist::walking, 10}});
  life.detector->setMode(kMotionBursts);
  life.detector->activity = {1, true};
  EXPECT_EQ(life.simulate(5), States());
  EXPECT_EQ(life.simulate(5), (States{held, none, held, none, held}));
  EXPECT_EQ(life.detector->type(), GestureType::motion_burst);
  life.detector->set_in_workout_with_wrist_turns(true);
  life.detector->setMode(kMotionBursts);
  life.simulate(0.02);
  EXPECT_EQ(life.detector->selected_mode(), kWristRaises) << "who works out means something else";
}

TEST(Gestures, BurstModeIgnoresRestsFromBeforeItsStart) {
  Life life({{Wrist::lowered, 1}, {Wrist::still, 5}, {Wrist::walking, 10}});
  life.detector->activity = {1, true};
  life.detector->setMode(kMotionBursts);
  EXPECT_EQ(life.simulate(6), States());
  life.detector->setMode(kWristRaises);
  life.detector->activity.code = 16;
  life.simulate(2);
  life.detector->setMode(kMotionBursts);
  EXPECT_EQ(life.simulate(8), States());
}

TEST(Gestures, HostCannotStartAGestureWhileTheWristIsDown) {
  Life life({{Wrist::lowered, 1},
             {Wrist::still, 3},
             {Wrist::raised, 4},
             {Wrist::still, 5},
             {Wrist::lowered, 1},
             {Wrist::still, 5}});
  life.simulate(4);
  life.detector->force();
  EXPECT_EQ(life.detector->state(), none);
  life.simulate(5);
  life.detector->resetGesture();
  life.detector->force();
  EXPECT_EQ(life.detector->state(), held);
  EXPECT_EQ(life.detector->type(), GestureType::forced);
  EXPECT_EQ(life.simulate(8), (States{lowered}));
}
}  // namespace
