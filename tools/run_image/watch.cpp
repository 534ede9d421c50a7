#include "tools/run_image/watch.h"

#include <cmath>
#include <iostream>

#include "host/text.h"
#include "host/watch.h"
#include "tools/run_image/witness.h"

namespace {
using host::print;

struct Scene {
  const char* what;
  double degrees, pulse, lux;
};

// Until the heart is measured as it beats, if that ever happens.
void wait_for_pulse(host::Watch& watch) {
  constexpr int kMostSeconds = 25;
  const auto is_measured = [&] {
    return std::abs(watch.heard.heart_rate.beats_per_minute - watch.pulse) < 3;
  };
  watch.run_for(6 * soc::kSecond);  // the display takes its time, too
  for (int seconds = 6; watch.sensing && !is_measured() && seconds < kMostSeconds; ++seconds)
    watch.run_for(soc::kSecond);
}

// What of it the images that are there can notice.
std::vector<std::string> play(host::Watch& watch, const Scene& scene) {
  const bool has_crown = watch.sensing && watch.sensing->crown;
  const u32 felt = watch.detents_felt();
  watch.set_light(scene.lux);
  watch.pulse = scene.pulse;
  if (has_crown) watch.turn_crown(scene.degrees, 1);
  wait_for_pulse(watch);

  std::vector<std::string> row{scene.what};
  if (has_crown) row.push_back(print("%.0f degrees: %u detents", scene.degrees, watch.detents_felt() - felt));
  if (watch.sensing)
    row.push_back(print("beats %.0f times: %u", scene.pulse, watch.heard.heart_rate.beats_per_minute));
  if (watch.display) row.push_back(print("%.0f lux: %.0f nits", scene.lux, watch.brightness()));
  return row;
}

host::Rows head(const host::Watch& watch) {
  std::vector<std::string> row{""};
  if (watch.sensing && watch.sensing->crown) row.push_back("the crown, and what is felt");
  if (watch.sensing) row.push_back("the heart, as measured");
  if (watch.display) row.push_back("the light, and the display");
  return {row};
}

void show_day(host::Watch& watch) {
  std::cout << "\nall of them are up; on one wrist:\n" << std::flush;
  host::Rows rows = head(watch);
  for (const Scene& scene : {Scene{"indoors, at rest", 90, 62, 300},
                             {"in the dark", 0, 58, 5},
                             {"outside, running", -180, 140, 5000},
                             {"back again", 45, 75, 300}})
    rows.push_back(play(watch, scene));
  std::cout << host::table(rows);
}

// The others go on, and find it again.
void show_restarts(host::Watch& watch) {
  std::cout << "\neach of them is started again, alone:\n" << std::flush;
  host::Rows rows = head(watch);
  const auto restart = [&](host::Machine* machine, const Scene& scene) {
    if (!machine) return;
    watch.restart(*machine);
    watch.heard.heart_rate = {};
    watch.use(*machine);
    rows.push_back(play(watch, scene));
  };
  restart(watch.sensing.get(), {"the sensing image", -90, 62, 5});
  restart(watch.display.get(), {"the display", 90, 80, 530});
  restart(&watch.hub, {"the always-on image", -90, 70, 30});
  std::cout << host::table(rows);
}

std::vector<host::Machine*> machines(host::Watch& watch) {
  std::vector<host::Machine*> machines{&watch.hub, watch.sensing.get(), watch.display.get()};
  std::erase(machines, nullptr);
  return machines;
}
}  // namespace

void run_watch(const RunOptions& options) {
  const auto refuse = [](const std::string& option) {
    throw std::invalid_argument(option + " is for an image alone");
  };
  if (options.no_retention) refuse("--no-retention");
  if (!options.only.empty()) refuse("--only");
  if (!options.choices.empty()) refuse(options.choices.front());
  host::Watch watch(options.images);
  std::deque<Witness> witnesses;
  for (host::Machine* const machine : machines(watch))
    witnesses.emplace_back(*machine, options,
                           std::filesystem::path(machine->session.image.symbols.program).stem());
  play_before(witnesses, [&] {
    watch.boot();
    watch.run_for(options.seconds * soc::kSecond);
    for (Witness& witness : witnesses) witness.begin_scenes();
    watch.use();
    show_day(watch);
    show_restarts(watch);
  });
}
