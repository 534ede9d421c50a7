#include "tools/run_image/watch_day.h"

#include <cmath>
#include <functional>
#include <iostream>
#include <map>

#include "host/text.h"
#include "tools/run_image/watch_face.h"

namespace {
using host::print, soc::Wrist;

struct DayPart {
  const char *time, *what;
  Wrist::Movement movement;
  double seconds;
  double pulse, lux;
  double degrees;  // angle by which the crown is turned
  u32 touches;
  bool is_worn = true;
};
constexpr DayPart kDaySchedule[] = {
    {"07:10", "wakes up, and puts it on in the dark", Wrist::fidgeting, 9, 56, 5, 0, 1},
    {"08:35", "walks to work", Wrist::walking, 16, 95, 5000, 0, 0},
    {"12:50", "looks for a place to eat", Wrist::still, 14, 72, 530, 180, 2},
    {"18:20", "runs home", Wrist::running, 16, 145, 1500, 0, 0},
    {"23:05", "takes it off", Wrist::still, 6, 64, 30, 0, 0, false},
};

void print_side_by_side(const std::vector<std::string>& left, const host::TableRows& facts) {
  std::vector<std::string> right;
  std::string text = host::table(facts, "");
  for (std::size_t end; (end = text.find('\n')) != std::string::npos; text.erase(0, end + 1))
    right.push_back(text.substr(0, end));
  const std::size_t indent = left.empty() ? 0 : 3;
  for (std::size_t i = 0; i < std::max(left.size(), right.size() + indent); ++i)
    std::cout << "  " << (i < left.size() ? left[i] + "   " : "")
              << (i >= indent && i - indent < right.size() ? right[i - indent] : "") << '\n';
}

class Wearer {
 public:
  explicit Wearer(host::Watch& watch) : watch_(watch) {
    if (watch_.display) look_at_watch_face();
  }

  void simulate_day_part(const DayPart& part);
  void reload_firmware(host::Machine* machine, const char* image, double lux);

 private:
  bool watch_has_crown() const { return watch_.sensing && watch_.sensing->crown; }
  u32 pulse() const {  // 0: no pulse
    const auto& [beats_per_minute, confidence] = watch_.reported.heart_rate;
    return watch_.reported.is_worn == false || confidence == 0 ? 0 : beats_per_minute;
  }
  bool is_pulse_correct() const { return std::abs(pulse() - watch_.pulse) < 4; }
  double now() const { return static_cast<double>(watch_.hub.chip.now()) / soc::kSecond; }

  void look_at_watch_face();
  void tap(u32 times);
  host::TableRows compare(const DayPart& part, u32 steps_before);

  host::Watch& watch_;
  const char* time_ = "00:00";
  host::Surface face_;
  std::map<double, u32> levels_;  // brightness of the panel at different ambient lights
};

void Wearer::look_at_watch_face() {
  constexpr double kGoal = 100;  // the wearer's goal, in footsteps
  const WatchFace face{time_, pulse(), watch_.reported.steps / kGoal};
  host::DisplayDriver& driver = watch_.display->driver;
  const host::Surface next = paint(driver, {.width = 396, .height = 484}, face.pixel_function());
  driver.wait(driver.show({{next}}));
  if (face_.description.format) driver.session.memory.release(face_.memory);
  face_ = next;
}

void Wearer::tap(u32 times) {
  for (u32 i = 0; i < times; ++i) {
    watch_.touch({6.0 + 5 * i, 12}, 0.1);
    watch_.run_for(soc::kSecond / 10);
  }
}

// Compares the wearer's activity with the images' measurements.
host::TableRows Wearer::compare(const DayPart& part, u32 steps_before) {
  const auto& reported = watch_.reported;
  host::TableRows rows{{"", "he", "the watch"}};
  if (const u32 steps = watch_.hub.board.wrist.step_count(now()))
    rows.push_back({"steps", print("takes %u", steps), print("counts %u", reported.steps - steps_before)});
  if (watch_.sensing) {
    rows.push_back({"heart", print("beats %.0f times a minute", part.pulse),
                    pulse() ? print("measures %u", pulse()) : "measures nothing"});
    const char* known = "does not know";
    if (reported.is_worn) known = *reported.is_worn ? "is worn" : "is not worn";
    rows.push_back({"wrist", part.is_worn ? "wears it" : "is bare", known});
  }
  if (watch_.sensing && part.touches) {
    const u32 before = reported.touches;
    tap(part.touches);
    rows.push_back(
        {"glass", print("touches it: %u", part.touches), print("feels %u", reported.touches - before)});
  }
  if (watch_has_crown() && part.degrees) {
    const u32 before = watch_.detent_count();
    watch_.turn_crown(part.degrees, 1);
    rows.push_back({"crown", print("turns it by %.0f degrees", part.degrees),
                    print("lets him feel %u detents", watch_.detent_count() - before)});
  }
  if (watch_.display)
    rows.push_back(
        {"light", print("is in %.0f lux", part.lux), print("shines with %.0f nits", watch_.brightness())});
  return rows;
}

// The hosts sleep until the wearer looks at the watch.
void Wearer::simulate_day_part(const DayPart& part) {
  const u32 steps_before = watch_.reported.steps;
  time_ = part.time;
  watch_.set_ambient_light(part.lux);
  watch_.pulse = part.pulse;
  if (watch_.sensing) {
    if (part.is_worn)
      watch_.put_on();
    else
      watch_.take_off();
  }
  watch_.hub.board.start_movements({{part.movement, part.seconds}, {Wrist::raised, 0.8}});
  watch_.simulate_idle();
  watch_.run_for(static_cast<soc::Time>((part.seconds + 1) * soc::kSecond));
  if (watch_.display) levels_[part.lux] = watch_.display->panel.brightness();
  watch_.simulate_wearer_actions();
  watch_.run_for(soc::kSecond / 10);  // lets the hosts receive the last reports
  if (watch_.display) look_at_watch_face();
  const host::TableRows rows = compare(part, steps_before);
  std::cout << '\n' << part.time << "  he " << part.what << '\n';
  print_side_by_side(
      watch_.display ? WatchFace::picture_as_text(watch_.display->pipe.picture) : std::vector<std::string>(),
      rows);
  std::cout << std::flush;
}

// Restarts an image while the others continue, and measures the time until each of its functions works again.
void Wearer::reload_firmware(host::Machine* machine, const char* image, double lux) {
  if (!machine) return;
  constexpr double kTimeout = 30;
  const double start = now();
  watch_.reported = {};
  watch_.set_ambient_light(lux);
  // Measured by the image's own clock, which can be some milliseconds behind the always-on image's clock.
  const soc::Time started = machine->chip.now();
  watch_.restart(*machine);
  std::cout << print("  %-19s is up after %.1f ms", image,
                     static_cast<double>(machine->chip.now() - started) / soc::kMillisecond)
            << std::flush;
  watch_.start_host_services(*machine);

  struct Feature {
    const char* name;
    std::function<bool()> is_back;
  };
  std::vector<Feature> missing;
  if (watch_.display) {
    look_at_watch_face();
    std::cout << print(", the picture %.1f", now() - start);
    missing.push_back({"its brightness", [&] { return watch_.display->panel.brightness() == levels_[lux]; }});
  }
  if (watch_has_crown())
    missing.push_back({"the crown", [&, felt = watch_.detent_count()] {
                         watch_.turn_crown(30, 0.2);
                         return watch_.detent_count() > felt;
                       }});
  if (watch_.sensing) {
    missing.push_back({"touches", [&] {
                         tap(1);
                         return watch_.reported.touches > 0;
                       }});
    missing.push_back({"the pulse", [&] { return is_pulse_correct(); }});
  }
  while (!missing.empty() && now() - start < kTimeout) {
    // If a tap disturbs the start of the touch device, `sensefw_wx72` ignores taps until a pause of 0.3 seconds.
    watch_.run_for(soc::kSecond * 3 / 10);
    std::erase_if(missing, [&](const Feature& ability) {
      const bool is_back = ability.is_back();
      if (is_back) std::cout << print(", %s %.1f", ability.name, now() - start) << std::flush;
      return is_back;
    });
  }
  for (const Feature& ability : missing) std::cout << ", " << ability.name << " never";
  std::cout << std::endl;
}
}  // namespace

void simulate_day_with_watch(host::Watch& watch) {
  Wearer wearer(watch);
  std::cout << "\na day of its wearer, whose watch sleeps until he looks at it:\n";
  for (const DayPart& part : kDaySchedule) wearer.simulate_day_part(part);
  std::cout << "\neach image is started again, alone; and all is there again, after so many seconds:\n";
  if (watch.sensing) watch.put_on();
  wearer.reload_firmware(watch.sensing.get(), "the sensing image", 530);
  wearer.reload_firmware(watch.display.get(), "the display", 30);
  wearer.reload_firmware(&watch.hub, "the always-on image", 530);
}
