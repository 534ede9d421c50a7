// Small records in calls of the host.
#pragma once
#include <array>

#include "common/types.h"

using ColourTable = std::array<u8, 3084>;  // a colour table of the panel
// Durations of frames in units of 2^-32 seconds, each followed by the same time in ticks.
using FrameTiming = std::array<u64, 6>;
using ScaledSize = std::array<float, 2>;  // height and width
