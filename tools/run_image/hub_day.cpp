#include "tools/run_image/hub_day.h"

#include <iostream>

#include "common/reader.h"
#include "host/text.h"
#include "hub/motion/activity/activity_code.h"
#include "hub/motion/core/commands.h"
#include "hub/motion/core/reports.h"
#include "hub/motion/gesture/protocol.h"

namespace {
using host::print;
using soc::Wrist;

constexpr struct {
  const char* name;
  Wrist::Phase phase;
} kDay[] = {
    {"lets the arm hang", {Wrist::lowered, 1}},
    {"rests", {Wrist::still, 9}},
    {"walks", {Wrist::walking, 25}},
    {"looks at the watch", {Wrist::raised, 0.8}},
    {"reads", {Wrist::still, 3}},
    {"lowers it", {Wrist::lowered, 0.8}},
    {"climbs stairs", {Wrist::climbing, 20}},
    {"runs", {Wrist::running, 20}},
    {"takes the handlebar", {Wrist::forward, 1}},
    {"cycles", {Wrist::cycling, 25}},
};

std::string name_of(u32 activity) {
  constexpr struct {
    u32 code;
    const char* name;
  } kNames[] = {{kResting, "resting"},       {kStill, "still"},
                {kMoving, "moving"},         {kWalking, "walking"},
                {kRunning, "running"},       {kCycling, "cycling"},
                {kGentle, "gentle"},         {kExercise, "exercise"},
                {kFastTravel, "travelling"}, {0, ""}};
  for (const auto& [code, name] : kNames)
    if (code == activity) return name;
  return print("%#x", activity);
}

// The last report of a kind since the ones before were looked at.
struct Told {
  std::string activity, steps, gestures;

  void take(host::HubService& motion, host::HubService& wrist) {
    for (const auto& report : std::exchange(motion.reports, {})) {
      const u8 code = std::to_integer<u8>(report.data.at(0));
      if (code == ActivityReport{}.code)
        activity = name_of(Reader(report.data).read<ActivityReport>().activity);
      if (code == StepReport{}.code) steps = print("%u", Reader(report.data).read<StepReport>().steps);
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
  const ControlGestures may_wake{.control = ControlGestures::kMayWake, .option = 1};
  ignore(motion.command(kMotionCommand, bytes_of(Configuration{.activity_reports = 1, .step_reports = 1}))
             .status);
  ignore(gestures.command(kGestureCommand, bytes_of(may_wake)).status);

  std::vector<Wrist::Phase> phases;
  for (const auto& [name, phase] : kDay) phases.push_back(phase);
  machine.board.wear(phases);

  std::cout << "\nits wearer's day, and what the watch says about it at the end of each part:\n";
  host::Rows rows{{"seconds", "the wearer", "activity", "gestures", "steps", "taken"}};
  Told told;
  for (const auto& [name, phase] : kDay) {
    machine.session.run_for(static_cast<soc::Time>(phase.seconds * soc::kSecond));
    told.take(motion, gestures);
    rows.push_back({host::seconds(machine.chip.now()), name, told.activity, told.gestures, told.steps,
                    print("%u", machine.board.wrist.steps(1e-9 * static_cast<double>(machine.chip.now())))});
  }
  std::cout << host::table(rows);
}
