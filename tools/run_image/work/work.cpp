/*
 * Collects rows of costs and prints them as one table when the table object is destroyed, so a
 * measurement's output appears as its function returns. The measurements run one after another, as
 * they all read the same global counters.
 */
#include "tools/run_image/work/work.h"

#include <iostream>

InstructionCostTable::InstructionCostTable(const std::string& image)
    : rows_{{image, "instructions", "wake-ups", "registers read", "written"}} {}

InstructionCostTable::~InstructionCostTable() { std::cout << host::table(rows_, "") << std::endl; }

// Divides the totals by the number of pieces: 25 wake-ups in 10 pieces give 2.5.
void InstructionCostTable::add(const char* piece, const soc::SimulationCounters& spent, double pieces) {
  const auto each = [=](u64 sum) { return host::print("%.1f", static_cast<double>(sum) / pieces); };
  rows_.push_back({std::string("  ") + piece, each(spent.instructions), each(spent.wake_ups),
                   each(spent.reads), each(spent.writes)});
}

void InstructionCostTable::measure_idle(const char* what, host::Machine& machine) {
  constexpr u32 kSeconds = 10;
  const soc::SimulationCounters before = soc::simulation_counters();
  machine.session.run_for(kSeconds * soc::kSecond);
  // Dividing by the seconds turns the total into the cost of one second.
  add(what, soc::simulation_counters() - before, kSeconds);
}

void show_firmware_instruction_costs() {
  std::cout << "what the images' work costs, where an access to a register counts as an instruction, too\n";
  for (void (*const count)() :
       {measure_hub_instruction_costs, measure_sensing_instruction_costs, measure_display_instruction_costs,
        measure_gpu_instruction_costs, measure_neural_instruction_costs, measure_stream_instruction_costs})
    count();
}
