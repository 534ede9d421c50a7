// Power states as the kernel numbers them, for the coprocessor itself and for the host.
#pragma once
#include "common/types.h"

// Host and coprocessor can still exchange crash logs in the states 5 and 8, not in 3 and 4.
enum KSQ_power_state : u32 {
  KSQ_POWER_OFF = 1,
  KSQ_POWER_SLEEP_UNREACHABLE = 3,
  KSQ_POWER_DEEP_SLEEP_UNREACHABLE = 4,
  KSQ_POWER_DEEP_SLEEP = 5,
  KSQ_POWER_SLEEP = 8,
  KSQ_POWER_NAP = 16,  // local only: entered when nothing is pending
  KSQ_POWER_QUIESCED = 32,
  KSQ_POWER_ON = 33,
};

// In a deep state nothing that host and coprocessor agreed on survives.
constexpr bool is_deep(u32 state) {
  return state <= KSQ_POWER_DEEP_SLEEP_UNREACHABLE || state == KSQ_POWER_QUIESCED;
}
