// Measures the cost of an image's work for its core and its buses, and prints all results in a table. Each application
// has its own source file in this folder.
#pragma once
#include "host/machine.h"
#include "host/text.h"
#include "soc/core/simulation_counters.h"

class InstructionCostTable {
 public:
  explicit InstructionCostTable(const std::string& image);
  ~InstructionCostTable();  // prints the table

  void add(const char* piece, const soc::SimulationCounters& spent, double pieces = 1);
  // Measures periods in which the host does nothing.
  void measure_idle(const char* what, host::Machine& machine);

 private:
  host::TableRows rows_;
};

void measure_hub_instruction_costs();
void measure_sensing_instruction_costs();
void measure_display_instruction_costs();
void measure_gpu_instruction_costs();
void measure_neural_instruction_costs();
void measure_stream_instruction_costs();
void show_firmware_instruction_costs();
