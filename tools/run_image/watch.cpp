#include "tools/run_image/watch.h"

#include <iostream>

#include "host/text.h"
#include "host/watch.h"

namespace {
using host::print;

void show_log(host::Session& session, const std::string& image) {
  session.syslog.on_line = [image](const host::LogLine& line) {
    std::cout << image << ": " << to_text(line) << '\n';
  };
}

void show_hour(host::Watch& watch) {
  const struct {
    const char* name;
    double degrees, pulse, lux;
  } kScenes[] = {{"indoors, at rest", 90, 62, 300},
                 {"in the dark", 0, 58, 5},
                 {"outside, running", -180, 140, 5000},
                 {"back again", 45, 75, 300}};
  host::Rows rows{{"", "crown", "detents felt", "heart", "measured", "light", "display"}};
  for (const auto& [name, degrees, pulse, lux] : kScenes) {
    const u32 felt = watch.detents_felt();
    watch.set_light(lux);
    watch.pulse = pulse;
    if (watch.sensing && watch.sensing->crown) watch.turn_crown(degrees, 1);
    watch.run_for(25 * soc::kSecond);
    rows.push_back({name, print("%.0f degrees", degrees), print("%u", watch.detents_felt() - felt),
                    print("%.0f", pulse), print("%u", watch.heart_rate.beats_per_minute),
                    print("%.0f lux", lux), watch.display ? print("%.0f nits", watch.brightness()) : "none"});
  }
  std::cout << host::table(rows);
}
}  // namespace

void run_watch(const RunOptions& options) {
  host::Watch watch(options.images);
  show_log(watch.hub.session, "hubfw");
  if (watch.display) show_log(watch.display->session, "dispfw");
  watch.boot();
  watch.run_for(options.seconds * soc::kSecond);
  std::cout << "\nall of them are up; on one wrist:\n";
  watch.use();
  show_hour(watch);
}
