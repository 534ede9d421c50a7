// What work costs a core and its buses, counted for all cores of a thread together:
//
//   const soc::Effort before = soc::effort();
//   ...
//   const soc::Effort spent = soc::effort() - before;
#pragma once
#include "soc/core/time.h"

namespace soc {

struct Effort {
  Time instructions = 0;      // an access to a register counts as one, but takes longer on a real bus
  u64 wake_ups = 0;           // each wait counts that an interrupt has yet to end
  u64 reads = 0, writes = 0;  // of devices' registers

  Effort operator-(const Effort& earlier) const {
    return {instructions - earlier.instructions, wake_ups - earlier.wake_ups, reads - earlier.reads,
            writes - earlier.writes};
  }
};

Effort effort();

}  // namespace soc
