#include "tools/run_image/touches.h"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <map>
#include <set>

#include "host/sense/touches.h"
#include "host/text.h"

namespace {
using host::print;

constexpr double kTouchDuration = 0.6;  // in seconds

soc::Finger finger_at(double progress) { return {4 + 14 * progress, 6 + 18 * progress}; }

const char* name_of(ContactPhase contact) {
  switch (contact) {
    case ContactPhase::touched_down: return "touched down";
    case ContactPhase::touching: return "touching";
    case ContactPhase::just_accepted: return "accepted";
    case ContactPhase::accepted: return "touches";
    case ContactPhase::just_released: return "released";
    case ContactPhase::released: return "still there";
    case ContactPhase::lifted: return "lifted";
    default: return "gone";
  }
}

double elapsed_seconds(const host::SensingMachine& machine) {
  return static_cast<double>(machine.chip.core.now()) / soc::kSecond;
}

void start_touch_device(host::SensingMachine& machine) {
  host::SensingHost& driver = machine.host;
  const bool is_calibrated_by_host = driver.devices[kTouch].properties.contains("cal-MtCl");
  if (is_calibrated_by_host && host::calibrate_touch(driver) != IoStatus::ok)
    throw std::runtime_error("the sensing image refuses the calibration of the touch glass");
  ignore(driver.trigger(kTouch));
  machine.session.run_for(1200 * soc::kMillisecond);
}

void simulate_finger_stroke(host::SensingMachine& machine) {
  host::SensingHost& driver = machine.host;
  const double start = elapsed_seconds(machine) + 0.1;
  machine.touch->scan([start](double seconds) {
    const double progress = (seconds - start) / kTouchDuration;
    return progress < 0 || progress > 1 ? std::vector<soc::Finger>{} : std::vector{finger_at(progress)};
  });

  host::TableRows rows{{"after", "the finger is at", "the host hears", ""}};
  double last = -1, farthest = 0;
  ContactPhase last_class = ContactPhase::none;
  driver.on_report = [&](const host::SensingReport& report) {
    const auto touches = host::parse_touches(report);
    if (!touches || touches->contacts.empty()) return;
    constexpr double kInterval = 0.1;
    const double seconds = touches->seconds - start;
    const host::Contact& contact = touches->contacts[0];
    const soc::Finger finger = finger_at(std::clamp(seconds / kTouchDuration, 0.0, 1.0));
    if (contact.phase == ContactPhase::accepted)
      farthest = std::max(farthest, std::hypot(contact.x - finger.x, contact.y - finger.y));
    if (contact.phase == last_class && seconds - last < kInterval) return;
    last = seconds;
    last_class = contact.phase;
    rows.push_back({print("%.0f ms", 1000 * seconds), print("%.1f, %.1f mm", finger.x, finger.y),
                    print("%.1f, %.1f mm", contact.x, contact.y), name_of(contact.phase)});
  };
  machine.session.run_for(900 * soc::kMillisecond);
  driver.on_report = nullptr;
  std::cout << "A finger is drawn over the glass:\n" << host::table(rows);
  std::cout << print("It was never farther than %.1f mm from its contact.\n", farthest);
}

using Fingers = std::vector<soc::Finger>;
struct Scene {
  const char* name;
  Fingers (*at)(double progress);  // `progress`: progress from 0 to 1
};
const Scene kScenes[] = {
    {"nothing", [](double) { return Fingers{}; }},
    {"a finger that rests",
     [](double) {
       return Fingers{{11, 15}};
     }},
    {"four light fingers",
     [](double) {
       return Fingers{{3, 4, 0.3}, {19, 4, 0.3}, {3, 27, 0.3}, {19, 27, 0.3}};
     }},
    {"two fingers that meet",
     [](double progress) {
       return Fingers{{11, 4 + 11 * progress}, {11, 28 - 11 * progress}};
     }},
    {"a swipe from the edge",
     [](double progress) {
       return Fingers{{11, -6 + 24 * progress}};
     }},
    {"a palm",
     [](double) {
       Fingers palm;
       for (double y = 0; y < 32; y += 4)
         for (double x = 0; x <= 24; x += 4) palm.push_back({x, y, 0.5});
       return palm;
     }},
};

const char* name_of(ContactStatus status) {
  switch (status) {
    case ContactStatus::large_object: return "large object";
    case ContactStatus::merged: return "merged finger";
    case ContactStatus::rejected:
    case ContactStatus::held_back: return "no finger";
    case ContactStatus::wide:
    case ContactStatus::persistently_wide: return "wide finger";
    default: return "finger";
  }
}

// Shows the reports for each scene, and the number of instructions per frame.
void show_touch_scenes(host::SensingMachine& machine) {
  host::TableRows rows{{"on the glass", "the host hears of", "instructions for a frame"}};
  for (const Scene& scene : kScenes) {
    machine.touch->scan([](double) { return Fingers{}; });
    machine.session.run_for(300 * soc::kMillisecond);
    const double start = elapsed_seconds(machine);
    machine.touch->scan(
        [&](double seconds) { return scene.at(std::min((seconds - start) / kTouchDuration, 1.0)); });
    std::map<std::string, std::set<u8>> contacts;
    machine.host.on_report = [&](const host::SensingReport& report) {
      const auto touches = host::parse_touches(report);
      if (!touches) return;
      for (const host::Contact& contact : touches->contacts)
        contacts[name_of(contact.status)].insert(contact.id);
    };
    const soc::Time busy = machine.chip.core.busy();
    machine.session.run_for(static_cast<soc::Time>(kTouchDuration * soc::kSecond));
    machine.host.on_report = nullptr;
    const double frames = kTouchDuration * soc::kSecond / soc::TouchController::kScanPeriod;
    std::string heard;
    for (const auto& [name, ids] : contacts)
      heard +=
          print("%s%zu %s%s", heard.empty() ? "" : ", ", ids.size(), name.c_str(), ids.size() > 1 ? "s" : "");
    rows.push_back({scene.name, heard.empty() ? "nothing" : heard,
                    print("%.0f", static_cast<double>(machine.chip.core.busy() - busy) / frames)});
  }
  machine.touch->scan([](double) { return Fingers{}; });
  // The firmware of the raw glass can ignore touches until 0.7 seconds after the palm.
  machine.session.run_for(soc::kSecond);
  std::cout << host::table(rows);
}

// Measures the position error for fingers on a grid across the glass.
void measure_accuracy(host::SensingMachine& machine) {
  struct Region {
    const char* name;
    u32 tried = 0, accepted = 0;
    double farthest = 0;
  } inside{"inside"}, at_edge{"at the edges"};
  for (double y = 0; y <= 31; y += 31 / 5.0)
    for (double x = 0; x <= 22; x += 22 / 4.0) {
      machine.touch->scan([](double) { return Fingers{}; });
      machine.session.run_for(80 * soc::kMillisecond);
      double error = -1;
      machine.host.on_report = [&](const host::SensingReport& report) {
        const auto touches = host::parse_touches(report);
        if (touches && touches->contacts.size() == 1 && touches->contacts[0].phase == ContactPhase::accepted)
          error = std::hypot(touches->contacts[0].x - x, touches->contacts[0].y - y);
      };
      machine.touch->scan([&](double) { return Fingers{{x, y}}; });
      machine.session.run_for(150 * soc::kMillisecond);
      machine.host.on_report = nullptr;
      Region& region = x > 3 && x < 19 && y > 3 && y < 28 ? inside : at_edge;
      ++region.tried;
      region.accepted += error >= 0;
      region.farthest = std::max(region.farthest, error);
    }
  machine.touch->scan([](double) { return Fingers{}; });
  host::TableRows rows{{"a finger", "becomes a contact", "which is away from it by at most"}};
  for (const Region& region : {inside, at_edge})
    rows.push_back({region.name, print("%u of %u times", region.accepted, region.tried),
                    print("%.1f mm", region.farthest)});
  std::cout << host::table(rows);
}
}  // namespace

void show_touches(host::SensingMachine& machine) {
  start_touch_device(machine);
  simulate_finger_stroke(machine);
  show_touch_scenes(machine);
  measure_accuracy(machine);
}
