#include "host/display/machine.h"
#include "tools/run_image/work/work.h"

void count_display() {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.boot();
  driver.connect();
  machine.session.run_until([&] { return machine.panel.is_on(); });
  const host::Surface surfaces[] = {driver.allocate(396, 484), driver.allocate(396, 484)};
  const auto show = [&](u32 frames) {
    for (u32 i = 0; i < frames; ++i) driver.wait(driver.show({{surfaces[i % 2]}}));
    machine.session.run_for(2 * soc::DisplayPipe::kFrame);
  };
  show(3);
  Costs costs("dispfw");
  constexpr u32 kFrames = 50;
  const soc::Effort before = soc::effort();
  show(kFrames);
  costs.add("a frame", soc::effort() - before, kFrames);
  costs.add_seconds("a second with the same picture", machine);
}
