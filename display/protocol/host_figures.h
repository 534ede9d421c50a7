// Small records of the host's calls.
#pragma once
#include <array>

#include "common/types.h"

using ColourTable = std::array<u8, 3084>;  // of the panel
using FrameTiming = std::array<u64, 6>;    // frame periods in 2^-32 seconds, each followed by its ticks
using ScaledSize = std::array<float, 2>;   // height, width
