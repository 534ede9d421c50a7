// The heater of the BAP482 consists of parallel resistors, called lines. The number of active lines determines its
// total resistance, which differs from chip to chip.
#pragma once
#include "common/types.h"

constexpr u32 kAllHeaterLines = 255;  // requests as many lines as the target resistance allows

// Returns the factory trim factor for the chip's code.
float heater_trim(u8 code);

// Returns how many heater lines to switch on. `target` is the target resistance in milliohm. Without a target
// resistance (0), the result is at most 42, and a request of kAllHeaterLines returns 0.
u32 heater_lines(u32 requested, u32 target, float trim);
