#include "tools/run_image/crown.h"

#include <algorithm>
#include <cmath>
#include <iostream>

#include "host/sense/crown.h"
#include "host/text.h"

namespace {
using host::print;

struct CrownMovement {
  const char* name;
  double degrees, seconds;
};
constexpr CrownMovement kMovements[] = {{"a turn ahead", 360, 1},
                                        {"and back, quickly", -360, 0.2},
                                        {"as slow as a clock's hand", 6, 1},
                                        {"a wobble", 0, 0.5},
                                        {"at rest", 0, 1}};

double elapsed_seconds(const host::SensingMachine& machine) {
  return static_cast<double>(machine.chip.now()) / soc::kSecond;
}

// Turns the crown with a smooth beginning and end. Waits a little longer for the last report.
void turn(host::SensingMachine& machine, const CrownMovement& turn, double from) {
  const double start = elapsed_seconds(machine);
  const bool wobbles = std::string_view(turn.name) == "a wobble";
  machine.crown->sensor.angle = [=](double now) {
    const double way = std::min((now - start) / turn.seconds, 1.0);
    return wobbles ? from + 4 * std::sin(way * 20) * (1 - way)
                   : from + turn.degrees * (0.5 - 0.5 * std::cos(way * std::numbers::pi));
  };
  machine.session.run_for(static_cast<soc::Time>(turn.seconds * soc::kSecond) + 30 * soc::kMillisecond);
}
}  // namespace

void show_crown(host::SensingMachine& machine) {
  constexpr u8 kDetents = 9;
  host::SensingHost& driver = machine.host;
  if (host::set_crown_mode(driver, host::CrownMode::rotation) != IoStatus::ok) return;
  ignore(driver.set(kMerva, kDetents, {1}).status);
  machine.session.run_for(100 * soc::kMillisecond);

  int steps = 0;
  driver.on_report = [&](const host::SensingReport& report) {
    if (const auto turn = host::parse_crown_rotation(report)) steps += turn->steps;
  };
  std::cout << "The crown is turned; 200 steps are a turn:\n";
  host::TableRows rows{{"", "the crown", "steps", "felt", "frames", "the core is busy"}};
  double angle = 0;
  for (const CrownMovement& now : kMovements) {
    const auto& detents = machine.always_on.detents;
    const std::size_t felt = detents.size();
    const soc::Time start = machine.chip.core.now(), busy = machine.chip.core.busy();
    const u64 frames = machine.crown->sensor.frames;
    steps = 0;
    turn(machine, now, angle);
    angle += now.degrees;
    const double share = static_cast<double>(machine.chip.core.busy() - busy) /
                         static_cast<double>(machine.chip.core.now() - start);
    rows.push_back({now.name, print("%.0f degrees", now.degrees), print("%d", steps),
                    print("%zu times", detents.size() - felt),
                    print("%llu", static_cast<unsigned long long>(machine.crown->sensor.frames - frames)),
                    print("%.2f %%", 100 * share)});
  }
  std::cout << host::table(rows);
  ignore(host::set_crown_mode(driver, host::CrownMode::none));
}
