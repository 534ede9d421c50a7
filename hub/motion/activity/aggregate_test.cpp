#include "hub/motion/activity/aggregate.h"

#include <gtest/gtest.h>

#include "hub/motion/native/wearer.h"

namespace {
using soc::Wrist;

struct Life : ActivityListener {
  explicit Life(std::vector<Wrist::Phase> phases, u32 seed = 7) : wearer(std::move(phases), seed) {}

  void live(double seconds) {
    wearer.live(seconds, [&](const Wearer::Sample& sample) {
      activity.add_magnetometer(sample.field);
      activity.add(sample.acceleration, sample.time);
    });
  }
  void on_change(const ActivityResult& result) override { codes.push_back(result.state.activityCode); }
  void on_steps(const StepRecord& record) override { steps.push_back(record); }
  void on_session() override { ++sessions; }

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
  Wrist::Phase phase;
  u32 code;
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class Activities : public testing::TestWithParam<Case> {};

// People whom the model was not made of.
TEST_P(Activities, AreKnownAndTheirStepsCounted) {
  const auto& [name, posture, phase, code] = GetParam();
  Life life({{posture, 1}, phase, {Wrist::still, 10}});
  life.live(1 + phase.seconds);
  EXPECT_EQ(life.codes.back(), code);
  life.live(8);
  const double taken = life.wearer.wrist.steps(100);
  EXPECT_NEAR(life.activity.stepCount(), taken, 0.05 * taken);
}
INSTANTIATE_TEST_SUITE_P(
    , Activities,
    testing::Values(Case{"resting", Wrist::raised, {Wrist::still, 40}, kResting},
                    Case{"at a desk", Wrist::raised, {Wrist::fidgeting, 40}, kMoving},
                    Case{"walking", Wrist::lowered, {Wrist::walking, 80}, kWalking},
                    Case{"strolling", Wrist::lowered, {Wrist::walking, 80, 0.9, 0.8}, kWalking},
                    Case{"marching", Wrist::lowered, {Wrist::walking, 80, 1.1, 1.2}, kWalking},
                    Case{"going upstairs", Wrist::lowered, {Wrist::climbing, 60, 1.02, 1.1}, kWalking},
                    Case{"going downstairs", Wrist::lowered, {Wrist::descending, 60, 1.02, 0.9}, kWalking},
                    Case{"running", Wrist::lowered, {Wrist::running, 80, 1.03, 1.05}, kRunning},
                    Case{"cycling", Wrist::forward, {Wrist::cycling, 60, 1.05, 1.1}, kCycling}),
    [](const auto& info) {
      std::string name = info.param.name;
      std::ranges::replace(name, ' ', '_');
      return name;
    });
}  // namespace
