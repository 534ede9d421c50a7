// The heater of the BAP482 consists of parallel lines. The number of active lines determines its resistance, which
// differs from chip to chip.
#pragma once
#include "common/types.h"

constexpr u32 kAllHeaterLines = 255;  // requests as many lines as the target resistance allows

// Factory trim factor for the chip's code.
float heater_trim(u8 code);

// Returns the number of lines for a request. Without a target resistance (in milliohm), there are 42 lines and
// kAllHeaterLines is not possible.
u32 heater_lines(u32 requested, u32 target, float trim);
