#include "host/display/machine.h"
#include "tools/run_image/work/work.h"

namespace {
// The display's statistics take longest if the picture contains all brightness levels.
void paint_all_colours(const host::Surface& surface) {
  for (u32 y = 0; y < surface.description.height; ++y)
    for (u32 x = 0; x < surface.description.width; ++x)
      surface.pixel(x, y) = 0xFF00'0000 | x % 256 * 0x1'0101;
}
}  // namespace

void measure_display_instruction_costs() {
  host::DisplayMachine machine;
  host::DisplayDriver& driver = machine.driver;
  machine.boot();
  driver.connect();
  machine.session.run_until([&] { return machine.panel.is_on(); });
  const host::Surface surfaces[] = {driver.allocate(396, 484), driver.allocate(396, 484)};
  const auto show = [&](u32 frames) {
    for (u32 i = 0; i < frames; ++i) driver.wait(driver.show({{surfaces[i % 2]}}));
    machine.session.run_for(2 * soc::DisplayPipe::kFramePeriod);
  };
  show(3);
  InstructionCostTable costs("dispfw");
  const auto count = [&](const char* what) {
    constexpr u32 kFrames = 50;
    const soc::SimulationCounters before = soc::simulation_counters();
    show(kFrames);
    costs.add(what, soc::simulation_counters() - before, kFrames);
  };
  count("a black frame");
  for (const host::Surface& surface : surfaces) paint_all_colours(surface);
  count("a frame of all colours");
  costs.measure_idle("a second with the same picture", machine);
}
