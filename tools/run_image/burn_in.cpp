#include "tools/run_image/burn_in.h"

#include <algorithm>
#include <iostream>

#include "display/burnin/processor/statistics.h"
#include "host/display/machine.h"
#include "host/text.h"

namespace {
using host::print;

// Ages the upper half of the panel as if it had displayed a clock face for 5000 hours.
void age_panel(soc::Image<soc::Light>& age) {
  constexpr float kHours = 5000;
  for (u32 y = 0; y < age.height / 2; ++y)
    for (u32 x = 0; x < age.width; ++x)
      if (x / 40 % 2) age.at(x, y) = {kHours * 3600, kHours * 3600, kHours * 3600};
}

// Returns the unevenness of a uniformly grey picture in percent.
double picture_unevenness(host::DisplayMachine& machine) {
  machine.driver.wait(machine.driver.show({}, 0x80'8080));
  std::vector<float> blue;
  for (const soc::Light& light : machine.pipe.panel.light().pixels) blue.push_back(light[2]);
  const auto [darkest, brightest] = std::ranges::minmax(blue);
  return 100 * (1 - darkest / brightest);
}
}  // namespace

void show_burn_in() {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  soc::Oled& panel = machine.pipe.panel;
  machine.session.boot();
  driver.connect();
  panel.ages = true;
  driver.wait(driver.show({}, 1));
  age_panel(panel.age);
  std::vector<u32> history;
  for (u32 colour = 0; colour < 3; ++colour)
    for (const soc::Light& each : panel.age.pixels) history.push_back(static_cast<u32>(each[colour] * 32));
  const double before = picture_unevenness(machine);
  driver.start_burn_in_tracking(host::PanelHistoryStore::seal(history));
  const soc::Time busy = machine.chip.core.busy();
  driver.recalculate_burn_in_compensation();
  const soc::Time work = machine.chip.core.busy() - busy;
  machine.session.run_for(soc::kSecond);
  std::cout << print(
      "a panel after years: its worn blue is %.1f%% darker, and %.1f%% once its history is known\n", before,
      picture_unevenness(machine));
  BimRecord losses;
  if (driver.burn_in.report(bic_protocol::kBim, losses) == CallStatus())
    std::cout << print("  the host is told of %.1f%%; compensation maps took %.1f million instructions\n",
                       losses.statistics.highest[2] / 100.0, static_cast<double>(work) / 1e6);
}
