#include "tools/run_image/hub_day.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <numbers>
#include <utility>

#include "host/hub/motion_log.h"
#include "host/hub/motion_reports.h"
#include "host/text.h"
#include "hub/motion/attitude/gyro_protocol.h"
#include "hub/motion/attitude/reports.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/fall/reports.h"
#include "hub/motion/gesture/protocol.h"

namespace {
using host::print;
using soc::Wrist;

constexpr struct {
  const char* name;
  Wrist::MovementPhase phase;
} kDayPhases[] = {
    {"lets the arm hang", {Wrist::lowered, 1}},
    {"rests", {Wrist::still, 9}},
    {"walks", {Wrist::walking, 25}},
    {"looks at the watch", {Wrist::raised, 0.8}},
    {"reads", {Wrist::still, 3}},
    {"lowers it", {Wrist::lowered, 0.8}},
    {"climbs stairs", {Wrist::climbing_stairs, 20}},
    {"runs", {Wrist::running, 20}},
    {"takes the handlebar", {Wrist::forward, 1}},
    {"cycles", {Wrist::cycling, 25}},
};

// Returns the angle between the watch's face and the horizontal in degrees; 0 if the face is up.
double tilt(const soc::Quaternion& orientation) {
  return std::acos(rotate(orientation, {0, 0, 1}).z) * 180 / std::numbers::pi;
}

// The latest report of each kind since the previous call of read().
struct LatestReports {
  std::string activity, steps, floors, tilt, gestures;
  std::vector<std::string> log;

  void read(host::HubService& motion, host::HubService& attitude, host::HubService& wrist,
            host::MotionLogReader& reader) {
    for (const auto& report : host::reports_of<ActivityReport>(motion))
      activity = host::activity_name(report.activity);
    for (const auto& report : host::reports_of<StepReport>(motion)) {
      steps = print("%u", report.steps);
      floors = print("%u", report.floors_up);
    }
    std::ranges::move(reader.read(std::exchange(motion.reports, {})), std::back_inserter(log));
    for (const auto& report : std::exchange(attitude.reports, {})) {
      const auto [x, y, z, w] = Reader(report.data).read<DeviceMotionReport>().attitude;
      tilt = print("%.0f", ::tilt({x, y, z, w}));
    }
    gestures.clear();
    for (const auto& report : std::exchange(wrist.reports, {})) {
      constexpr const char* kStates[] = {"", "", "raised", "held", "abandoned", "lowered"};
      const u8 state = Reader(report.data).read<GestureReport>().state;
      if (state < std::size(kStates))
        gestures += (gestures.empty() ? "" : ", ") + std::string(kStates[state]);
    }
  }
};
}  // namespace

void show_day(host::HubMachine& machine) {
  auto& motion = machine.driver.service("qvra");
  auto& gestures = machine.driver.service("gesture");
  auto& attitude = machine.driver.service("devmotion6");
  const GestureControlCommand may_wake{.control = GestureControlCommand::kAllowHostWake, .option = 1};
  ignore(motion
             .command(kMotionCommandCode,
                      bytes_of(Configuration{.activity_reports = 1, .step_reports = 1, .log_level = 1}))
             .status);
  ignore(motion.command(kMotionCommandCode, bytes_of(GyroBiasFit{}))
             .status);  // tells the image that the gyroscope has no bias at any temperature
  ignore(attitude.set(kReportInterval, u32{100'000}));
  ignore(gestures.command(kGestureCommandCode, bytes_of(may_wake)).status);

  std::vector<Wrist::MovementPhase> phases;
  for (const auto& [name, phase] : kDayPhases) phases.push_back(phase);
  machine.board.start_movements(phases);

  std::cout << "\nits wearer's day, and what the watch says about it at the end of each part:\n";
  host::TableRows rows{
      {"seconds", "the wearer", "activity", "gestures", "steps", "taken", "floors", "tilt", "really"}};
  LatestReports reported;
  host::MotionLogReader reader(machine.session.image);
  for (const auto& [name, phase] : kDayPhases) {
    machine.session.run_for(static_cast<soc::Time>(phase.seconds * soc::kSecond));
    reported.read(motion, attitude, gestures, reader);
    const double now = 1e-9 * static_cast<double>(machine.chip.now());
    rows.push_back({host::seconds(machine.chip.now()), name, reported.activity, reported.gestures,
                    reported.steps, print("%u", machine.board.wrist.step_count(now)), reported.floors,
                    reported.tilt, print("%.0f", tilt(machine.board.wrist.pose(now).orientation))});
  }
  std::cout << host::table(rows) << "the motion algorithms' log ends like this:\n";
  for (const std::string& line : std::span(reported.log).last(std::min<u64>(reported.log.size(), 10)))
    std::cout << "  " << line.substr(0, line.find('\n')) << '\n';
}

// Shows the reports about a fall, but not the movement that the image has recorded around the impact.
void show_fall(host::HubMachine& machine) {
  auto& motion = machine.driver.service("qvra");
  ignore(motion.command(kMotionCommandCode, bytes_of(Configuration{.fall_statistics = 3, .detects_falls = 1}))
             .status);
  machine.board.start_movements({{Wrist::lowered, 1}, {Wrist::walking, 6}, {Wrist::tumbling, 13.5}});
  machine.session.run_for(7 * soc::kSecond);
  motion.reports.clear();
  const soc::Time start = machine.chip.now();
  machine.session.run_for(13.5 * soc::kSecond);

  std::cout << "\nthe wearer falls at " << host::seconds(start) << ", and lies there:\n";
  constexpr u8 kTold[] = {ImpactReport{}.code, FallStatusReport{}.code, EarlyEvaluationReport{}.code,
                          FallDistanceReport{}.code, MotionAlarmReport{}.code};
  host::TableRows rows;
  for (const auto& report : std::exchange(motion.reports, {}))
    if (std::ranges::count(kTold, std::to_integer<u8>(report.data.at(0))))
      rows.push_back({print("%.6f", 1e-6 * static_cast<double>(report.time)),
                      host::describe_motion_report(report.data)});
  std::cout << host::table(rows);
}
