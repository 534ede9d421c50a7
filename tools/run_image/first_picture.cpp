// The host's boot loader uses the display before the driver starts. Then the driver queries the display.
#include "tools/run_image/first_picture.h"

#include <iostream>

#include "host/display/machine.h"
#include "host/text.h"

namespace {
using host::print;

double milliseconds(soc::Time time) { return static_cast<double>(time) / soc::kMillisecond; }
}  // namespace

void show_first_picture() {
  host::DisplayMachine machine;
  machine.boot();
  machine.session.run_for(soc::kSecond / 5);  // until the panel's link is established
  host::BootLoader& loader = machine.boot_loader;
  std::cout << "before there is a driver, the boot loader learns the display's modes:\n";
  for (const auto& mode : loader.modes<BootTimingMode>(kBootGetTimingModes))
    std::cout << print("  %u x %u at %u hertz\n", mode.width, mode.height, mode.rate >> 16);

  const host::Surface logo = machine.driver.allocate(machine.pipe.picture.width, machine.pipe.picture.height);
  const soc::Time start = machine.chip.now();
  bool is_shown = false;
  machine.pipe.on_picture = [&](const soc::Picture&) { is_shown = true; };
  const IoStatus status = loader.request(kBootSetSurface, loader.describe(logo));
  if (status == IoStatus::ok && machine.session.run_until([&] { return is_shown; }))
    std::cout << print("  and shows a picture, %.1f ms later it is on the panel\n",
                       milliseconds(machine.chip.now() - start));

  machine.driver.connect();
  machine.session.run_for(soc::kSecond / 10);
  const soc::Time before = machine.chip.core.busy();
  constexpr u32 kCalls = 100;
  for (u32 i = 0; i < kCalls; ++i) machine.driver.link.call(host_calls::display_width);
  std::cout << print(
      "a question of the driver takes %lu instructions; the display has shown it %zu settings and %zu "
      "figures\n",
      (machine.chip.core.busy() - before) / kCalls, machine.driver.properties.size(),
      machine.driver.numbers.size() + machine.driver.registry.shown.size());
}
