// Measures the work of cores and buses. The result is the total of all cores that the calling thread has simulated:
//
//   const soc::Effort before = soc::effort();
//   ...
//   const soc::Effort spent = soc::effort() - before;
#pragma once
#include "soc/core/time.h"

namespace soc {

struct Effort {
  Time instructions = 0;      // a register access counts as one, although it takes longer on a real bus
  u64 wake_ups = 0;           // number of waits that did not end immediately
  u64 reads = 0, writes = 0;  // accesses to device registers

  Effort operator-(const Effort& earlier) const {
    return {instructions - earlier.instructions, wake_ups - earlier.wake_ups, reads - earlier.reads,
            writes - earlier.writes};
  }
};

Effort effort();

}  // namespace soc
