// Measures the cost of an image's work for its core and its buses, and prints all results in a table. Each application
// has its own source file in this folder.
#pragma once
#include "host/machine.h"
#include "host/text.h"
#include "soc/core/simulation_counters.h"

class Costs {
 public:
  explicit Costs(const std::string& image);
  ~Costs();  // prints the table

  void add(const char* piece, const soc::SimulationCounters& spent, double pieces = 1);
  // Measures periods in which the host does nothing.
  void measure_idle(const char* what, host::Machine& machine);

 private:
  host::Rows rows_;
};

void count_hub();
void count_sensing();
void count_display();
void count_gpu();
void count_neural();
void count_streams();
void show_work_of_images();
