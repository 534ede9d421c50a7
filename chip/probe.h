// The probe: registers through which test images and benchmarks report to the PC, which gets every store with its exact
// time. Only the simulated chip has them, far from all other blocks.
#pragma once
#include "common/types.h"

namespace chip {

constexpr u64 kProbeAddress = 0x30'0000'0000, kProbeRegistersSize = 0x1'0000;

// Registers that measure the speed of firmware. Tests can use all registers at lower offsets for any purpose.
constexpr u64 kStopwatchLabelRegister = 0x8000;  // the name of the next measurement, 8 characters at a time
constexpr u64 kStopwatchStartRegister = 0x8008;  // written directly before each round
constexpr u64 kStopwatchStopRegister = 0x8010;   // written directly after each round

}  // namespace chip
