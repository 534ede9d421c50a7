// The heater of the BAP482 consists of parallel resistors. The number of active ones determines its total
// resistance, which differs from chip to chip.
#pragma once
#include "common/types.h"

constexpr u32 kAllHeaterResistors = 255;  // requests as many resistors as the target resistance allows

// Returns the trim factor for the trim code that is stored in the chip.
float heater_trim(u8 code);

// Returns how many resistors to switch on. `target` is the target resistance in milliohm; 0: unknown. In this
// case, the result is at most 42, and 0 if kAllHeaterResistors is requested, since their number cannot be calculated.
u32 heater_resistor_count(u32 requested, u32 target, float trim);
