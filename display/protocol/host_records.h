// Small records that calls of the host contain.
#pragma once
#include <array>

#include "common/types.h"

using ColourTable = std::array<u8, 3084>;  // a colour table of the panel
// Shortest and longest duration of a frame. Each is given in units of 2^-32 seconds, followed by the same duration in
// ticks. The last two values are 0. If the frame rate is fixed and the host's configuration contains
// `frame-duration-nclks`, the longest duration is 0, and the shortest one is only exact in ticks, because the other
// value is rounded down to whole microseconds.
using FrameTiming = std::array<u64, 6>;
using ScaledSize = std::array<float, 2>;  // height and width
