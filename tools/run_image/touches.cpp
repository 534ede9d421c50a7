#include "tools/run_image/touches.h"

#include <algorithm>
#include <cmath>
#include <iostream>

#include "host/sense/touches.h"
#include "host/text.h"

namespace {
using host::print;

constexpr double kDuration = 0.6;  // seconds

soc::Finger finger_at(double way) { return {4 + 14 * way, 6 + 18 * way}; }

const char* name_of(ContactClass contact) {
  switch (contact) {
    case ContactClass::touched_down: return "touched down";
    case ContactClass::touching: return "touching";
    case ContactClass::now_accepted: return "accepted";
    case ContactClass::accepted: return "touches";
    case ContactClass::now_released: return "released";
    case ContactClass::released: return "still there";
    case ContactClass::lifted: return "lifted";
    default: return "gone";
  }
}
}  // namespace

void show_touches(host::SensingMachine& machine) {
  host::SensingHost& driver = machine.host;
  const bool is_calibrated_by_host = driver.devices[kTouch].properties.contains("cal-MtCl");
  if (is_calibrated_by_host && host::calibrate_touch(driver) != IoStatus::ok)
    throw std::runtime_error("the glass cannot be calibrated");
  ignore(driver.trigger(kTouch));
  machine.session.run_for(1200 * soc::kMillisecond);
  const double start = static_cast<double>(machine.chip.core.now()) / soc::kSecond + 0.1;
  machine.touch->scan([start](double seconds) {
    const double way = (seconds - start) / kDuration;
    return way < 0 || way > 1 ? std::vector<soc::Finger>{} : std::vector{finger_at(way)};
  });

  host::Rows rows{{"after", "the finger is at", "the host hears", ""}};
  double last = -1, farthest = 0;
  ContactClass last_class = ContactClass::none;
  driver.on_report = [&](const host::SensingReport& report) {
    const auto touches = host::as_touches(report);
    if (!touches || touches->contacts.empty()) return;
    constexpr double kInterval = 0.1;
    const double seconds = touches->seconds - start;
    const host::Contact& contact = touches->contacts[0];
    const soc::Finger finger = finger_at(std::clamp(seconds / kDuration, 0.0, 1.0));
    if (contact.contact_class == ContactClass::accepted)
      farthest = std::max(farthest, std::hypot(contact.x - finger.x, contact.y - finger.y));
    if (contact.contact_class == last_class && seconds - last < kInterval) return;
    last = seconds;
    last_class = contact.contact_class;
    rows.push_back({print("%.0f ms", 1000 * seconds), print("%.1f, %.1f mm", finger.x, finger.y),
                    print("%.1f, %.1f mm", contact.x, contact.y), name_of(contact.contact_class)});
  };
  machine.session.run_for(900 * soc::kMillisecond);
  driver.on_report = nullptr;
  machine.touch->scan([](double) { return std::vector<soc::Finger>{}; });
  std::cout << "A finger is drawn over the glass:\n" << host::table(rows);
  std::cout << print("It was never farther than %.1f mm from its contact.\n", farthest);
}
