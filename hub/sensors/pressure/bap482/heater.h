// The heater of the BAP482 is a row of lines. How many of them are switched on decides its resistance, which differs from
// chip to chip.
#pragma once
#include "common/types.h"

constexpr u32 kAllHeaterLines = 255;  // a request: as many as the target resistance allows

// The factory's trim, by the chip's code.
float heater_trim(u8 code);

// Of a request. Without a target resistance, in thousandths of an ohm, there are 42 lines, and nobody can ask for all.
u32 heater_lines(u32 requested, u32 target, float trim);
