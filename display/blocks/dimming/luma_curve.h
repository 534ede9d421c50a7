// The eye's response to light as the pixel compensation has it: 32 values for each octave, and the last one.
#pragma once
#include <array>

#include "common/types.h"

using LumaCurve = std::array<u32, 225>;  // 18 bits behind the point, as in the host's record
LumaCurve luma_curve(float gamma);
