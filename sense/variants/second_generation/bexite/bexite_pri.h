// The board's optical front end, and the functions that control it.
#pragma once
#include "sense/variants/second_generation/bexite/front_end.h"

extern BexiteFrontEnd bexite_pri;

// Writes changed settings to the chip: now or, while it measures, between two frames.
CommStatus bexite_pri_apply();
CommStatus bexite_pri_reg_read(u16* out, u32 address, u32 count);
