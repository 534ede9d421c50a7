#pragma once
#include "common/types.h"

// Commands of the played motion service.
constexpr u32 kAskBaseband = 32;   // with this data; the answer becomes a report
constexpr u32 kTellBaseband = 33;  // a report with this data
