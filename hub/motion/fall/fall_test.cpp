#include "hub/motion/fall/fall.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "hub/motion/fall/native/host.h"
#include "soc/hub/wrist.h"

namespace {
using soc::WatchPlacement, soc::Wrist;

struct Fall : testing::Test {
  Fall() { fall.visitConfigure(Configuration{.fall_statistics = 3, .detects_falls = 1}); }

  // Simulates all sensors during the given movements. The simulated device motion has no errors.
  void simulate(std::vector<Wrist::MovementPhase> phases, WatchPlacement worn = {}) {
    constexpr double kRange = 32;
    double seconds = 0;
    for (const auto& phase : phases) seconds += phase.seconds;
    const Wrist wrist(std::move(phases), 0, worn);
    std::mt19937 random;
    std::normal_distribution<double> noise(0, 0.002);
    for (u32 i = 1; i < 800 * seconds; ++i) {
      const double now = i / 800.0;
      host.time = begin + static_cast<u64>(1e6 * now);
      const auto readings = wrist.readings_at(now);
      const auto measure = [&](double g) {
        return static_cast<float>(std::clamp(g + noise(random), -kRange, kRange));
      };
      const auto& [x, y, z] = readings.acceleration;
      const AccelerometerSample sample{{measure(x), measure(y), measure(z)}, host.time};
      fall.onFastAccel(sample);
      const auto& [turn_x, turn_y, turn_z] = readings.rotation;
      const Vector3 rotation{static_cast<float>(turn_x), static_cast<float>(turn_y),
                             static_cast<float>(turn_z)};
      if (i % 4 == 0) fall.add_rotation({kDegreesPerRadian * rotation, 25, host.time});
      if (i % 8) continue;
      fall.onAccel(sample);
      const auto pose = wrist.pose(now).orientation;
      LowRateDeviceMotionSample motion{.time = host.time, .gyroscope_is_off = 0, .is_moving = 0};
      motion.attitude = {static_cast<float>(pose.x), static_cast<float>(pose.y), static_cast<float>(pose.z),
                         static_cast<float>(pose.w)};
      motion.rotation_rate = rotation;
      motion.user_acceleration = sample.acceleration - quatDownAxis(motion.attitude);
      fall.onDeviceMotion(motion);
      if (i % 160 == 0) fall.onPressureSample({host.time, static_cast<float>(readings.pressure)});
      if (i % 2048 == 0) fall.history.rhythm.bandTime[2] = host.time;
    }
  }

  u64 begin = 0;  // in microseconds
  RecordingFallHost host;
  QVRHMXFall fall{host};
};

struct Story {
  const char* name;
  std::vector<Wrist::MovementPhase> phases;
  FallAlert end;  // the last state that was reported to the host
  u64 reason;
  u8 simulated = 0;
};
void PrintTo(const Story& story, std::ostream* out) { *out << story.name; }

struct FallScenarios : Fall, testing::WithParamInterface<Story> {};

TEST_P(FallScenarios, EndWithTheExpectedAlert) {
  const auto& [name, phases, end, reason, simulated] = GetParam();
  fall.visitConfigure(Configuration{.fall_statistics = 3, .simulates_fall = simulated, .detects_falls = 1});
  simulate(phases);
  FallAlert alert = FallAlert::none;
  for (const auto& report : host.all<ImpactReport>()) alert = report.impact.alertStatus;
  EXPECT_EQ(alert, end);
  EXPECT_EQ(host.last_alert_reasons() & reason, reason) << std::hex << host.last_alert_reasons();

  EXPECT_EQ(host.all<MotionAlarmReport>().empty(), end == FallAlert::none);
}

TEST_F(Fall, HasTheSameClassHoweverTheWatchIsWorn) {
  for (const auto arm : {WatchPlacement::left, WatchPlacement::right})
    for (const auto crown : {WatchPlacement::left, WatchPlacement::right}) {
      host.reports.clear();
      fall.set_wrist_turned(arm != crown);
      simulate({{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::tumbling, 50}}, {arm, crown});
      begin = host.time + 60'000'000;
      const auto impacts = host.all<ImpactReport>();
      ASSERT_FALSE(impacts.empty());
      EXPECT_EQ(impacts.back().impact.orientationClass, 2) << "arm " << arm << ", crown " << crown;
      EXPECT_EQ(impacts.back().impact.isFall, 1) << "arm " << arm << ", crown " << crown;
    }
}

TEST_F(Fall, IsDiscardedWhenTheDetectionIsSwitchedOff) {
  simulate({{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::tumbling, 7}});
  EXPECT_TRUE(fall.needs_gyroscope());
  fall.visitConfigure(Configuration{.fall_statistics = 3});
  EXPECT_FALSE(fall.needs_gyroscope());
  host.reports.clear();
  begin = host.time + 60'000'000;
  fall.visitConfigure(Configuration{.last_fall_answer = 1, .fall_statistics = 3, .detects_falls = 1});
  simulate({{Wrist::still, 30}});
  EXPECT_TRUE(host.all<MotionAlarmReport>().empty());
  EXPECT_TRUE(host.all<ImpactReport>().empty());
}

// The accelerometer is suspended for an hour after the fall.
TEST_F(Fall, IsDiscardedAfterALongGapInTheSamples) {
  simulate({{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::tumbling, 8}});
  ASSERT_TRUE(host.all<MotionAlarmReport>().empty());
  begin = host.time + 3'600'000'000;
  simulate({{Wrist::still, 30}});
  EXPECT_TRUE(host.all<MotionAlarmReport>().empty());
}

TEST_F(Fall, CanBeSimulatedByTheHost) {
  struct {
    u8 event;
    u32 alarm;  // 0: no alarm
    FallAlert alert;
  } const cases[] = {{1, kFallAlarm, FallAlert::sent},
                     {2, 0, FallAlert::none},
                     {3, 0, FallAlert::cancelled},
                     {4, 0, FallAlert::simulated},
                     {5, kNearFallAlarm, FallAlert::none}};
  for (const auto& [event, alarm, alert] : cases) {
    host.reports.clear();
    fall.visitConfigure(Configuration{
        .last_fall_answer = 1, .fall_statistics = 3, .simulates_fall = event, .detects_falls = 1});
    simulate({{Wrist::still, 0.1}});
    const auto impacts = host.all<ImpactReport>();
    ASSERT_EQ(impacts.size(), 1u) << int{event};
    EXPECT_EQ(impacts[0].impact.alertStatus, alert);
    EXPECT_EQ(impacts[0].impact.simulatedEvent, event);
    const auto alarms = host.all<MotionAlarmReport>();
    EXPECT_EQ(alarms.empty() ? 0 : alarms[0].trigger, alarm);
  }
}

INSTANTIATE_TEST_SUITE_P(
    Fall, FallScenarios,
    testing::Values(
        Story{"lies",
              {{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::tumbling, 50}},
              FallAlert::sent,
              kEmergencyCallSent},
        Story{"lies at first",
              {{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::tumbling, 25}, {Wrist::walking, 20}},
              FallAlert::cancelled,
              kNoReason},
        Story{"goes on",
              {{Wrist::lowered, 1}, {Wrist::walking, 10}, {Wrist::tumbling, 3}, {Wrist::walking, 30}},
              FallAlert::none,
              kRegularArmTurns},
        Story{"works hard",
              {{Wrist::lowered, 1},
               {Wrist::running, 20, 1.2, 1.5},
               {Wrist::exercising, 20, 2, 12},
               {Wrist::raised, 0.2},
               {Wrist::still, 20}},
              FallAlert::none,
              kNoReason},
        Story{"drops it", {{Wrist::still, 8}, {Wrist::falling, 20}}, FallAlert::none, kNoReason},
        Story{"lies somewhere", {{Wrist::still, 50}}, FallAlert::none, kNoMotionAtAll, 6},
        Story{"lies somewhere, but counts", {{Wrist::still, 50}}, FallAlert::sent, kEmergencyCallSent, 7}),
    [](const auto& info) { return "Story" + std::to_string(info.index); });
}  // namespace
