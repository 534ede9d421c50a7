// Measures the work of cores and buses. The result is the total of all cores that the calling thread has simulated:
//
//   const soc::SimulationCounters before = soc::simulation_counters();
//   ...
//   const soc::SimulationCounters spent = soc::simulation_counters() - before;
#pragma once
#include "soc/core/time.h"

namespace soc {

struct SimulationCounters {
  Time instructions = 0;      // a register access counts as one, although it takes longer on a real bus
  u64 wake_ups = 0;           // number of waits that did not end immediately
  u64 reads = 0, writes = 0;  // accesses to device registers

  SimulationCounters operator-(const SimulationCounters& earlier) const {
    return {instructions - earlier.instructions, wake_ups - earlier.wake_ups, reads - earlier.reads,
            writes - earlier.writes};
  }
};

SimulationCounters simulation_counters();

}  // namespace soc
