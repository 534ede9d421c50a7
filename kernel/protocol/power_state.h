// Numbers of the power states, for the coprocessor and for the host.
#pragma once
#include "common/types.h"

// In the states 5 and 8, host and coprocessor can still exchange crash logs, but not in 3 and 4.
enum KSQ_power_state : u32 {
  KSQ_POWER_OFF = 1,
  KSQ_POWER_SLEEP_UNREACHABLE = 3,
  KSQ_POWER_DEEP_SLEEP_UNREACHABLE = 4,
  KSQ_POWER_DEEP_SLEEP = 5,
  KSQ_POWER_SLEEP = 8,
  KSQ_POWER_NAP = 16,  // only for the coprocessor: entered when there is no work
  KSQ_POWER_QUIESCED = 32,
  KSQ_POWER_ON = 33,
};

// Returns whether the setup between host and coprocessor (buffers, endpoints, settings) is lost in this state.
constexpr bool resets_session(u32 state) {
  return state <= KSQ_POWER_DEEP_SLEEP_UNREACHABLE || state == KSQ_POWER_QUIESCED;
}
