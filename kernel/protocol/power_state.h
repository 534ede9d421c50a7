// Power states as the kernel numbers them, for the coprocessor itself and for the host.
#pragma once
#include "common/types.h"

enum KSQ_power_state : u32 {
  KSQ_POWER_OFF = 1,
  KSQ_POWER_SLEEP = 3,
  KSQ_POWER_DEEP_SLEEP = 4,
  KSQ_POWER_DEEP_SLEEP_REACHABLE = 5,  // as 4 and 3, but the crash-log endpoint stays reachable
  KSQ_POWER_SLEEP_REACHABLE = 8,
  KSQ_POWER_IDLE = 16,  // local only: entered when nothing is pending
  KSQ_POWER_QUIESCED = 32,
  KSQ_POWER_ON = 33,
};

// In a deep state nothing that host and coprocessor agreed on survives.
constexpr bool is_deep(u32 state) { return state <= KSQ_POWER_DEEP_SLEEP || state == KSQ_POWER_QUIESCED; }
