// The response of the eye to light, as used by the pixel compensation: 32 values for each of seven octaves of light,
// and one for full light.
#pragma once
#include <array>

#include "common/types.h"

using LumaCurve = std::array<u32, 225>;  // 18 fractional bits, as in the host's record
LumaCurve luma_curve(float gamma);
