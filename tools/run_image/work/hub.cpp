#include "host/hub/machine.h"
#include "tools/run_image/work/work.h"

// Measures the work while the host sleeps, which is a watch's most frequent state.
void measure_hub_instruction_costs() {
  using soc::kSecond;
  host::HubMachine machine;
  machine.session.boot();
  InstructionCostTable costs("hubfw, while its host sleeps");
  // After this time, all services have recognised the wearer's activity.
  constexpr soc::Time kUntilNoticed = 15 * kSecond;
  using soc::Wrist;
  const std::pair<const char*, std::vector<Wrist::MovementPhase>> days[] = {
      {"a second at rest", {{Wrist::still, 100}}},
      {"a second of walking", {{Wrist::lowered, 1}, {Wrist::walking, 100}}}};
  machine.driver.stop();
  for (const auto& [name, way] : days) {
    machine.board.start_movements(way);
    machine.session.run_for(kUntilNoticed);
    costs.measure_idle(name, machine);
  }
}
