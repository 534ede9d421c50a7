#pragma once
#include "common/types.h"

// Commands of the simulated motion service.
constexpr u32 kAskBaseband = 32;  // sends this data as a request to the baseband; the answer becomes a report
constexpr u32 kTellBaseband = 33;  // sends this data as a report to the baseband
